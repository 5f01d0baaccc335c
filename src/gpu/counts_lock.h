#pragma once

#include <cstddef>
#include <span>

#include "gpu/surface_lock.h"

namespace mmd {

/// Locks a surface with numbers that the GPU counts, so that the CPU can read them. Waits for the GPU, but
/// only once for one that hangs: until it works again, numbers that aren't there yet can't be locked.
class CountsLock : public SurfaceLock {
public:
    explicit CountsLock(VideoSurface& counts, uint32_t flags = VideoSurface::kReadOnly);
};

/// Copies the first numbers of the surface to `bytes`.
Status ReadCounts(VideoSurface& counts, std::span<std::byte> bytes);

}  // namespace mmd
