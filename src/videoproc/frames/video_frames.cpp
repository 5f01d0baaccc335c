#include "videoproc/frames/video_frames.h"

#include <algorithm>
#include <cstdlib>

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

/// Returns the other field; `Frame` if there are none.
Part SecondFieldOf(Part first) {
    return first == Part::Frame ? first : first == Part::OddField ? Part::EvenField : Part::OddField;
}

}  // namespace

/// Finds the picture or field that is due, and lets `StreamProcess` run the features on it and its
/// neighbours. With an `output`, that also crops the picture, and scales it to its size there.
Status VideoFrames::Replace(FrameLayer& video, const VideoTime& shown, VideoSurface* output) {
    VideoSurface* const picture = video.surface;
    // Delayed pictures would be shown with the new one's colours, so drop the history if colours change.
    if (std::exchange(colors_, shown.colors) != shown.colors) DropHistory();
    // Pictures are kept for deinterlacing: while there are fields, or frames that are late because they
    // follow fields. But without times, it isn't certain which pictures follow each other.
    const bool hasFields = shown.part != Part::Frame || std::ranges::any_of(kept_, &Kept::HasFields);
    const bool isKept = (hasFields || delay_.IsDelayed()) && shown.end > shown.start;
    if (isKept) {
        const Status status = Keep(*picture, shown);
        if (status != Status::Ok) return status;
    } else {
        kept_ = {};
    }
    const DueField due = isKept ? FindDueField(shown.part) : DueField{0, shown.part, shown.part};
    // Without an output, these facts make `StreamProcess` leave the colours to the compositor.
    const FrameFacts facts = FactsOf(ComposedFrame{}, device_);
    const bool hasChromaInPlace = !facts.siting || picture->GetChromaSiting() == *facts.siting;
    // Features reduce pictures to eight bits, so progressive 10-bit video goes without them.
    if (!output && due.field == Part::Frame && picture->GetFormat() == SurfaceFormat::P010 &&
        hasChromaInPlace) {
        if (due.picture == 1) video.surface = kept_[1].surface.get();  // the one before the latest
        process_.DropHistory();
        return Status::Ok;
    }
    FrameStream stream = Describe(video, shown, due, isKept);
    FrameStream::View& view = stream.views[0];
    ComposedFrame frame;
    if (output) {
        frame = {.outputs = {output}, .target = WholeRect(*output)};
        view.source = video.source;
        stream.destination = ToSurfaceRect(video.destination);
        stream.rotation = video.rotation;
    }
    const Status status = process_.Prepare(stream, 0, frame, facts);
    if (status != Status::Ok || view.surface == picture) return status;
    video.surface = view.surface;
    if (!output) return status;
    video.source = view.source;
    video.unclippedSource = {};
    return status;
}

/// Describes the video by what is due, with the neighbours that the deinterlacer reads, if they are kept.
FrameStream VideoFrames::Describe(const FrameLayer& video, const VideoTime& shown, const DueField& due,
                                  bool isKept) {
    FrameStream stream{.fields = due.field == Part::Frame      ? HostSampleFormat::Progressive
                                 : due.first == Part::OddField ? HostSampleFormat::OddFieldFirst
                                                               : HostSampleFormat::EvenFieldFirst,
                       .showsOddField = due.field == Part::OddField,
                       .deinterlacer = DeintMode::FiveFields,  // if its neighbours are there
                       .rates = PlaysNormally(shown) ? shown.rates : RateConversion{}};
    if (isKept) stream.lastNewPictureTime = pace_.LastNewPictureTime();
    if (video.key) stream.key = {(*video.key)[0] / 255.0f, (*video.key)[1] / 255.0f};
    FrameStream::View& view = stream.views[0];
    view = {.surface = video.surface,
            .source = WholeRect(*video.surface),
            .start = shown.start,
            .end = shown.end};
    if (due.picture == 1) {
        view.surface = kept_[1].surface.get();
        view.start = kept_[1].start;
        view.end = kept_[1].end;
        view.future.push_back(kept_[0].Picture());
    }
    if (isKept && FollowsPrevious(due.picture)) view.past.push_back(kept_[due.picture + 1].Picture());
    return stream;
}

