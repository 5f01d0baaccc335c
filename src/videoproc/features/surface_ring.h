#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "gpu/video_surface.h"

namespace mmd {

/// Keeps the last pictures of a video. The surface of the oldest one is reused for the next.
class SurfaceRing {
public:
    explicit SurfaceRing(size_t capacity) : surfaces_(capacity) {}

    /// Makes the oldest surface the newest one; the caller has to replace its old content. If the size, the
    /// format or the protection has changed, all other pictures are dropped.
    Status Advance(GpuDevice& device, uint32_t width, uint32_t height, SurfaceFormat format,
                   bool isProtected);
    /// Adds a copy of a picture, in this format, as the newest one.
    Status Add(VideoSurface& picture, SurfaceFormat format);
    /// Returns a surface by its age, which is 0 for the newest; null if there is none.
    VideoSurface* At(size_t age) const;
    size_t Count() const { return count_; }
    void Clear() { count_ = 0; }

private:
    std::vector<OwnedSurface> surfaces_;
    size_t newest_ = 0;  ///< index of the newest surface
    size_t count_ = 0;   ///< how many are valid
};

}  // namespace mmd
