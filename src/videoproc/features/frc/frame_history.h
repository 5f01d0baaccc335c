#pragma once

#include <bitset>
#include <cstddef>
#include <cstdint>

#include "videoproc/features/surface_ring.h"

namespace mmd {

/// The newest pictures of a film that is shown at another rate, and which frames of the output brought one.
class FrameHistory {
public:
    /// A frame of the output, which keeps a copy of its picture if that is new.
    Status Add(VideoSurface& picture, bool isNew);
    void Reset();

    /// The newest picture has the age 0. Null where there is none.
    VideoSurface* At(size_t age) const { return pictures_.At(age); }
    size_t Count() const { return pictures_.Count(); }
    /// The picture that was the newest so many frames ago, or the oldest one.
    VideoSurface* Before(size_t frames) const;

private:
    static constexpr size_t kPictures = 6, kFrames = 256;

    SurfaceRing pictures_{kPictures};
    std::bitset<kFrames> brought_;  ///< by frame, the newest first
    size_t frames_ = 0;
};

}  // namespace mmd
