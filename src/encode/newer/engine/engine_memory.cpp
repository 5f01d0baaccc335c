#include "encode/newer/engine/engine_memory.h"

#include "encode/newer/settings/encode_config.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "services/settings.h"

namespace mmd {
namespace {

using enum SurfaceRequest::Flags;

// Layouts, as flags of a request. Without `kUseLayout`, the host chooses one.
constexpr uint32_t kHostsLayout = kUseHeapType, kLinearLayout = kUseHeapType | kUseLayout;

constexpr SurfaceRequest Requested(HeapType heap, uint32_t flags, CpuUse cpuUse = CpuUse::None) {
    constexpr uint32_t kLinearMode = 1u << 0;  // a bit for each swizzle mode; 0 is linear
    return {.heapType = heap,
            .flags = flags,
            .layoutOrAlignment = flags & kUseLayout ? kLinearMode : 0,
            .cpuUse = cpuUse};
}

/// For results that the engine writes and the CPU reads, in cached system memory.
constexpr SurfaceRequest Results(uint32_t flags, CpuUse cpuUse = CpuUse::Writes) {
    return Requested(HeapType::Cached, flags, cpuUse);
}

}  // namespace

/// Describes how the buffers are allocated. Heaps, layouts and flags are what each engine and its host
/// expect, also where engines differ without a reason that is known.
EngineMemory::EngineMemory(GpuDevice& device, PacketEngine engine, bool codesHevc) {
    switch (engine) {
        case PacketEngine::GenerationD: {
            const bool usesDynamic = codesHevc && device.Get<EncodeConfig>().prefersLocalMemory;
            session = Requested(HeapType::Video, kHostsLayout);
            feedback = output = Results(kHostsLayout);
            references = Requested(usesDynamic ? HeapType::Dynamic : HeapType::Video, kHostsLayout);
            table = Requested(HeapType::Visible, kHostsLayout, CpuUse::Writes);
            break;
        }
        case PacketEngine::GenerationB:  // which has no tables
            session = Requested(HeapType::Visible, kLinearLayout);
            feedback = output = Results(kLinearLayout);
            references = Requested(HeapType::Visible, codesHevc ? kLinearLayout : kHostsLayout);
            break;
        case PacketEngine::GenerationC: {
            const bool usesVideoMemory = !SettingsOf(device).IsOn(Setting::KelDisableLocalBuffer);
            feedback = output = Results(kLinearLayout);
            session = references = usesVideoMemory ? Requested(HeapType::Video, kLinearLayout) : feedback;
            table = usesVideoMemory ? Requested(HeapType::Visible, kLinearLayout, CpuUse::Writes) : feedback;
            break;
        }
        case PacketEngine::Decode: {
            // GPUs with a single engine of that kind need physical access, but not to the references.
            const AdapterInfo& info = InfoOf(device);
            const bool hasBoth = info.HasEngine(EngineKind::EncodingDecode) &&
                                 info.HasEngine(EngineKind::SecondEncodingDecode);
            const uint32_t access = hasBoth ? 0u : uint32_t{kPhysicalAccess};
            session = Requested(HeapType::Visible, kLinearLayout | access);
            feedback = Results(kHostsLayout | access);
            output = Results(kLinearLayout | access);
            references = Requested(HeapType::Visible, kLinearLayout);
            break;
        }
        case PacketEngine::Interface106:
            session = references = Requested(HeapType::Visible, kHostsLayout | kPhysicalAccess);
            feedback = Results(kHostsLayout | kPhysicalAccess);
            output = Results(kHostsLayout | kPhysicalAccess, CpuUse::Reads);
            break;
    }
}

/// Creates a buffer of at least `bytes`: a surface with as many rows of 256 bytes as they need.
Status CreateEngineBuffer(GpuDevice& device, OwnedSurface& buffer, uint64_t bytes,
                          const SurfaceRequest& request) {
    constexpr uint32_t kRowBytes = 256;
    const uint64_t rows = DivideUp(bytes, kRowBytes);
    if (rows == 0 || rows > UINT32_MAX) return Status::Failed;
    return CreateSurface(device, buffer, kRowBytes, static_cast<uint32_t>(rows), SurfaceFormat::X8, request);
}

}  // namespace mmd
