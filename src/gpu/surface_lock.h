#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Lets the CPU at the memory of a surface for as long as it lives.
class SurfaceLock {
public:
    /// `flags` as in `VideoSurface::Lock`.
    explicit SurfaceLock(VideoSurface& surface, uint32_t flags = 0);
    /// For who has locked the surface in another way, and how that went.
    SurfaceLock(VideoSurface& surface, Status result);
    SurfaceLock(const SurfaceLock&) = delete;
    SurfaceLock& operator=(const SurfaceLock&) = delete;
    ~SurfaceLock() { Unlock(); }

    /// Without `Status::Ok` there are no bytes and no CPU addresses of planes.
    Status Result() const { return result_; }
    /// The memory that the host has laid out for the first plane, which may hold the others, too.
    std::span<std::byte> Bytes() const;
    /// Before its time, for whoever has to know how that went.
    Status Unlock();

private:
    VideoSurface& surface_;
    Status result_;
    bool isLocked_;
};

/// What lies at the begin of a surface. `Failed` if it holds less.
Status WriteBytes(VideoSurface& surface, std::span<const std::byte> bytes,
                  uint32_t flags = VideoSurface::kDiscard);
Status ReadBytes(VideoSurface& surface, std::span<std::byte> bytes);

/// The GPU writes into the surface, which may be tiny, after all that graphics commands have told it so far.
void SignalFence(VideoSurface& fence);
/// Returns once the GPU gets there.
Status AwaitGraphics(GpuDevice& device);

/// Sleeps until nobody uses the surface any more. Commands that wait for their submission stay where they
/// are.
Status WaitUntilIdle(VideoSurface& surface);

}  // namespace mmd
