#pragma once

#include <bitset>
#include <cstddef>

#include "videoproc/features/surface_ring.h"

namespace mmd {

/// Keeps a video's last pictures for a frame rate converter, and which output frames brought them.
class FrameHistory {
public:
    /// Adds an output frame. If `isNew`, it brings the next picture, which is copied.
    Status Add(VideoSurface& picture, bool isNew);
    void Reset();

    /// The newest picture has the age 0. Null where there is none.
    VideoSurface* At(size_t age) const { return pictures_.At(age); }
    size_t Count() const { return pictures_.Count(); }
    /// The picture that was the newest `frames` output frames ago, or else the oldest that there is.
    VideoSurface* Before(size_t frames) const;

private:
    /// Output is delayed by up to 5 frames, each of which may bring a picture.
    static constexpr size_t kPictures = 6, kFrames = 256;

    SurfaceRing pictures_{kPictures};
    std::bitset<kFrames> brought_;  ///< by age of an output frame: whether it has brought a new picture
    size_t frames_ = 0;             ///< valid bits in `brought_`
};

}  // namespace mmd