/// Finds the picture that is due, the latest or the one before, and its field: `told`, or the first one if
/// `told` or the picture is a whole frame. If the video has just become delayed, a picture is due again whose
/// second field was already shown, so this field stays (`DelayWatch`).
VideoFrames::DueField VideoFrames::FindDueField(Part told) {
    const size_t due = WaitsForNext() ? 1 : 0;
    const Kept& present = kept_[due];
    const bool staysOnLast = delay_.StaysOnLastField(present.surface->GetTicket(), present.start, due == 1);
    const Part first = present.part == Part::Frame || firstField_ == Part::Frame ? present.part : firstField_;
    if (staysOnLast) return {due, SecondFieldOf(first), first};
    return {due, first == Part::Frame || told == Part::Frame ? first : told, first};
}

/// Copies a new picture, which may soon be overwritten, to the front of `kept_`. Second fields aren't new.
Status VideoFrames::Keep(VideoSurface& picture, const VideoTime& shown) {
    const Part last = std::exchange(lastDue_, shown.part);
    const bool isSecondField = kept_[0].surface && kept_[0].start == shown.start && kept_[0].end == shown.end;
    if (isSecondField) return Status::Ok;
    std::ranges::rotate(kept_, kept_.end() - 1);
    pace_.NoteNewPicture();
    // Packed pictures become NV12 later, field by field. Others do now, except for progressive 10-bit ones.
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
    // If fields come as odd, even, odd, pictures begin with the odd one. That is certain if two in a row do,
    // and both fields of the earlier one came in time, as players that step or drop fields may begin with
    // either.
    const bool lastShowedBoth = shown.part != Part::Frame && last == SecondFieldOf(shown.part) &&
                                pace_.Interval() < 2 * (shown.end - shown.start);
    if (lastShowedBoth && kept_[1].part == shown.part && FollowsPrevious(0)) firstField_ = shown.part;
    return status;
}

/// Whether frames follow each other in phase and time. Else, as after a seek, pictures aren't converted.
bool VideoFrames::PlaysNormally(const VideoTime& shown) {
    const auto [ratio, phase] = std::pair(shown.rates.ratio, shown.rates.phase);
    const int64_t duration = shown.end - shown.start, now = platform::Ticks(), longestStay = 4 * duration;
    if (!shown.rates.IsWanted() || duration <= 0) return true;
    if (const std::pair frame(shown.start, phase); frame != frame_) {
        const auto last = std::exchange(frame_, frame);
        const uint32_t phases = ratio == RateRatio::FiveForTwo ? 5 : 2;
        const int64_t step = shown.start - last.first,
                      usual = RateConverter::IsNewInputPhase(ratio, phase) ? duration : 0;
        const bool follows = phase == last.second % phases + 1 && 2 * std::abs(step - usual) < duration;
        // Players that are late drop a frame now and then. A single gap to a frame soon after isn't a seek.
        const bool followed = std::exchange(follows_, follows),
                   isSoonAfter = last < frame && step <= 2 * duration;  // compares starts, then phases
        playsNormally_ = (follows || (followed && isSoonAfter)) && now - frameCame_ < longestStay;
        frameCame_ = now;
    }
    // A frame that is shown again for long means that the player is paused.
    playsNormally_ = playsNormally_ && now - frameCame_ < longestStay;
    return playsNormally_;
}

/// Whether the kept picture with this index directly follows the one before it.
bool VideoFrames::FollowsPrevious(size_t index) const {
    const Kept &picture = kept_[index], &previous = kept_[index + 1];
    // Times may be rounded, so that a picture begins before the end of the last one.
    const int64_t duration = picture.end - picture.start, gap = picture.start - previous.end;
    return previous.surface && 2 * gap > -duration && gap <= 2 * duration &&
           previous.surface->GetWidth() == picture.surface->GetWidth() &&
           previous.surface->GetHeight() == picture.surface->GetHeight();
}

/// Whether to show the picture before the latest: for deinterlacers from `MA2` on, and if the video is
/// delayed already. In both cases only while the next picture comes soon.
bool VideoFrames::WaitsForNext() const {
    const bool looksAtNext =
        delay_.IsDelayed() ||
        (kept_[0].HasFields() && FindDeinterlacing(FeatureSettings(device_)) >= DeintMode::MA2);
    if (!looksAtNext || !FollowsPrevious(0) || !FollowsPrevious(1)) return false;
    // A video may also play at half its speed. Slides and stills have no next picture soon.
    constexpr int64_t kLongest = platform::kTicksPerSecond / 8;
    const int64_t duration = kept_[0].end - kept_[0].start;
    // Once the video is delayed, a single picture that comes late doesn't end that.
    const int64_t longestInterval = (delay_.IsDelayed() ? 4 : 2) * duration, longestStay = 2 * duration;
    return duration <= kLongest && pace_.ExpectsNextPicture(longestInterval, longestStay);
}

}  // namespace mmd
