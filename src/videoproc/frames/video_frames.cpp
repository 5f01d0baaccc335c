#include "videoproc/frames/video_frames.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "platform/clock.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/compose/frame_facts.h"
#include "videoproc/features/enhance/fields/frame_maker.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/features/frc/rate_converter.h"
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
    // Pictures that come late get the colours of the one that is due.
    if (std::exchange(colors_, shown.colors) != shown.colors) DropHistory();
    // Without times nobody can tell whether pictures follow each other. Frames soon after fields may have
    // some behind them, too.
    const bool hasFields = shown.part != Part::Frame || std::ranges::any_of(kept_, &Kept::HasFields);
    const bool isKept = (hasFields || delay_.IsLate()) && shown.end > shown.start;
    if (isKept) {
        const Status status = Keep(*picture, shown);
        if (status != Status::Ok) return status;
    } else {
        kept_ = {};  // none of them is shown after this one
    }
    const size_t due = isKept && WaitsForNext() ? 1 : 0;
    Part part = shown.part, first = part;
    if (isKept) {
        const Kept& present = kept_[due];
        const bool staysOnLast =
            delay_.StaysOnLastField(present.surface->GetTicket(), present.start, due == 1);
        first = present.part == Part::Frame || first_ == Part::Frame ? present.part : first_;
        if (first == Part::Frame || part == Part::Frame) part = first;
        if (staysOnLast) part = SecondFieldOf(first);
    }
    const FrameFacts facts = FactsOf(ComposedFrame{}, device_);
    const bool hasChromaInPlace = !facts.siting || picture->GetChromaSiting() == *facts.siting;
    // Features work with eight bits; whole frames keep the ten that they have.
    if (!output && part == Part::Frame && picture->GetFormat() == SurfaceFormat::P010 && hasChromaInPlace) {
        if (due == 1) video.surface = kept_[due].surface.get();
        process_.DropHistory();
        return Status::Ok;
    }
    FrameStream stream{.fields = part == Part::Frame       ? HostSampleFormat::Progressive
                                 : first == Part::OddField ? HostSampleFormat::OddFieldFirst
                                                           : HostSampleFormat::EvenFieldFirst,
                       .showsOddField = part == Part::OddField,
                       .deinterlacer = DeintMode::FiveFields,  // if its neighbours are there
                       .rates = Plays(shown) ? shown.rates : RateConversion{}};
    if (isKept) stream.lastNewPictureTime = pace_.LastNewPictureTime();
    if (video.key) stream.key = {(*video.key)[0] / 255.0f, (*video.key)[1] / 255.0f};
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
    const Status status = process_.Prepare(stream, 0, frame, facts);
    if (status != Status::Ok || view.surface == picture) return status;
    video.surface = view.surface;
    if (!output) return status;
    video.source = view.source;
    video.wholeSource = {};
    return status;
}

Status VideoFrames::Keep(VideoSurface& picture, const VideoTime& shown) {
    const Part last = std::exchange(last_, shown.part);
    const bool isSecondField = kept_[0].surface && kept_[0].start == shown.start && kept_[0].end == shown.end;
    if (isSecondField) return Status::Ok;
    std::ranges::rotate(kept_, kept_.end() - 1);
    pace_.NoteNewPicture();
    // Packed pictures get their planes later, field by field.
    const bool keepsFormat = picture.GetFormat() == SurfaceFormat::YUY2 ||
                             (shown.part == Part::Frame && picture.GetFormat() == SurfaceFormat::P010);
    const SurfaceFormat format = keepsFormat ? picture.GetFormat() : SurfaceFormat::NV12;
    Status status = EnsureSurface(device_, kept_[0].surface, picture, format);
    if (status == Status::Ok) status = BlitSurface(*kept_[0].surface, picture);
    if (status != Status::Ok) {
        kept_[0] = {};
        return status;
    }
    kept_[0].start = shown.start;
    kept_[0].end = shown.end;
    kept_[0].part = shown.part;
    // Whoever steps back, or leaves fields out, may see the second one first.
    const bool hadBoth = shown.part != Part::Frame && last == SecondFieldOf(shown.part) &&
                         pace_.Interval() < 2 * (shown.end - shown.start);
    if (hadBoth && kept_[1].part == shown.part && GoesOn(0)) first_ = shown.part;
    return status;
}

bool VideoFrames::Plays(const VideoTime& shown) {
    const auto [ratio, phase] = std::pair(shown.rates.ratio, shown.rates.phase);
    const int64_t duration = shown.end - shown.start, now = platform::Ticks(), longest = 4 * duration;
    if (!shown.rates.IsWanted() || duration <= 0) return true;
    if (const std::pair frame(shown.start, phase); frame != frame_) {
        const auto last = std::exchange(frame_, frame);
        const uint32_t phases = ratio == RateRatio::FiveForTwo ? 5 : 2;
        const int64_t step = shown.start - last.first,
                      usual = RateConverter::IsNewInputPhase(ratio, phase) ? duration : 0;
        const bool follows = phase == last.second % phases + 1 && 2 * std::abs(step - usual) < duration;
        // Late players leave a frame out now and then.
        const bool followed = std::exchange(follows_, follows), isNext = last < frame && step <= 2 * duration;
        plays_ = (follows || (followed && isNext)) && now - frameCame_ < longest;
        frameCame_ = now;
    }
    plays_ = plays_ && now - frameCame_ < longest;
    return plays_;
}

bool VideoFrames::GoesOn(size_t index) const {
    const Kept &picture = kept_[index], &previous = kept_[index + 1];
    // Where times are rounded, a picture may begin before the end of the one before it.
    const int64_t duration = picture.end - picture.start, gap = picture.start - previous.end;
    return previous.surface && 2 * gap > -duration && gap <= 2 * duration &&
           previous.surface->GetWidth() == picture.surface->GetWidth() &&
           previous.surface->GetHeight() == picture.surface->GetHeight();
}

bool VideoFrames::WaitsForNext() const {
    const bool looksAtNext =
        delay_.IsLate() ||
        (kept_[0].HasFields() && FindDeinterlacing(FeatureSettings(device_)) >= DeintMode::MA2);
    if (!looksAtNext || !GoesOn(0) || !GoesOn(1)) return false;
    // Films that are shown at half their speed keep their pace. Slides and stills have no next picture soon.
    constexpr int64_t kLongest = platform::kTicksPerSecond / 8;
    const int64_t duration = kept_[0].end - kept_[0].start;
    return duration <= kLongest && pace_.ComesSoon((delay_.IsLate() ? 4 : 2) * duration, 2 * duration);
}

}  // namespace mmd
