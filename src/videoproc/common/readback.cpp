#include "videoproc/common/readback.h"

#include <algorithm>
#include <utility>

#include "gpu/command_scope.h"
#include "gpu/counts_lock.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "services/bytes.h"
#include "services/traced.h"

namespace mmd {
namespace {

/// Fills memory with zeros. The CPU can't do that if it is protected.
Status Clear(VideoSurface& memory) {
    if (memory.IsProtected()) return ClearOnGpu(memory);
    SurfaceLock lock(memory, VideoSurface::kWriteOnly);
    std::ranges::fill(lock.Bytes(), std::byte{});
    return lock.Result() == Status::Ok ? lock.Unlock() : lock.Result();
}

}  // namespace

Status EnsureSharedMemory(GpuDevice& device, OwnedSurface& memory, size_t bytes,
                          const SurfaceRequest& request, const std::source_location& place) {
    const auto words = static_cast<uint32_t>(DivideUp(bytes, sizeof(uint32_t)));
    if (memory && memory->GetWidth() == words) return Status::Ok;
    memory.reset();
    Status status = CreateSurface(device, memory, words, 1, SurfaceFormat::XRGB8888, request);
    if (status == Status::Ok) status = Clear(*memory);
    if (status != Status::Ok) memory.reset();
    return Traced(TraceCategory::VideoProcessing, status, place);
}

Status ClearOnGpu(VideoSurface& surface, uint32_t word) {
    const HwSurface& plane = *surface.MainPlane();
    const CommandLossWatch watch;  // notices if the commands don't get to the GPU
    {
        const CommandScope scope(surface.Device());
        scope->WriteIdleSync();  // earlier programs may still use the memory
        // All memory is filled, not just the rows with pixels, as tiles spread these over all of it.
        scope->WriteCpDma({.destination = plane.allocation,
                           .destinationAddress = plane.gpuBase + plane.offset,
                           .sourceSelect = DmaCopy::kData,  // fills with `data` instead of copying
                           .data = word,
                           .bytes = plane.GetAllocSizeBytes()});
        scope->WriteFullCacheSync();
    }
    return watch.FailIfLost(Status::Ok);
}

/// Returns memory for the present picture's numbers: creates it at first, and when protection begins or ends.
HwSurface* ReadbackMemory::Target(bool isProtected) {
    Area& area = areas_[present_];
    // After `Reset`, the area still holds old numbers, to which GPU programs would add the new ones.
    if (std::exchange(area.needsClearing, false) && area.memory && ClearOnGpu(*area.memory) != Status::Ok)
        area.memory.reset();
    if (!area.memory || area.memory->IsProtected() != isProtected) {
        area.memory.reset();
        const Status status = CreateSurface(device_, area.memory, bytes_, 1, SurfaceFormat::X8,
                                            CountsRequest(isProtected, heapType_));
        if (status != Status::Ok || Clear(*area.memory) != Status::Ok) {
            area.memory.reset();
            return nullptr;
        }
    }
    area.hasUnreadNumbers = true;
    return area.memory->MainPlane();
}

/// Ends a picture. The other area, which has the numbers of the picture before, is copied and cleared, and
/// then serves the next picture. `NotSupported` if it is protected from the CPU.
Status ReadbackMemory::Next(std::span<std::byte> numbers) {
    present_ = 1 - present_;
    Area& area = areas_[present_];
    if (!area.hasUnreadNumbers) return Status::Failed;
    area.hasUnreadNumbers = false;
    if (area.memory->IsProtected()) {
        if (ClearOnGpu(*area.memory) != Status::Ok) area.memory.reset();
        return Status::NotSupported;
    }
    {
        const CountsLock lock(*area.memory, 0);  // no flag, so it can be read and written
        const std::span<std::byte> bytes = lock.Bytes();
        if (bytes.size() >= numbers.size()) {
            const std::span<std::byte> read = bytes.first(numbers.size());
            std::ranges::copy(read, numbers.begin());
            std::ranges::fill(read, std::byte{});
            return Status::Ok;
        }
    }
    area.memory.reset();  // else the GPU would add to the old numbers, which weren't cleared
    return Status::Failed;
}

const HwSurface* ReadbackMemory::Last() const {
    const Area& area = areas_[1 - present_];
    return area.hasUnreadNumbers ? area.memory->MainPlane() : nullptr;
}

}  // namespace mmd
