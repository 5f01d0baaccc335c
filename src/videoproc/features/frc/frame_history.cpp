#include "videoproc/features/frc/frame_history.h"

#include <algorithm>

#include "videoproc/scaling/surface_blit.h"

namespace mmd {

Status FrameHistory::Add(VideoSurface& picture, bool isNew) {
    const uint32_t width = picture.GetWidth(), height = picture.GetHeight();
    const VideoSurface* const newest = At(0);
    if (!newest || newest->GetWidth() != width || newest->GetHeight() != height) {
        Reset();
        isNew = true;
    }
    if (isNew) {
        const Status status =
            pictures_.Advance(device_, width, height, SurfaceFormat::NV12, picture.IsProtected());
        if (status != Status::Ok) return status;
        At(0)->SetChromaSiting(picture.GetChromaSiting());
    }
    brought_ <<= 1;
    brought_[0] = isNew;
    frames_ = std::min(frames_ + 1, kFrames);
    return isNew ? BlitSurface(*At(0), picture) : Status::Ok;
}

void FrameHistory::Reset() {
    pictures_.Clear();
    frames_ = 0;
}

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
