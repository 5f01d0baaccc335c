#include "videoproc/features/frc/frame_rate_converter.h"

#include <utility>

#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/frc/newer_rate_converter.h"
#include "videoproc/features/frc/older_rate_converter.h"
#include "videoproc/scaling/surface_blit.h"

// One of two converters interpolates `FrameHistory`'s pictures, with a delay, as that takes later ones, too.

namespace mmd {

/// Returns which converter settings and GPU allow, the newer one if possible; `None` if neither may run.
FrameRateConverter::Method FrameRateConverter::ChooseMethod(const FeatureSettings& settings) {
    // Not for stabilised videos, which show earlier pictures instead of new ones.
    if (settings.Tuned("CameraShake", settings.Modes(VqFeature::CameraShake) != 0)) return Method::None;
    if (settings.Tuned("FrcWithModel", settings.IsOn(VqFeature::FrameRateConv, FrameRateModes::kWithModel)) &&
        NewerRateConverter::IsAvailable(settings))
        return Method::Newer;
    return settings.Tuned("FrcPlain", settings.IsOn(VqFeature::FrameRateConv, FrameRateModes::kPlain)) &&
                   OlderRateConverter::IsAvailable(settings)
               ? Method::Older
               : Method::None;
}

bool FrameRateConverter::MayConvert(GpuDevice& device, const VideoSurface& picture) {
    return IsNv12Layout(picture.GetFormat()) && ChooseMethod(FeatureSettings(device)) != Method::None;
}

/// Replaces the picture by the frame that is due. Another converter starts with an empty history.
Status FrameRateConverter::Convert(VideoSurface*& picture, const BlitParams& params,
                                   RateConversion conversion) {
    constexpr uint32_t kPhases = 5;
    // Leave other formats, but keep the history: the video may continue as NV12 on another target.
    if (picture->GetFormat() != SurfaceFormat::NV12) return Status::Ok;
    const bool isWanted = conversion.IsWanted() || conversion.mayBegin;
    if (!isWanted && !converter_) return Status::Ok;
    const FeatureSettings settings(device_);
    const Method method = isWanted ? ChooseMethod(settings) : Method::None;
    if (method != method_) {
        converter_.reset();
        history_.Reset();
        lastFrame_ = nullptr;
        method_ = method;
        if (method == Method::Newer) converter_ = std::make_unique<NewerRateConverter>(device_);
        if (method == Method::Older) converter_ = std::make_unique<OlderRateConverter>(device_);
    }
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
    if (settings.Tuned("FrcCountsPhases", false))
        conversion.phase = countedPhase_ = countedPhase_ % kPhases + 1;
    // The converter's history of motion has a gap where frames aren't converted, so it begins anew.
    if (!conversion.IsWanted() || (conversion.isRepeated && !settings.Tuned("FrcKeepsRepeated", true)))
        converter_->Reset();
    // If the player has missed a single frame, the converter still runs for it, with this picture, as the
    // motion search is spread over the frames.
    const uint32_t frames = conversion.ratio == RateRatio::FiveForTwo ? 5 : 2,
                   missed = last.phase % frames + 1;
    Status status = Status::Ok;
    if (!restarts && conversion.IsWanted() && conversion.ratio == last.ratio &&
        conversion.phase == missed % frames + 1) {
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
