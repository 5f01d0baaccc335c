#include "frontend/d3d9/overlay_frames.h"

#include <algorithm>
#include <utility>

#include "capability/quality_manager.h"
#include "gpu/instruments/perf_monitor.h"
#include "gpu/picture_flags.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "module/process_state.h"
#include "platform/clock.h"
#include "videoproc/blit/stream_description.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// After so many ticks without a new field or picture, playback counts as paused.
constexpr int64_t kLongestGap = platform::kTicksPerSecond / 8;

/// Format for copies of the picture: NV12 in any memory layout is copied to plain NV12.
SurfaceFormat CopyFormat(const VideoSurface& picture) {
    return IsNv12Layout(picture.GetFormat()) ? SurfaceFormat::NV12 : picture.GetFormat();
}

}  // namespace

bool OverlayPace::IsFast(uint32_t now) {
    // Pictures that come within 22 ms are fast: 50 or 60 a second. `interval_` is an average of about six
    // intervals, which begins again after a slow picture.
    constexpr uint32_t kLongest = 22, kSteady = 5;
    if (last_) {
        const uint32_t interval = now - *last_;
        const uint32_t weight = interval_ == 0 ? 0 : std::min(count_, kSteady);
        interval_ = (weight * interval_ + interval) / (weight + 1);
    }
    last_ = now;
    count_ = interval_ >= 1 && interval_ <= kLongest ? count_ + 1 : 0;
    return count_ > kSteady;
}

OverlayFrames::OverlayFrames(GpuDevice& device)
    : device_(device), number_(ProcessState::Get()->nextProcessorNumber++), blend_(device) {}

void OverlayFrames::ForgetFields() {
    remembered_ = 0;
    last_ = Ticket::None;
    delay_ = {};
}

void OverlayFrames::EndFields() {
    ForgetFields();
    if (process_) process_->DropHistory();
}

void OverlayFrames::Restart() {
    EndFields();
    pace_.Restart();
    blend_.Restart();
}

/// The best deinterlacer that the GPU supports, up to the best one for the picture's format.
DeintMode OverlayFrames::ChooseDeinterlacer(const VideoSurface& picture) const {
    // Ask for supported modes, not for those that run: before the first field none does.
    const uint32_t methods = QualityOf(device_).QuerySupported(VqFeature::Deinterlace);
    const SurfaceFormat format = picture.GetFormat();
    const bool hasPlanes = IsNv12Layout(format) || format == SurfaceFormat::YV12;
    // `EdgeAdaptive` can't read packed formats. `DeintMode` explains both methods.
    const DeintMode best = hasPlanes ? DeintMode::EdgeAdaptive : DeintMode::MA1;
    return BestDeintMode(methods & DeinterlacingUpTo(DeintBit(best)));
}

/// Whether the application shows a field of the last picture, maybe the same again, and not a new picture. It
/// has to be on the same surface, and the order of the fields tells the rest:
///
///     several surfaces   the same picture, until the first field follows the second one
///     a single surface   only the second field, directly after the first one, is of the same picture
///
/// Players may draw a picture into a single surface once, and then show both fields. So if it was drawn
/// before only one of two fields, that one begins a picture, whatever the order says: that misleads after a
/// skipped or repeated field.
bool OverlayFrames::IsSamePicture(const VideoSurface& picture, bool isOdd) const {
    if (last_ != picture.GetTicket() || remembered_ == 0) return false;
    const bool isDrawn = picture.Version() != version_;
    if (!takesTurns_ && isDrawn != wasDrawn_) return !isDrawn;
    const bool startsOdd = history_.back().startsOdd, isSecond = isOdd != startsOdd,
               wasFirst = wasOdd_ == startsOdd;
    const bool beginsAgain = !isSecond && !wasFirst;
    return takesTurns_ ? !beginsAgain : isSecond && wasFirst;
}

/// Copies a new picture to the history, which holds `count` of them.
Status OverlayFrames::Remember(VideoSurface& picture, bool isOdd, size_t count) {
    if (history_.size() != count) {
        history_ = std::vector<Fields>(count);
        remembered_ = 0;
    }
    std::ranges::rotate(history_, history_.begin() + 1);
    Fields& newest = history_.back();
    newest.startsOdd = isOdd;
    newest.pace = playback_;
    Status status = EnsureSurface(device_, newest.picture, picture, CopyFormat(picture));
    if (status == Status::Ok) status = BlitSurface(*newest.picture, picture);
    remembered_ = status == Status::Ok ? std::min(remembered_ + 1, count) : 0;
    return status;
}

/// Finds out whether a new picture has come, and copies it to the history of `count` pictures. A deinterlacer
/// that needs only one picture reads the application's surface, and has no history: each field counts as new.
Status OverlayFrames::Follow(VideoSurface& shown, bool isOdd, size_t count) {
    const int64_t now = platform::Ticks();
    if (now - std::exchange(flipped_, now) > kLongestGap) ForgetFields();
    const bool isSame = IsSamePicture(shown, isOdd);
    if (!isSame) {
        takesTurns_ = last_ != Ticket::None && last_ != shown.GetTicket();
        playback_.NoteNewPicture();
    }
    Status status = Status::Ok;
    // A paused player may draw another picture on the same surface unnoticed, so renew the copy now and then.
    const bool isStale = !isSame || now - copied_ > kLongestGap;
    if (count > 1 && isStale) {
        copied_ = now;
        status = isSame ? BlitSurface(*history_.back().picture, shown) : Remember(shown, isOdd, count);
    }
    last_ = shown.GetTicket();
    wasOdd_ = isOdd;
    wasDrawn_ = shown.Version() != version_;
    version_ = shown.Version();
    return status;
}

