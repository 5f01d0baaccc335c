#include "gpu/counts_lock.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "module/device_base.h"

namespace mmd {
namespace {

/// Knows whether a device's GPU still stands where somebody has waited for it in vain. Several threads may
/// show films.
class GpuPatience : public ForAnyThread {
public:
    explicit GpuPatience(GpuDevice& device) : device_(device) {}

    bool IsOver() {
        constexpr uint32_t kAsks =
            VideoSurface::kReadOnly | VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
        if (!isOver_) return false;
        const std::scoped_lock turn(device_.GraphicsLock());  // a surface has one lock at a time
        isOver_ = SurfaceLock(*mark_, kAsks).Result() == Status::Busy;
        return isOver_;
    }
    /// The GPU writes a mark as soon as it gets there.
    void End() {
        const std::scoped_lock turn(device_.GraphicsLock());
        if (!mark_ && CreateSurface(device_, mark_, 256, 1, SurfaceFormat::X8, kReadByCpu) != Status::Ok)
            return;
        SendMark(*mark_);
        isOver_ = true;
    }

private:
    GpuDevice& device_;
    OwnedSurface mark_;
    std::atomic<bool> isOver_ = false;  ///< once there is a mark
};

GpuPatience& PatienceFor(VideoSurface& surface) { return surface.Device().Get<GpuPatience>(); }

}  // namespace

CountsLock::CountsLock(VideoSurface& counts, uint32_t flags)
    : SurfaceLock(counts, flags | (PatienceFor(counts).IsOver() ? uint32_t{VideoSurface::kDoNotWait} : 0)) {
    if (Result() == Status::Failed) PatienceFor(counts).End();
}

Status ReadCounts(VideoSurface& counts, std::span<std::byte> bytes) {
    const CountsLock lock(counts);
    if (lock.Result() != Status::Ok) return lock.Result();
    if (lock.Bytes().size() < bytes.size()) return Status::Failed;
    std::ranges::copy(lock.Bytes().first(bytes.size()), bytes.begin());
    return Status::Ok;
}

}  // namespace mmd
