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

constexpr uint32_t kGranularity = 256;

constexpr SurfaceRequest Within(HeapType heap, uint32_t flags, uint32_t alignment) {
    return {.heapType = heap, .flags = flags, .alignment = alignment, .extra = kGranularity};
}

constexpr SurfaceRequest Shared(uint32_t flags, uint32_t alignment) {
    SurfaceRequest request = Within(HeapType::Cached, flags, alignment);
    request.cpuUse = CpuUse::Writes;
    return request;
}

/// Beside the GPU, but written by the CPU.
constexpr SurfaceRequest Told(uint32_t flags, uint32_t alignment) {
    SurfaceRequest request = Within(HeapType::Visible, flags, alignment);
    request.cpuUse = CpuUse::Writes;
    return request;
}

constexpr uint32_t kSwizzled = kUseHeapType | kSwizzle;

}  // namespace

EngineMemory::EngineMemory(GpuDevice& device, PacketEngine engine, bool codesHevc) {
    switch (engine) {
        case PacketEngine::GenerationD: {
            const bool isLocal = codesHevc && device.Get<EncodeConfig>().prefersLocalMemory;
            session = Within(HeapType::Video, kUseHeapType, 0);
            feedback = output = Shared(kUseHeapType, 0);
            references = Within(isLocal ? HeapType::Dynamic : HeapType::Video, kUseHeapType, 0);
            table = Told(kUseHeapType, 0);
            break;
        }
        case PacketEngine::GenerationB:
            session = Within(HeapType::Visible, kSwizzled, 1);
            feedback = output = Shared(kSwizzled, 1);
            references = Within(HeapType::Visible, codesHevc ? kSwizzled : uint32_t{kUseHeapType}, 1);
            break;
        case PacketEngine::GenerationC: {
            const bool isLocal = !SettingsOf(device).IsOn(Setting::KelDisableLocalBuffer);
            feedback = output = Shared(kSwizzled, 1);
            session = references = isLocal ? Within(HeapType::Video, kSwizzled, 1) : feedback;
            table = isLocal ? Told(kSwizzled, 1) : feedback;
            break;
        }
        case PacketEngine::Decode: {
            const AdapterInfo& info = InfoOf(device);
            const bool hasBoth = info.HasEngine(EngineKind::EncodingDecode) &&
                                 info.HasEngine(EngineKind::SecondEncodingDecode);
            const uint32_t access = hasBoth ? 0u : uint32_t{kPhysicalAccess};
            session = Within(HeapType::Visible, kSwizzled | access, 1);
            feedback = Shared(kUseHeapType | access, 0);
            output = Shared(kSwizzled | access, 1);
            references = Within(HeapType::Visible, kSwizzled, 1);
            break;
        }
        case PacketEngine::Interface106:
            session = references = Within(HeapType::Visible, kUseHeapType | kPhysicalAccess, 0);
            feedback = output = Shared(kUseHeapType | kPhysicalAccess, 0);
            output.cpuUse = CpuUse::Reads;
            break;
    }
}

Status CreateEngineBuffer(GpuDevice& device, OwnedSurface& buffer, uint64_t bytes,
                          const SurfaceRequest& request) {
    const uint64_t rows = DivideUp(bytes, kGranularity);
    if (rows == 0 || rows > UINT32_MAX) return Status::Failed;
    return CreateSurface(device, buffer, kGranularity, static_cast<uint32_t>(rows), SurfaceFormat::X8,
                         request);
}

}  // namespace mmd