/// Describes the blit that deinterlaces the field: its pictures, and when the one that is shown has come.
BlitParams OverlayFrames::DescribeBlit(VideoSurface& shown, bool isOdd, DeintMode deinterlacer,
                                       size_t count) {
    BlitParams params{.target = WholeRect(shown), .wantedDeinterlacer = deinterlacer};
    std::vector<BlitSample> samples;
    const auto add = [&](VideoSurface& surface, bool startsOdd) {
        samples.push_back({.surface = &surface, .source = params.target, .destination = params.target});
        samples.back().format.fields =
            startsOdd ? HostSampleFormat::OddFieldFirst : HostSampleFormat::EvenFieldFirst;
    };
    if (count > 1 && remembered_ == count)
        for (const Fields& fields : history_) add(*fields.picture, fields.startsOdd);
    else if (count > 1)
        add(*history_.back().picture, history_.back().startsOdd);
    else
        add(shown, isOdd);
    // While pictures come steadily, the one before the newest may be shown, as better deinterlacers also read
    // the picture after it. In a pause no further one comes, so the newest is shown.
    const bool isNextNear =
        playback_.ExpectsNextPicture(/*longestInterval=*/kLongestGap, /*longestStay=*/kLongestGap);
    AddSamples(params, samples, /*futureSamples=*/isNextNear ? std::nullopt : std::optional<uint32_t>(0));
    params.showsOddField = isOdd;
    delay_.ChooseField(params);
    // The application gives no times, but features need them to follow playback. The picture that is shown
    // may be delayed: it has the times at which it came.
    const size_t newerPictures = params.pictures.size() - 1 - params.current;
    const PlaybackPace& pace = count > 1 ? history_[count - 1 - newerPictures].pace : playback_;
    BlitSample& present = params.pictures[params.current];
    present.start = pace.LastNewPictureTime();
    present.end = pace.LastNewPictureTime() + pace.Interval();
    params.lastNewPictureTime = playback_.LastNewPictureTime();
    return params;
}

/// Deinterlaces the upper or lower (`isOdd`) field of `picture`, with copies of the pictures before it.
Status OverlayFrames::MakeFrame(VideoSurface*& picture, bool isOdd) {
    constexpr size_t kMostPictures = 3;
    VideoSurface& shown = *picture;
    const DeintMode deinterlacer = ChooseDeinterlacer(shown);
    if (deinterlacer == DeintMode::None) return Status::Ok;
    // `Bob` needs one picture, `MA1` two, and better ones three: up to there, it is the method's number.
    const size_t count = std::min(static_cast<size_t>(deinterlacer), kMostPictures);
    Status status = Follow(shown, isOdd, count);
    if (status == Status::Ok) status = EnsureSurface(device_, frame_, shown, CopyFormat(shown));
    if (status != Status::Ok) return status;
    const BlitParams params = DescribeBlit(shown, isOdd, deinterlacer, count);
    Announce(params, shown);
    if (!process_) process_ = std::make_unique<VideoProcess>(device_);
    PerfMonitor& monitor = device_.GetPerfMonitor();
    monitor.BeginFrame();
    status = process_->Blit(*frame_, params);
    monitor.EndFrame();
    if (status == Status::Ok) picture = frame_.get();
    return status;
}

/// Tells the capability manager what is about to be shown: it decides on features, and requests clocks.
void OverlayFrames::Announce(const BlitParams& params, VideoSurface& shown) {
    QualityManager& manager = QualityOf(device_);
    StreamDescriptor streams = DescribeStreams(params, *frame_);
    streams.processor = number_;
    streams.isDecoded = PictureFlags(shown).isDecoded;  // its copies lack this flag
    // Clocks for video processing are only requested while a video processor is counted: now, this overlay.
    manager.AddVideoProcessor();
    manager.SetStreamInfoDX9(device_, streams);
    manager.RemoveVideoProcessor();
    manager.ReportModesToProvider(device_.SerialNumber(), number_);
}

/// Blends the picture with the last one, if a feature setting wants that and pictures come fast enough.
Status OverlayFrames::Smooth(VideoSurface*& picture) {
    const std::optional<float> weight = ReadTemporalBlend(FeatureSettings(device_));
    if (!weight || !(*weight > 0)) return Status::Ok;
    if (!pace_.IsFast(platform::UptimeMs())) {
        blend_.Restart();
        return Status::Ok;
    }
    if (picture != frame_.get()) {
        // Blend a copy: the application's own picture must not change.
        Status status = EnsureSurface(device_, frame_, *picture, CopyFormat(*picture));
        if (status == Status::Ok) status = BlitSurface(*frame_, *picture);
        if (status != Status::Ok) return status;
        picture = frame_.get();
    }
    return blend_.Blend(*frame_, *weight);
}

}  // namespace mmd
