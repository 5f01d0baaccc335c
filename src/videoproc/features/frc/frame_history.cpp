#include "videoproc/features/frc/frame_history.h"

#include <algorithm>

namespace mmd {

Status FrameHistory::Add(VideoSurface& picture, bool isNew) {
    const VideoSurface* const newest = At(0);
    if (!newest || newest->GetWidth() != picture.GetWidth() || newest->GetHeight() != picture.GetHeight()) {
        Reset();
        isNew = true;
    }
    brought_ <<= 1;  // one bit for each output frame, the newest one first
    brought_[0] = isNew;
    frames_ = std::min(frames_ + 1, kFrames);
    return isNew ? pictures_.Add(picture, SurfaceFormat::NV12) : Status::Ok;
}

void FrameHistory::Reset() {
    pictures_.Clear();
    frames_ = 0;
}

/// Finds the picture by its age, the number of pictures that the last `frames` output frames have brought. If
/// the history doesn't reach back so far, returns the oldest picture.
VideoSurface* FrameHistory::Before(size_t frames) const {
    if (Count() == 0) return nullptr;
    const size_t oldest = Count() - 1;
    if (frames >= frames_) return At(oldest);
    size_t picturesSince = 0;
    for (size_t i = 0; i < frames; ++i) picturesSince += brought_[i];
    return At(std::min(picturesSince, oldest));
}

}  // namespace mmd
