/*
 * Swaps the caller's picture for one that `StreamProcess` prepares, as a whole frame or one field.
 * For fields with usable times, `Replace` first has `Keep` copy the picture, then passes on the
 * copy before it if `HasPrevious` accepts that. They share `kept_`: the newest copy is in slot 0,
 * the one before in slot 1.
 */
#include "videoproc/device/video_frames.h"

#include <utility>

#include "videoproc/features/kept_surface.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {

Status VideoFrames::Replace(VideoSurface*& picture, const VideoTime& shown) {
    using enum VideoTime::Part;
    // Features work with eight bits; whole frames keep the ten that they have.
    if (shown.part == Frame && picture->GetFormat() == SurfaceFormat::P010) return Status::Ok;
    // Without times nobody can tell whether pictures follow each other.
    const bool hasTimes = shown.part != Frame && shown.end > shown.start;
    // This has to come before `HasPrevious`, which compares slot 1 with the start that is stored
    // here in slot 0.
    if (hasTimes) {
        const Status status = Keep(*picture, shown);
        if (status != Status::Ok) return status;
    }
    constexpr uint32_t kWithPrevious = 2;
    PcomStream stream{.fields = shown.part == Frame      ? HostSampleFormat::Progressive
                                : shown.part == OddField ? HostSampleFormat::OddFieldFirst
                                                         : HostSampleFormat::EvenFieldFirst,
                      .showsOddField = shown.part == OddField,
                      .deinterlacer = kWithPrevious,
                      .rates = shown.rates};
    PcomStream::View& view = stream.views[0];
    view = {.surface = picture, .source = WholeRect(*picture), .start = shown.start, .end = shown.end};
    if (hasTimes && HasPrevious(*picture))
        view.past.push_back({kept_[1].surface.get(), kept_[1].start, kept_[1].end});
    const Status status = process_->Prepare(stream, 0, {});
    // On failure the caller's pointer stays as it was.
    if (status == Status::Ok) picture = view.surface;
    return status;
}

void VideoFrames::Release() {
    kept_ = {};
    process_.emplace(device_);
}

Status VideoFrames::Keep(VideoSurface& picture, const VideoTime& shown) {
    // Both fields of a picture come with the same times. Without this return, the second would
    // push out the real predecessor and find its own picture in slot 1.
    const bool isSecondField = kept_[0].surface && kept_[0].start == shown.start && kept_[0].end == shown.end;
    if (isSecondField) return Status::Ok;
    std::swap(kept_[0], kept_[1]);
    // Packed pictures get their planes later, field by field.
    const SurfaceFormat format =
        picture.GetFormat() == SurfaceFormat::YUY2 ? SurfaceFormat::YUY2 : SurfaceFormat::NV12;
    Status status = KeepSurface(device_, kept_[0].surface, picture, format);
    if (status == Status::Ok) status = BlitSurface(*kept_[0].surface, picture);
    if (status != Status::Ok) {
        // An empty slot can't pass for a second field, nor for a previous picture after the next
        // swap.
        kept_[0] = {};
        return status;
    }
    kept_[0].start = shown.start;
    kept_[0].end = shown.end;
    return status;
}

bool VideoFrames::HasPrevious(const VideoSurface& picture) const {
    const Kept& previous = kept_[1];
    // After a picture of 40 to 80, one that starts at 80 or later passes; a seek back to 0
    // doesn't.
    return previous.surface && previous.end <= kept_[0].start &&
           previous.surface->GetWidth() == picture.GetWidth() &&
           previous.surface->GetHeight() == picture.GetHeight();
}

}  // namespace mmd
