#pragma once

#include <bitset>
#include <cstddef>
#include <cstdint>

#include "videoproc/features/surface_ring.h"

namespace mmd {

/// The newest pictures of a film that is shown at another rate, and which frames of the output brought one.
class FrameHistory {
public:
    explicit FrameHistory(GpuDevice& device) : device_(device) {}

    /// A frame of the output with a new picture like this one. The caller draws it onto `At(0)`.
    Status AddPicture(const VideoSurface& like);
    /// A frame without one.
    void AddRepetition() { Note(false); }
    void Reset();

    /// The newest picture has the age 0. Null where there is none.
    VideoSurface* At(size_t age) const { return pictures_.At(age); }
    size_t Count() const { return pictures_.Count(); }
    /// The picture that was the newest so many frames ago, or the oldest one.
    VideoSurface* Before(size_t frames) const;

private:
    static constexpr size_t kPictures = 6, kFrames = 256;

    void Note(bool isNew);

    GpuDevice& device_;
    SurfaceRing pictures_{kPictures};
    std::bitset<kFrames> brought_;  ///< by frame, the newest first
    size_t frames_ = 0;
};

}  // namespace mmd
