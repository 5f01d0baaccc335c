#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "gpu/video_surface.h"
#include "module/device_parts.h"
#include "module/gpu_job_context.h"

namespace mmd {

/// Remembers that the GPU hangs, so that only the first wait on a device times out. Ask `IsHung` before a
/// wait, and call `NoteHang` after one that timed out. As soon as the GPU works again, `IsHung` is false.
/// Graphics and the video engines are watched separately, as one may hang without the other.
class GpuHangWatch : public ForAnyThread {
public:
    explicit GpuHangWatch(GpuDevice& device) : device_(device) {}

    /// Whether this side of the GPU hangs. Never waits.
    bool IsHung(SyncSide side);
    /// Additional flags for a lock that may have to wait for this side: `kDoNotWait` while it hangs.
    uint32_t LockFlags(SyncSide side) { return IsHung(side) ? uint32_t{VideoSurface::kDoNotWait} : 0; }
    /// Notes that a wait for this side timed out. `fence` is a surface that only earlier work writes: while
    /// it stays busy, the side counts as hung.
    void NoteHang(SyncSide side, OwnedSurface fence);
    /// Locks a surface that graphics may be writing. Doesn't wait if graphics hangs, and notes a hang if the
    /// wait times out.
    Status LockUnlessHung(VideoSurface& surface, uint32_t flags = 0);

private:
    struct Side {
        OwnedSurface fence;
        std::atomic<bool> isHung = false;  ///< as far as known; `fence` then is set
    };

    Side& Of(SyncSide side) { return sides_[static_cast<size_t>(side)]; }

    GpuDevice& device_;
    std::array<Side, 2> sides_;
};

}  // namespace mmd
