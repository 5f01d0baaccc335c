#include "videoproc/features/stabilize/motion_denoise_stage.h"

#include "services/trace.h"

namespace mmd {

bool MotionDenoiseStage::Prepare(const EnhancementRequest& request) {
    features_ = &request.settings;
    settings_ = {};
    level_ = LevelOf(request.settings.Strengths().denoise);
    measures_ =
        request.settings.Tuned("NoiseEstimator",
                               request.settings.AdaptsItself(FeatureSettings::Adaptive::Denoise)) &&
        request.settings.HasShaders({Shader::CompareFrames, Shader::SumNoise, Shader::FindNoiseLevel});
    // The lowest level takes away next to nothing, which isn't worth a search.
    if (request.choice.denoisesOverTime && (level_ > 0 || measures_) &&
        request.settings.HasShaders({Shader::DenoiseBlocks, Shader::AverageBlocks}))
        settings_ = ReadMotionFieldSettings(request.settings);
    if (!measures_ && !request.isRepeated) noise_.Restart();
    isRepeated_ = request.isRepeated && !restarts_;
    return settings_.method != StabilizerSettings::Method::None;
}

BlockWeights MotionDenoiseStage::Weights() const {
    const BlockWeights usual = FindBlockWeights(measures_ ? noise_.Level().value_or(level_) : level_);
    if (!features_->Tuned("DenoiseByWeights", false)) return usual;
    return {features_->Tuned("DenoiseWeight1", usual[0]), features_->Tuned("DenoiseWeight2", usual[1]),
            features_->Tuned("DenoiseWeight3", usual[2])};
}

void MotionDenoiseStage::MeasureMotion(VideoSurface& picture) {
    // Without a new measurement the last one holds.
    if (measures_ && noise_.Measure(*picture.MainPlane()) != Status::Ok) TracePoint(TraceCategory::Motion);
    if (restarts_) denoiser_.Restart();
    StabilizationFrameRecord record;
    const Status status = search_.Process(picture, *features_, settings_, record, restarts_);
    restarts_ = status != Status::Ok;
    if (restarts_) TracePoint(TraceCategory::Motion);
}

Status MotionDenoiseStage::Run(const EnhancementStep& step) {
    if (!isRepeated_) MeasureMotion(step.from);
    // Without a search the picture stays as it is.
    const std::optional<BlockMotion> motion = search_.Motion();
    return denoiser_.Denoise(step.to, step.from, Weights(), motion && !restarts_ ? &*motion : nullptr,
                             isRepeated_);
}

}  // namespace mmd
