#pragma once

#include "videoproc/features/enhance/block_denoiser.h"
#include "videoproc/features/enhance/noise_estimator.h"
#include "videoproc/features/enhancement_pipeline.h"
#include "videoproc/features/stabilize/stabilization_feature.h"

namespace mmd {

/// Takes noise away by what the last picture showed, wherever that has gone.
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
    /// Finds out how the picture's parts moved, and how noisy it is.
    void MeasureMotion(VideoSurface& picture);

    const FeatureSettings* features_ = nullptr;  ///< while a picture is worked on
    StabilizerSettings settings_;
    NoiseEstimator noise_;
    StabilizationFeature search_;
    BlockDenoiser denoiser_;
    float level_ = 0;        ///< 0 to 1
    bool measures_ = false;  ///< the noise of the stream decides, not the level
    bool restarts_ = true;
    bool isRepeated_ = false;
};

}  // namespace mmd
