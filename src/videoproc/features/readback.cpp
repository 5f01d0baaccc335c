/*
 * Alternates between two memories, so that the GPU can count into one while the CPU reads what was
 * counted earlier into the other. Target hands out the present one, and Next swaps them, then
 * reads and zeroes the one that becomes present.
 */
#include "videoproc/features/readback.h"

#include <algorithm>

#include "gpu/surface_lock.h"

namespace mmd {

HwSurface* ReadbackMemory::Target() {
    Area& area = areas_[present_];
    if (!area.memory) {
        const Status status =
            CreateSurface(device_, area.memory, bytes_, 1, SurfaceFormat::X8, {.heapType = HeapType::Cached});
        if (status != Status::Ok || Clear(area) != Status::Ok) {
            area.memory.reset();
            return nullptr;
        }
    }
    area.isCounted = true;
    return area.memory->MainPlane();
}

Status ReadbackMemory::Next(std::span<std::byte> numbers) {
    present_ = 1 - present_;
    Area& area = areas_[present_];
    // The first call after a single Target fails here, as the other area was never handed out;
    // numbers arrive one round later.
    if (!area.isCounted) return Status::Failed;
    area.isCounted = false;
    {
        const SurfaceLock lock(*area.memory);
        const std::span<std::byte> bytes = lock.Bytes();
        if (bytes.size() >= numbers.size()) {
            std::ranges::copy(bytes.first(numbers.size()), numbers.begin());
            std::ranges::fill(bytes, std::byte{});
            return Status::Ok;
        }
    }
    area.memory.reset();  // Old numbers must not meet new ones.
    return Status::Failed;
}

const HwSurface* ReadbackMemory::Last() const {
    const Area& area = areas_[1 - present_];
    // After Next, this is the area that was the target before the swap.
    return area.isCounted ? area.memory->MainPlane() : nullptr;
}

Status ReadbackMemory::Clear(Area& area) {
    SurfaceLock lock(*area.memory, VideoSurface::kWriteOnly);
    std::ranges::fill(lock.Bytes(), std::byte{});
    return lock.Unlock();
}

}  // namespace mmd
