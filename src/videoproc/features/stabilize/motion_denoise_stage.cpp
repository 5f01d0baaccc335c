#include "videoproc/features/stabilize/motion_denoise_stage.h"

#include "services/trace.h"

namespace mmd {

/// Reads the settings, and whether the noise is measured. Returns whether the picture has to be denoised.
bool MotionDenoiseStage::Prepare(const EnhancementRequest& request) {
    features_ = &request.settings;
    settings_ = {};
    level_ = ToFraction(request.settings.Strengths().denoise);
    measures_ =
        request.settings.TweakOr("NoiseEstimator",
                                 request.settings.AdaptsItself(FeatureSettings::Adaptive::Denoise)) &&
        request.settings.HasShaders({Shader::CompareFrames, Shader::SumNoise, Shader::FindNoiseLevel});
    // At level 0 hardly any noise is removed, which isn't worth a motion search.
    if (request.choice.denoisesOverTime && (level_ > 0 || measures_) &&
        request.settings.HasShaders({Shader::DenoiseBlocks, Shader::AverageBlocks}))
        settings_ = ReadMotionFieldSettings(request.settings);
    if (!measures_ && !request.isRepeated) noise_.Restart();
    isRepeated_ = request.isRepeated && !restarts_;
    return settings_.method != StabilizerSettings::Method::None;
}

/// The weights for `BlockDenoiser`, by the measured noise or the user's level.
BlockWeights MotionDenoiseStage::Weights() const {
    const BlockWeights usual = FindBlockWeights(measures_ ? noise_.Level().value_or(level_) : level_);
    if (!features_->TweakOr("DenoiseByWeights", false)) return usual;
    return {features_->TweakOr("DenoiseWeight1", usual[0]), features_->TweakOr("DenoiseWeight2", usual[1]),
            features_->TweakOr("DenoiseWeight3", usual[2])};
}

/// Measures the noise of the picture, and searches the motion of its blocks.
void MotionDenoiseStage::MeasureMotion(VideoSurface& picture) {
    // If this fails, the last measurement still holds.
    if (measures_ && noise_.Measure(*picture.MainPlane()) != Status::Ok) TraceFailure(TraceCategory::Motion);
    if (restarts_) denoiser_.Restart();
    StabilizationFrameRecord record;  // stays unused: only the motion of blocks is searched, no camera path
    const Status status = search_.Process(picture, *features_, settings_, record, restarts_);
    restarts_ = status != Status::Ok;
    if (restarts_) TraceFailure(TraceCategory::Motion);
}

Status MotionDenoiseStage::Run(const EnhancementStep& step) {
    if (!isRepeated_) MeasureMotion(step.from);
    // Without motion the picture is only copied.
    const std::optional<BlockMotion> motion = search_.Motion();
    return denoiser_.Denoise(step.to, step.from, Weights(), motion && !restarts_ ? &*motion : nullptr,
                             isRepeated_);
}

}  // namespace mmd
