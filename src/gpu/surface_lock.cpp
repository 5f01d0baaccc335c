#include "gpu/surface_lock.h"

#include "platform/clock.h"

namespace mmd {

SurfaceLock::SurfaceLock(VideoSurface& surface, uint32_t flags)
    : surface_(surface), result_(surface.Lock(flags)), isLocked_(result_ == Status::Ok) {}

std::span<std::byte> SurfaceLock::Bytes() const {
    const HwSurface* const plane = isLocked_ ? surface_.MainPlane() : nullptr;
    if (!plane || !plane->cpuAddress) return {};
    return {plane->cpuAddress, plane->GetAllocSizeBytes()};
}

Status SurfaceLock::Unlock() {
    if (!isLocked_) return result_;
    isLocked_ = false;
    return surface_.Unlock();
}

Status WaitUntilIdle(VideoSurface& surface) {
    constexpr platform::ms kPollingTime{1};
    constexpr int kMostTries = 2000;
    constexpr uint32_t kTry = VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
    for (int i = 0; i < kMostTries; ++i) {
        SurfaceLock lock(surface, kTry);
        if (lock.Result() != Status::Busy) return lock.Unlock();
        platform::Sleep(kPollingTime);
    }
    // A host that has lost its GPU answers as if it were busy, but not to who would wait.
    return SurfaceLock(surface, VideoSurface::kDoNotFlush).Unlock();
}

}  // namespace mmd
