#include "gpu/heap_type_module.h"

#include "gpu/video_surface.h"
#include "module/adapter_info.h"
#include "module/device_services.h"
#include "services/setting_overrides.h"
#include "services/settings.h"

namespace mmd {
namespace {

/// The GPU family whose surfaces lie in system memory.
constexpr uint32_t kSystemMemoryFamily = 135;

/// Returns how many of the host's heaps serve a type, and their numbers, the preferred one first.
HeapPreference HeapsFor(HeapType heapType) {
    // The host's numbers: video memory that the CPU can map, the rest of it, system memory, and cached system
    // memory.
    enum Heap : uint32_t { kVisible = 0, kHidden = 1, kSystem = 2, kCached = 3 };
    switch (heapType) {
        case HeapType::HostsChoice: return {4, {kSystem, kCached, kHidden, kVisible}};
        case HeapType::System: return {1, {kSystem}};
        case HeapType::Visible: return {1, {kVisible}};
        case HeapType::Video: return {2, {kHidden, kVisible}};
        case HeapType::Upload: return {2, {kSystem, kVisible}};
        case HeapType::GpuOnly: return {3, {kHidden, kVisible, kSystem}};
        case HeapType::Cached: return {1, {kCached}};
        case HeapType::Staging: return {3, {kCached, kSystem, kVisible}};
        case HeapType::Dynamic: break;
    }
    return {2, {kVisible, kSystem}};
}

}  // namespace

/// A setting may force a type. Otherwise the CPU and the GPU can both access the surface.
HeapType HeapTypeModule::DefaultHeapType() const {
    const auto forced = OverrideOf(SettingsOf(device_), Setting::DefaultMemoryHeapType);
    if (forced) return static_cast<HeapType>(*forced);
    return InfoOf(device_).GetFamilyId() == kSystemMemoryFamily ? HeapType::Upload : HeapType::Dynamic;
}

/// Where surfaces lie in system memory, all types but `HostsChoice` get the heaps for uploads, unless the
/// setting is off. `System` to `Staging` are these types.
HeapPreference HeapTypeModule::GetHeapPreference(HeapType heapType, bool isFixed) const {
    const bool moves = !isFixed && heapType >= HeapType::System && heapType <= HeapType::Staging &&
                       SettingsOf(device_).IsOn(Setting::OverrideMemoryHeapType) &&
                       InfoOf(device_).GetFamilyId() == kSystemMemoryFamily;
    return HeapsFor(moves ? HeapType::Upload : heapType);
}

}  // namespace mmd
