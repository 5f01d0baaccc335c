#include "gpu/gpu_patience.h"

#include <mutex>
#include <utility>

#include "gpu/surface_lock.h"
#include "module/device_base.h"
#include "platform/clock.h"

namespace mmd {

namespace {

bool IsBusy(VideoSurface& mark) {
    constexpr uint32_t kAsks = VideoSurface::kReadOnly | VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
    return SurfaceLock(mark, kAsks).Result() == Status::Busy;
}

}  // namespace

bool GpuPatience::IsOver(TurnOf side) {
    auto& [mark, isOver] = Of(side);
    if (!isOver) return false;
    const std::scoped_lock turn(device_.GraphicsLock());  // a surface has one lock at a time
    isOver = IsBusy(*mark);
    return isOver;
}

void GpuPatience::End(TurnOf side, OwnedSurface mark) {
    // A host that refused a lock for once hasn't waited, and the GPU may only be behind.
    constexpr platform::ms kLastChance{100};
    if (platform::WaitUntil([&] { return !IsBusy(*mark); }, kLastChance)) return;
    const std::scoped_lock turn(device_.GraphicsLock());
    auto& [last, isOver] = Of(side);
    last = std::move(mark);
    isOver = true;
}

Status GpuPatience::Lock(VideoSurface& surface, uint32_t flags) {
    const Status status = surface.Lock(flags | LockFlags(TurnOf::Graphics));
    if (status != Status::Failed) return status;
    OwnedSurface mark;
    if (CreateSurface(device_, mark, 256, 1, SurfaceFormat::X8, kReadByCpu) == Status::Ok) {
        SendMark(*mark);
        End(TurnOf::Graphics, std::move(mark));
    }
    return status;
}

}  // namespace mmd
