#include "videoproc/features/frc/frame_history.h"

#include <algorithm>

namespace mmd {

Status FrameHistory::AddPicture(const VideoSurface& like) {
    const Status status = pictures_.Advance(device_, like.GetWidth(), like.GetHeight(), SurfaceFormat::NV12,
                                            like.IsProtected());
    if (status != Status::Ok) return status;
    At(0)->SetChromaSiting(like.GetChromaSiting());
    Note(true);
    return Status::Ok;
}

void FrameHistory::Note(bool isNew) {
    brought_ <<= 1;
    brought_[0] = isNew;
    frames_ = std::min(frames_ + 1, kFrames);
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
