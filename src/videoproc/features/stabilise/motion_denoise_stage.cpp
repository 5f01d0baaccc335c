/*
 * Removes noise with the help of motion found between pictures. Prepare decides for each picture
 * whether the stage is on, and Run searches for motion and passes it to the denoiser.
 */
#include "videoproc/features/stabilise/motion_denoise_stage.h"

#include "services/trace.h"

namespace mmd {

bool MotionDenoiseStage::Prepare(const EnhancementRequest& request) {
    // Run reads the settings through this pointer, so they must outlive the step.
    features_ = &request.settings;
    settings_ = {};
    level_ = request.settings.Strengths().denoise / 100;
    if (request.choice.denoisesOverTime && level_ > 0 && request.settings.HasShaders({131, 132}))
        settings_ = ReadMotionFieldSettings(request.settings);
    const bool isOn = settings_.method != StabiliserSettings::Method::None;
    // Stays set over skipped pictures until a search in Run succeeds.
    restarts_ = restarts_ || !isOn || request.blit.isJump;
    return isOn;
}

Status MotionDenoiseStage::Run(const EnhancementStep& step) {
    if (restarts_) denoiser_.Restart();
    StabilizationFrameRecord record;
    const Status status = search_.Process(step.from, *features_, settings_, record, restarts_);
    restarts_ = status != Status::Ok;
    if (restarts_) TracePoint(TraceCategory::VideoProcessing);
    // Without a search the picture stays as it is.
    const std::optional<BlockMotion> motion = search_.Motion();
    return denoiser_.Denoise(step.to, step.from, level_, motion && !restarts_ ? &*motion : nullptr);
}

}  // namespace mmd
