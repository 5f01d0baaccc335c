#include "videoproc/features/frc/frame_rate_converter.h"

#include <utility>

#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/frc/newer_rate_converter.h"
#include "videoproc/features/frc/older_rate_converter.h"
#include "videoproc/scaling/surface_blit.h"

// `FrameHistory` keeps the last pictures, and one of two converters interpolates between them. Both need
// later pictures, too, so output is late by some frames.

namespace mmd {

/// The way to interpolate that settings and GPU allow, if any.
FrameRateConverter::Method FrameRateConverter::ChooseMethod(const FeatureSettings& settings) {
    // Not for stabilised videos, which show earlier pictures instead of new ones.
    if (settings.Tuned("CameraShake", settings.Modes(VqFeature::CameraShake) != 0)) return Method::None;
    if (settings.Tuned("FrcWithModel", settings.IsOn(VqFeature::FrameRateConv, FrameRateModes::kWithModel)) &&
        NewerRateConverter::IsAvailable(settings))
        return Method::WithModel;
    return settings.Tuned("FrcPlain", settings.IsOn(VqFeature::FrameRateConv, FrameRateModes::kPlain)) &&
                   OlderRateConverter::IsAvailable(settings)
               ? Method::Plain
               : Method::None;
}

bool FrameRateConverter::MayConvert(GpuDevice& device, const VideoSurface& picture) {
    return IsNv12Layout(picture.GetFormat()) && ChooseMethod(FeatureSettings(device)) != Method::None;
}

Status FrameRateConverter::Convert(VideoSurface*& picture, const BlitParams& params,
                                   RateConversion conversion) {
    constexpr uint32_t kMostFrames = 5;
    // The same video may continue as NV12 on another target, so its history is kept.
    if (picture->GetFormat() != SurfaceFormat::NV12) return Status::Ok;
    const bool isWanted = conversion.IsWanted() || conversion.mayBegin;
    if (!isWanted && !converter_) return Status::Ok;
    const FeatureSettings settings(device_);
    const Method method = isWanted ? ChooseMethod(settings) : Method::None;
    if (method != method_) {
        converter_.reset();
        history_.Reset();
        frame_ = nullptr;
        method_ = method;
        if (method == Method::WithModel) converter_ = std::make_unique<NewerRateConverter>(device_);
        if (method == Method::Plain) converter_ = std::make_unique<OlderRateConverter>(device_);
    }
    if (!converter_) return Status::Ok;
    // For another target, or while the player is paused, the same frame is due.
    const bool isNew = params.playback.isImmediate || params.playback.isDiscontinuous;
    if (frame_ && conversion == last_ && params.playback.isRepeated && !isNew) {
        picture = frame_;
        return Status::Ok;
    }
    const RateConversion last = std::exchange(last_, conversion);
    if (isNew) Restart();
    if (settings.Tuned("FrcCountsPhases", false))
        conversion.phase = countedPhase_ = countedPhase_ % kMostFrames + 1;
    if (!conversion.IsWanted() || (conversion.isRepeated && !settings.Tuned("FrcKeepsRepeated", true)))
        converter_->Reset();

    // If the player has missed a single frame, the converter still has to run for it. Its picture can only
    // have been the last one or this one.
    const uint32_t frames = conversion.ratio == RateRatio::FiveForTwo ? 5 : 2,
                   missed = last.phase % frames + 1;
    Status status = Status::Ok;
    if (!isNew && conversion.IsWanted() && conversion.ratio == last.ratio &&
        conversion.phase == missed % frames + 1) {
        VideoSurface* frame = picture;
        RateConversion rates = conversion;
        rates.phase = missed;
        status = ConvertBy(settings, frame, rates);
    }
    if (status == Status::Ok) status = ConvertBy(settings, picture, conversion);
    if (status != Status::Ok) Restart();  // the history may lack a picture now
    frame_ = status == Status::Ok ? picture : nullptr;
    return status;
}

/// Begins another video.
void FrameRateConverter::Restart() {
    history_.Reset();
    converter_->Reset();
}

/// Adds an output frame to the history, and replaces `picture` by what is shown for it.
Status FrameRateConverter::ConvertBy(const FeatureSettings& settings, VideoSurface*& picture,
                                     const RateConversion& conversion) {
    Status status =
        history_.Add(*picture, RateConverter::IsNewInputPhase(conversion.ratio, conversion.phase));
    if (status != Status::Ok) return status;
    VideoSurface* const late = history_.Before(converter_->GetHistoryDepth(conversion.ratio));
    if (!conversion.IsWanted()) {
        picture = late;
        return Status::Ok;
    }
    status = EnsureSurface(device_, output_, *picture, SurfaceFormat::NV12);
    if (status != Status::Ok) return status;
    // The whole picture is converted, as targets may show different parts of it.
    return converter_->Filter({.settings = settings,
                               .history = history_,
                               .output = *output_,
                               .input = *late,
                               .area = WholeRect(*output_),
                               .rates = conversion},
                              picture);
}

}  // namespace mmd
