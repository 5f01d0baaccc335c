#pragma once

#include "videoproc/common/csc_matrix.h"
#include "videoproc/features/enhance/contrast/dynamic_contrast.h"
#include "videoproc/features/enhance/contrast/histogram_contrast.h"
#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

/// Adjusts the contrast and the gamma of pictures: with compute shaders (`DynamicContrast`) and a kernel for
/// gamma where the GPU has them, else by drawing (`HistogramContrast`).
class ContrastStage : public EnhancementStage {
public:
    explicit ContrastStage(GpuDevice& device) : ContrastStage(device, /*onlyForStabilised=*/false) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Run(const EnhancementStep& step) override;
    void Restart() override {
        contrast_.Restart();
        drawn_.Restart();
    }
    /// Stills, and the first picture after a still, a pause or a seek, get their contrast by their own luma.
    void Follow(const PlaybackStep& playback) override {
        if (!playback.isImmediate && !playback.isDiscontinuous) return;
        contrast_.Jump();
        drawn_.Jump();
    }

protected:
    ContrastStage(GpuDevice& device, bool onlyForStabilised)
        : device_(device), onlyForStabilised_(onlyForStabilised), contrast_(device), drawn_(device) {}

private:
    GpuDevice& device_;
    const bool onlyForStabilised_;  ///< this is a `SteadyGammaStage`
    DynamicContrast contrast_;
    HistogramContrast drawn_;
    // What `Prepare` has chosen for the next picture.
    DynamicContrastSettings settings_;         ///< off if the stage draws
    HistogramContrastSettings drawnSettings_;  ///< off if the stage computes
    float gamma_ = 1;                          ///< for the kernel; 1 for none
    CscMatrix toRgb_;                          ///< for the kernel
    bool isRepeated_ = false;
};

/// Adjusts only the gamma, and only of videos that are stabilised; the usual stage leaves theirs alone.
/// Stabilised pictures are partly made of earlier ones. Some of these may have no gamma: if a picture is
/// composed with other layers, the whole frame gets it. So this stage runs after stabilisation.
class SteadyGammaStage : public ContrastStage {
public:
    explicit SteadyGammaStage(GpuDevice& device) : ContrastStage(device, /*onlyForStabilised=*/true) {}
};

}  // namespace mmd
