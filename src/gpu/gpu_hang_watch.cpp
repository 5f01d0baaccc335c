#include "gpu/gpu_hang_watch.h"

#include <mutex>
#include <utility>

#include "gpu/surface_lock.h"
#include "module/device_base.h"
#include "platform/clock.h"

namespace mmd {
namespace {

/// Whether the GPU hasn't yet come to the commands that write the fence.
bool IsBusy(VideoSurface& fence) {
    constexpr uint32_t kBusyTest =
        VideoSurface::kReadOnly | VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
    return SurfaceLock(fence, kBusyTest).Result() == Status::Busy;
}

}  // namespace

/// Whether this side of the GPU hangs: its fence is still busy.
bool GpuHangWatch::IsHung(SyncSide side) {
    auto& [fence, isHung] = Of(side);
    if (!isHung) return false;
    const std::scoped_lock turn(device_.GraphicsLock());  // a surface has one lock at a time
    isHung = IsBusy(*fence);
    return isHung;
}

/// Notes that a side of the GPU hangs, unless it gets to `fence` after all.
void GpuHangWatch::NoteHang(SyncSide side, OwnedSurface fence) {
    // The lock may have failed without a wait, or the GPU may only be late: give it some more time.
    constexpr platform::ms kLastChance{100};
    if (platform::WaitUntil([&] { return !IsBusy(*fence); }, kLastChance)) return;
    const std::scoped_lock turn(device_.GraphicsLock());
    auto& [last, isHung] = Of(side);
    last = std::move(fence);
    isHung = true;
}

/// `LockFlags` prevents a wait while graphics hangs. `Failed` may mean that a wait has timed out. A new
/// fence, after all commands so far, then shows when graphics works again.
Status GpuHangWatch::LockUnlessHung(VideoSurface& surface, uint32_t flags) {
    const Status status = surface.Lock(flags | LockFlags(SyncSide::Graphics));
    if (status != Status::Failed) return status;
    OwnedSurface fence;
    if (CreateSurface(device_, fence, 256, 1, SurfaceFormat::X8, kReadByCpu) == Status::Ok) {
        SignalFence(*fence);
        NoteHang(SyncSide::Graphics, std::move(fence));
    }
    return status;
}

}  // namespace mmd
