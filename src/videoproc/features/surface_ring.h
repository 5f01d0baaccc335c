#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// The newest surfaces of a kind. Old ones are used again.
class SurfaceRing {
public:
    explicit SurfaceRing(size_t capacity) : surfaces_(capacity) {}

    /// Makes room for a new surface, which still holds something old. One of another size empties the ring
    /// first, and so does the first one that is protected or no longer is.
    Status Advance(GpuDevice& device, uint32_t width, uint32_t height, SurfaceFormat format,
                   bool isProtected);
    /// The same with a copy of a picture.
    Status Add(VideoSurface& picture, SurfaceFormat format);
    /// The newest one has the age 0. Null where there is none.
    VideoSurface* At(size_t age) const;
    size_t Count() const { return count_; }
    void Clear() { count_ = 0; }

private:
    std::vector<OwnedSurface> surfaces_;
    size_t newest_ = 0;
    size_t count_ = 0;
};

}  // namespace mmd
