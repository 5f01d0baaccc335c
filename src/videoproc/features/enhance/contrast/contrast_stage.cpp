#include "videoproc/features/enhance/contrast/contrast_stage.h"

#include "videoproc/common/output_gamma.h"
#include "videoproc/features/enhance/gamma_corrector.h"
#include "videoproc/passes/kernel_use.h"

namespace mmd {
namespace {

/// Returns the conversion of the picture to full-range RGB, whatever the display expects: gamma is a power,
/// which leaves only 0 and 1 as they are, so these have to be black and white.
CscMatrix MatrixForGamma(const GpuDevice& device, const BlitParams& blit) {
    const ColorAdjustment adjustment{.usesUserColors = true};
    const CscMatrix usual(*blit.Current().surface, adjustment, {}, blit.CurrentMatrix());
    ColorConversion toRgb = ToFullRgb(usual.Conversion());
    if (blit.CurrentRange() == RgbRange::Full) toRgb = FromFullYuv(toRgb);
    if (blit.hdr.source) toRgb = blit.hdr.source->ToRgb();  // it says more than the picture's format
    return {device, toRgb, adjustment};
}

}  // namespace

/// Chooses between compute shaders and drawing, and reads their settings. False: there is nothing to change.
bool ContrastStage::Prepare(const EnhancementRequest& request) {
    const FeatureSettings& features = request.settings;
    const EnhancementChoice& choice = request.choice;
    settings_ = {};
    drawnSettings_ = {};
    gamma_ = 1;
    isRepeated_ = request.isRepeated && !request.blit.playback.isImmediate;  // stills are measured anew
    // Stabilised videos get their gamma after that, from `SteadyGammaStage`, others from the usual stage.
    const bool adjustsContrast = choice.adjustsContrast && !onlyForStabilised_;
    const bool adjustsGamma = choice.adjustsGamma && choice.steadies == onlyForStabilised_;
    const float gamma = adjustsGamma ? GetOutputGamma(device_) : 1;

    if (features.TweakOr("contrastByShaders", features.HasNewPrograms())) {
        if (adjustsContrast) settings_ = ReadDynamicContrastSettings(features, UsesKernels(device_));
        if (CanCorrectGamma(device_)) gamma_ = gamma;
        if (gamma_ != 1) toRgb_ = MatrixForGamma(device_, request.blit);
        return settings_.isOn || gamma_ != 1;
    }
    drawnSettings_ = ReadHistogramContrastSettings(features, adjustsContrast, gamma);
    drawnSettings_.hasFullRange = request.blit.CurrentRange() == RgbRange::Full;
    return drawnSettings_.adjustsContrast || drawnSettings_.gamma != 1;
}

/// Does what `Prepare` has chosen: draws contrast and gamma, or runs compute shaders and the gamma kernel.
Status ContrastStage::Run(const EnhancementStep& step) {
    if (drawnSettings_.adjustsContrast || drawnSettings_.gamma != 1)
        return drawn_.Process(step.to, step.from, step.area, drawnSettings_, isRepeated_, step.part);
    if (!settings_.isOn) {
        if (!isRepeated_) contrast_.Restart();  // this picture isn't counted: the histogram grows too old
        return CorrectGamma(step.to, step.from, toRgb_, gamma_);
    }
    const Status status = contrast_.Process(step.to, step.from, step.area, settings_, isRepeated_, step.part);
    return status == Status::Ok && gamma_ != 1 ? CorrectGamma(step.to, step.to, toRgb_, gamma_) : status;
}

}  // namespace mmd
