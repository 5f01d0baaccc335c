#include "videoproc/features/frc/frame_rate_converter.h"

#include <utility>

#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/frc/newer_rate_converter.h"
#include "videoproc/features/frc/older_rate_converter.h"
#include "videoproc/scaling/surface_blit.h"

// One of two converters interpolates `FrameHistory`'s pictures, with a delay, as that takes later ones, too.

namespace mmd {
namespace {

/// Returns the phase of the single frame that the player has missed, or 0: 4, for example, between 3 and 5.
uint32_t FindMissedPhase(const RateConversion& last, const RateConversion& now) {
    const auto next = [phases = CountPhases(now.ratio)](uint32_t phase) { return phase % phases + 1; };
    const uint32_t missed = next(last.phase);
    return now.IsWanted() && now.ratio == last.ratio && now.phase == next(missed) ? missed : 0;
}

}  // namespace

/// Returns which converter settings and GPU allow, the newer one if possible; `None` if neither may run.
/// `TweakOr` returns the developer's setting of that name or, if it isn't set, the second argument.
FrameRateConverter::Method FrameRateConverter::ChooseMethod(const FeatureSettings& settings) {
    // Not for stabilised videos, which show earlier pictures instead of new ones.
    if (settings.TweakOr("CameraShake", settings.Modes(VqFeature::CameraShake) != 0)) return Method::None;
    if (settings.TweakOr("FrcWithModel",
                         settings.IsOn(VqFeature::FrameRateConv, FrameRateModes::kGlobalMotion)) &&
        NewerRateConverter::IsAvailable(settings))
        return Method::Newer;
    return settings.TweakOr("FrcPlain", settings.IsOn(VqFeature::FrameRateConv, FrameRateModes::kPlain)) &&
                   OlderRateConverter::IsAvailable(settings)
               ? Method::Older
               : Method::None;
}

bool FrameRateConverter::MayConvert(GpuDevice& device, const VideoSurface& picture) {
    return IsNv12Layout(picture.GetFormat()) && ChooseMethod(FeatureSettings(device)) != Method::None;
}

/// Replaces the converter if `method` is another one. The new converter starts with an empty history.
void FrameRateConverter::SwitchTo(Method method) {
    if (method == method_) return;
    converter_.reset();
    history_.Reset();
    lastFrame_ = nullptr;
    method_ = method;
    if (method == Method::Newer) converter_ = std::make_unique<NewerRateConverter>(device_);
    if (method == Method::Older) converter_ = std::make_unique<OlderRateConverter>(device_);
}

/// Replaces `picture` by the output frame that is due. Leaves the picture if the video isn't converted.
Status FrameRateConverter::Convert(VideoSurface*& picture, const BlitParams& params,
                                   RateConversion conversion) {
    // Leave other formats, but keep the history: the video may continue as NV12 on another target.
    if (picture->GetFormat() != SurfaceFormat::NV12) return Status::Ok;
    const bool needsHistory = conversion.IsWanted() || conversion.mayBegin;
    if (!needsHistory && !converter_) return Status::Ok;
    const FeatureSettings settings(device_);
    SwitchTo(needsHistory ? ChooseMethod(settings) : Method::None);
    if (!converter_) return Status::Ok;
    // A picture that has to show at once can't wait for later ones, so it begins a new history.
    const bool restarts = params.playback.isImmediate || params.playback.isDiscontinuous;
    // For another target, or while the player is paused, the same frame is due.
    if (lastFrame_ && conversion == lastConversion_ && params.playback.isRepeated && !restarts) {
        picture = lastFrame_;
        return Status::Ok;
    }
    const RateConversion last = std::exchange(lastConversion_, conversion);
    if (restarts) Restart();
    if (settings.TweakOr("FrcCountsPhases", false))  // ignores the application's phases
        conversion.phase = countedPhase_ = countedPhase_ % CountPhases(RateRatio::FiveForTwo) + 1;
    // Motion has a gap where frames aren't converted, so its history begins anew. Developers can choose that
    // for repeated frames, too.
    if (!conversion.IsWanted() || (conversion.isRepeated && !settings.TweakOr("FrcKeepsRepeated", true)))
        converter_->Reset();
    // The motion search is spread over the frames, so the converter also runs for a single missed frame.
    Status status = Status::Ok;
    if (const uint32_t missed = FindMissedPhase(last, conversion); missed != 0 && !restarts) {
        VideoSurface* frame = picture;
        RateConversion rates = conversion;
        rates.phase = missed;
        status = ConvertBy(settings, frame, rates);
    }
    if (status == Status::Ok) status = ConvertBy(settings, picture, conversion);
    if (status != Status::Ok) Restart();  // the history may lack a picture now
    lastFrame_ = status == Status::Ok ? picture : nullptr;
    return status;
}

/// Forgets all pictures and their motion, as the next picture doesn't continue them.
void FrameRateConverter::Restart() {
    history_.Reset();
    converter_->Reset();
}

/// Adds an output frame, and replaces `picture` by what is shown: an interpolated frame or delayed picture.
Status FrameRateConverter::ConvertBy(const FeatureSettings& settings, VideoSurface*& picture,
                                     const RateConversion& conversion) {
    Status status =
        history_.Add(*picture, RateConverter::IsNewInputPhase(conversion.ratio, conversion.phase));
    if (status != Status::Ok) return status;
    VideoSurface* const delayed = history_.Before(converter_->GetHistoryDepth(conversion.ratio));
    if (!conversion.IsWanted()) {  // shows a picture as it is, with the converter's delay for this ratio
        picture = delayed;
        return Status::Ok;
    }
    status = EnsureSurface(device_, output_, *picture, SurfaceFormat::NV12);
    if (status != Status::Ok) return status;
    // The whole picture is converted, as targets may show different parts of it.
    return converter_->Filter({.settings = settings,
                               .history = history_,
                               .output = *output_,
                               .input = *delayed,
                               .area = WholeRect(*output_),
                               .rates = conversion},
                              picture);
}

}  // namespace mmd
