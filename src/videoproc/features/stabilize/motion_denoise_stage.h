#pragma once

#include "videoproc/features/enhance/block_denoiser.h"
#include "videoproc/features/enhance/noise_estimator.h"
#include "videoproc/features/enhancement_pipeline.h"
#include "videoproc/features/stabilize/stabilization_feature.h"

namespace mmd {

/// Denoises pictures by averaging each with the last one, along the motion that the stabiliser finds.
class MotionDenoiseStage : public EnhancementStage {
public:
    explicit MotionDenoiseStage(GpuDevice& device) : noise_(device), search_(device), denoiser_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Run(const EnhancementStep& step) override;
    void Restart() override {
        restarts_ = true;
        noise_.Restart();
    }
    void Follow(const PlaybackStep& playback) override {
        if (playback.isDiscontinuous && !playback.keepsPace) Restart();
    }

private:
    BlockWeights Weights() const;
    void MeasureMotion(VideoSurface& picture);

    const FeatureSettings* features_ = nullptr;  ///< only valid between `Prepare` and `Run`
    StabilizerSettings settings_;
    NoiseEstimator noise_;
    StabilizationFeature search_;
    BlockDenoiser denoiser_;
    float level_ = 0;        ///< the user's strength, 0 to 1
    bool measures_ = false;  ///< the noise of the stream decides instead of `level_`
    bool restarts_ = true;   ///< the next picture doesn't continue the last one
    bool isRepeated_ = false;
};

}  // namespace mmd
