#pragma once

#include "videoproc/common/csc_matrix.h"
#include "videoproc/features/enhance/contrast/dynamic_contrast.h"
#include "videoproc/features/enhance/contrast/histogram_contrast.h"
#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

/// Contrast and gamma, by what the GPU has for them.
class ContrastStage : public EnhancementStage {
public:
    explicit ContrastStage(GpuDevice& device) : ContrastStage(device, false) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Run(const EnhancementStep& step) override;
    void Restart() override {
        contrast_.Restart();
        drawn_.Restart();
    }
    void Follow(const PlaybackStep& playback) override {
        if (!playback.isImmediate && !playback.isDiscontinuous) return;
        contrast_.Jump();
        drawn_.Jump();
    }

protected:
    ContrastStage(GpuDevice& device, bool isForSteadyFilms)
        : device_(device), isForSteadyFilms_(isForSteadyFilms), contrast_(device), drawn_(device) {}

private:
    GpuDevice& device_;
    const bool isForSteadyFilms_;  ///< and only for their gamma
    DynamicContrast contrast_;
    HistogramContrast drawn_;
    DynamicContrastSettings settings_;
    HistogramContrastSettings drawnSettings_;
    float gamma_ = 1;
    CscMatrix toRgb_;
    bool isRepeated_ = false;
};

/// Steady films are made of their last pictures, too, some of which may have been shown in composed frames,
/// which have their own gamma. So they get it last.
class SteadyGammaStage : public ContrastStage {
public:
    explicit SteadyGammaStage(GpuDevice& device) : ContrastStage(device, true) {}
};

}  // namespace mmd
