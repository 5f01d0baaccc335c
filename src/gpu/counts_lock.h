#pragma once

#include <cstddef>
#include <span>

#include "gpu/surface_lock.h"

namespace mmd {

/// Lets the CPU at numbers that the GPU counts. It waits for them, but not again and again for a GPU that
/// hangs: until that goes on, what isn't there yet can't be locked.
class CountsLock : public SurfaceLock {
public:
    explicit CountsLock(VideoSurface& counts, uint32_t flags = VideoSurface::kReadOnly);
};

/// The first of them.
Status ReadCounts(VideoSurface& counts, std::span<std::byte> bytes);

}  // namespace mmd
