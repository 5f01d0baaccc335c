#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "gpu/video_surface.h"
#include "module/device_parts.h"
#include "module/gpu_job_context.h"

namespace mmd {

/// Remembers that the GPU hangs, so that only the first wait on a device times out. Ask `IsHung` before a
/// wait, and call `NoteHang` after one that timed out. Waits are back once the GPU goes on. Graphics and the
/// video engines may hang one without the other.
class GpuHangWatch : public ForAnyThread {
public:
    explicit GpuHangWatch(GpuDevice& device) : device_(device) {}

    bool IsHung(SyncSide side);
    /// What locks that may wait for this side are told besides.
    uint32_t LockFlags(SyncSide side) { return IsHung(side) ? uint32_t{VideoSurface::kDoNotWait} : 0; }
    /// The side goes on as soon as it's done with `fence`, which no later work of its names.
    void NoteHang(SyncSide side, OwnedSurface fence);
    /// `VideoSurface::Lock` for what graphics may be writing, with question and answer.
    Status LockUnlessHung(VideoSurface& surface, uint32_t flags = 0);

private:
    struct Side {
        OwnedSurface fence;
        std::atomic<bool> isHung = false;  ///< as far as known; only with a fence
    };

    Side& Of(SyncSide side) { return sides_[static_cast<size_t>(side)]; }

    GpuDevice& device_;
    std::array<Side, 2> sides_;
};

}  // namespace mmd
