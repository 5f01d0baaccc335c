#include "videoproc/features/frc/frame_history.h"

#include <algorithm>

namespace mmd {

Status FrameHistory::Add(VideoSurface& picture, bool isNew) {
    const VideoSurface* const newest = At(0);
    if (!newest || newest->GetWidth() != picture.GetWidth() || newest->GetHeight() != picture.GetHeight()) {
        Reset();
        isNew = true;
    }
    brought_ <<= 1;
    brought_[0] = isNew;
    frames_ = std::min(frames_ + 1, kFrames);
    return isNew ? pictures_.Add(picture, SurfaceFormat::NV12) : Status::Ok;
}

void FrameHistory::Reset() {
    pictures_.Clear();
    frames_ = 0;
}

/// Returns the picture that was the newest `frames` output frames ago, or the oldest one if that is lost. Its
/// age is the number of pictures that have come since then.
VideoSurface* FrameHistory::Before(size_t frames) const {
    if (Count() == 0) return nullptr;
    size_t age = Count() - 1;
    if (frames < frames_) {
        size_t brought = 0;
        for (size_t i = 0; i < frames; ++i) brought += brought_[i];
        age = std::min(brought, age);
    }
    return At(age);
}

}  // namespace mmd
