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

constexpr uint32_t kRowBytes = 256;  // buffers are surfaces with rows of that size

constexpr SurfaceRequest Requested(HeapType heap, uint32_t flags, uint32_t alignment) {
    return {.heapType = heap, .flags = flags, .alignment = alignment, .extra = kRowBytes};
}

/// Cached memory that CPU and engine share.
constexpr SurfaceRequest Shared(uint32_t flags, uint32_t alignment) {
    SurfaceRequest request = Requested(HeapType::Cached, flags, alignment);
    request.cpuUse = CpuUse::Writes;
    return request;
}

/// Video memory that the CPU fills.
constexpr SurfaceRequest CpuWritten(uint32_t flags, uint32_t alignment) {
    SurfaceRequest request = Requested(HeapType::Visible, flags, alignment);
    request.cpuUse = CpuUse::Writes;
    return request;
}

constexpr uint32_t kSwizzled = kUseHeapType | kSwizzle;

}  // namespace

/// Describes how the buffers are allocated. Each engine expects heaps and flags of its own.
EngineMemory::EngineMemory(GpuDevice& device, PacketEngine engine, bool codesHevc) {
    switch (engine) {
        case PacketEngine::GenerationD: {
            const bool isLocal = codesHevc && device.Get<EncodeConfig>().prefersLocalMemory;
            session = Requested(HeapType::Video, kUseHeapType, 0);
            feedback = output = Shared(kUseHeapType, 0);
            references = Requested(isLocal ? HeapType::Dynamic : HeapType::Video, kUseHeapType, 0);
            table = CpuWritten(kUseHeapType, 0);
            break;
        }
        case PacketEngine::GenerationB:
            session = Requested(HeapType::Visible, kSwizzled, 1);
            feedback = output = Shared(kSwizzled, 1);
            references = Requested(HeapType::Visible, codesHevc ? kSwizzled : uint32_t{kUseHeapType}, 1);
            break;
        case PacketEngine::GenerationC: {
            const bool isLocal = !SettingsOf(device).IsOn(Setting::KelDisableLocalBuffer);
            feedback = output = Shared(kSwizzled, 1);
            session = references = isLocal ? Requested(HeapType::Video, kSwizzled, 1) : feedback;
            table = isLocal ? CpuWritten(kSwizzled, 1) : feedback;
            break;
        }
        case PacketEngine::Decode: {
            const AdapterInfo& info = InfoOf(device);
            const bool hasBoth = info.HasEngine(EngineKind::EncodingDecode) &&
                                 info.HasEngine(EngineKind::SecondEncodingDecode);
            const uint32_t access = hasBoth ? 0u : uint32_t{kPhysicalAccess};
            session = Requested(HeapType::Visible, kSwizzled | access, 1);
            feedback = Shared(kUseHeapType | access, 0);
            output = Shared(kSwizzled | access, 1);
            references = Requested(HeapType::Visible, kSwizzled, 1);
            break;
        }
        case PacketEngine::Interface106:
            session = references = Requested(HeapType::Visible, kUseHeapType | kPhysicalAccess, 0);
            feedback = output = Shared(kUseHeapType | kPhysicalAccess, 0);
            output.cpuUse = CpuUse::Reads;
            break;
    }
}

Status CreateEngineBuffer(GpuDevice& device, OwnedSurface& buffer, uint64_t bytes,
                          const SurfaceRequest& request) {
    const uint64_t rows = DivideUp(bytes, kRowBytes);
    if (rows == 0 || rows > UINT32_MAX) return Status::Failed;
    return CreateSurface(device, buffer, kRowBytes, static_cast<uint32_t>(rows), SurfaceFormat::X8, request);
}

}  // namespace mmd
