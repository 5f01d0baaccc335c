#include "videoproc/frames/video_frames.h"

#include <algorithm>
#include <utility>

#include "platform/clock.h"
#include "videoproc/features/enhance/fields/frame_maker.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/frames/frame_facts.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

using Part = VideoTime::Part;

Part SecondFieldOf(Part first) {
    return first == Part::Frame ? first : first == Part::OddField ? Part::EvenField : Part::OddField;
}

}  // namespace

Status VideoFrames::Replace(FrameLayer& video, const VideoTime& shown, VideoSurface* output) {
    VideoSurface* const picture = video.surface;
    // Without times nobody can tell whether pictures follow each other.
    const bool isKept = (shown.part != Part::Frame || delay_.IsLate()) && shown.end > shown.start;
    if (isKept) {
        const Status status = Keep(*picture, shown);
        if (status != Status::Ok) return status;
    }
    const size_t due = isKept && WaitsForNext() ? 1 : 0;
    Part part = shown.part;
    if (isKept) {
        const Kept& present = kept_[due];
        const bool staysOnLast =
            delay_.StaysOnLastField(present.surface->GetTicket(), present.start, due == 1);
        if (present.part == Part::Frame || part == Part::Frame) part = present.part;
        if (staysOnLast) part = SecondFieldOf(present.part);
    }
    // Features work with eight bits; whole frames keep the ten that they have.
    if (!output && part == Part::Frame && picture->GetFormat() == SurfaceFormat::P010) {
        if (due == 1) video.surface = kept_[due].surface.get();
        return Status::Ok;
    }
    FrameStream stream{.fields = part == Part::Frame      ? HostSampleFormat::Progressive
                                 : part == Part::OddField ? HostSampleFormat::OddFieldFirst
                                                          : HostSampleFormat::EvenFieldFirst,
                       .showsOddField = part == Part::OddField,
                       .deinterlacer = DeintMode::FiveFields,  // if its neighbours are there
                       .rates = shown.rates};
    FrameStream::View& view = stream.views[0];
    view = {.surface = picture, .source = WholeRect(*picture), .start = shown.start, .end = shown.end};
    ComposedFrame frame;
    if (output) {
        frame = {.outputs = {output}, .target = WholeRect(*output)};
        view.source = video.source;
        stream.destination = ToSurfaceRect(video.destination);
        stream.rotation = video.rotation;
    }
    if (due == 1) {
        view.surface = kept_[1].surface.get();
        view.start = kept_[1].start;
        view.end = kept_[1].end;
        view.future.push_back(kept_[0].Picture());
    }
    if (isKept && GoesOn(due)) view.past.push_back(kept_[due + 1].Picture());
    // Its colours stay as they are, whatever those of the output.
    const Status status = process_.Prepare(stream, 0, frame, FactsOf(ComposedFrame{}, device_));
    if (status != Status::Ok || view.surface == picture) return status;
    video.surface = view.surface;
    if (!output) return status;
    video.source = view.source;
    video.wholeSource = {};
    return status;
}

Status VideoFrames::Keep(VideoSurface& picture, const VideoTime& shown) {
    const bool isSecondField = kept_[0].surface && kept_[0].start == shown.start && kept_[0].end == shown.end;
    if (isSecondField) return Status::Ok;
    std::ranges::rotate(kept_, kept_.end() - 1);
    const int64_t now = platform::Ticks();
    interval_ = now - std::exchange(lastCame_, now);
    // Packed pictures get their planes later, field by field.
    const bool keepsFormat = picture.GetFormat() == SurfaceFormat::YUY2 ||
                             (shown.part == Part::Frame && picture.GetFormat() == SurfaceFormat::P010);
    const SurfaceFormat format = keepsFormat ? picture.GetFormat() : SurfaceFormat::NV12;
    Status status = KeepSurface(device_, kept_[0].surface, picture, format);
    if (status == Status::Ok) status = BlitSurface(*kept_[0].surface, picture);
    if (status != Status::Ok) {
        kept_[0] = {};
        return status;
    }
    kept_[0].start = shown.start;
    kept_[0].end = shown.end;
    kept_[0].part = shown.part;
    return status;
}

bool VideoFrames::GoesOn(size_t index) const {
    const Kept &picture = kept_[index], &previous = kept_[index + 1];
    return previous.surface && previous.end <= picture.start &&
           picture.start - previous.end <= 2 * (picture.end - picture.start) &&
           previous.surface->GetWidth() == picture.surface->GetWidth() &&
           previous.surface->GetHeight() == picture.surface->GetHeight();
}

bool VideoFrames::WaitsForNext() const {
    const bool looksAtNext = delay_.IsLate() || FindDeinterlacing(FeatureSettings(device_)) >= DeintMode::MA2;
    if (!looksAtNext || !GoesOn(0) || !GoesOn(1)) return false;
    // Menus stand still after their last picture, and users step from one picture to the next. Films that are
    // shown at half their speed keep their pace.
    const int64_t duration = kept_[0].end - kept_[0].start;
    return interval_ < (delay_.IsLate() ? 4 : 2) * duration && platform::Ticks() - lastCame_ < 2 * duration;
}

}  // namespace mmd
