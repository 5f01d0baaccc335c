#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Locks a surface for the CPU as long as it lives.
class SurfaceLock {
public:
    /// `flags` are `VideoSurface::LockFlags`; 0 reads and writes, and waits for the GPU.
    explicit SurfaceLock(VideoSurface& surface, uint32_t flags = 0);
    /// Takes over a lock that was made in another way, with its result. If that is `Ok`, this unlocks it.
    SurfaceLock(VideoSurface& surface, Status result);
    SurfaceLock(const SurfaceLock&) = delete;
    SurfaceLock& operator=(const SurfaceLock&) = delete;
    ~SurfaceLock() { Unlock(); }

    /// Only if the result is `Ok`, the surface's planes have CPU addresses.
    Status Result() const { return result_; }
    /// The memory from the first plane on, as much as the host has allocated for it. It may contain the other
    /// planes, too. Empty without a lock.
    std::span<std::byte> Bytes() const;
    /// Unlocks the surface before the object ends, for callers that need the result.
    Status Unlock();

private:
    VideoSurface& surface_;
    Status result_;
    bool isLocked_;
};

/// Copy bytes to or from the beginning of a surface. Return `Failed` if the surface is smaller.
Status WriteBytes(VideoSurface& surface, std::span<const std::byte> bytes,
                  uint32_t flags = VideoSurface::kDiscard);
Status ReadBytes(VideoSurface& surface, std::span<std::byte> bytes);

/// Has the GPU write to `fence`, which may be tiny, once all graphics commands so far are done. Submits them.
/// The surface is busy until then.
void SignalFence(VideoSurface& fence);
/// Waits until the GPU has run all graphics commands so far.
Status AwaitGraphics(GpuDevice& device);

/// Waits until neither the GPU nor the host uses the surface any more. Doesn't submit pending commands.
Status WaitUntilIdle(VideoSurface& surface);

}  // namespace mmd
