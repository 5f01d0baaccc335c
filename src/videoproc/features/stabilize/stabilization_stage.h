#pragma once

#include "videoproc/features/enhancement_pipeline.h"
#include "videoproc/features/stabilize/logo_overlay.h"
#include "videoproc/features/stabilize/stabilization_feature.h"
#include "videoproc/features/stabilize/stabilization_overlay.h"

namespace mmd {

/// Stabilises videos of shaking cameras. It searches motion before other stages change the picture, and moves
/// what they have improved. Even if switched off, it may report that a video shakes.
class StabilizationStage : public EnhancementStage {
public:
    explicit StabilizationStage(GpuDevice& device)
        : device_(device), stabilizer_(device), overlay_(device), logo_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Analyze(VideoSurface& picture, const SurfaceRect& area) override;
    Status Run(const EnhancementStep& step) override;
    void Restart() override { restarts_ = true; }
    /// Videos that can't be stabilised are shown as they are.
    EnhancedPlanes Writes() const override {
        return stabilizes_ && record_.isValid ? EnhancedPlanes::All : EnhancedPlanes::None;
    }

private:
    GpuDevice& device_;
    const FeatureSettings* features_ = nullptr;  ///< only valid between `Prepare` and `Run`
    StabilizationFeature stabilizer_;
    StabilizationOverlay overlay_;
    LogoOverlay logo_;
    StabilizerSettings settings_;
    SteadySettings drawing_;
    StabilizationFrameRecord record_;
    bool stabilizes_ = false;       ///< stabilises; else only watches whether the video shakes
    bool restarts_ = true;          ///< the next picture begins another video
    bool isRepeated_ = false;       ///< the picture is the last one again
    bool isImmediate_ = false;      ///< the picture has to be shown without delay
    bool isDelayedBefore_ = false;  ///< `CombinedEnhancer` has delayed the picture by one
    uint32_t timesTaken_ = 0;       ///< how often this picture was taken as the next one of the video
    bool showsLogo_ = false;        ///< while the video shakes
};

}  // namespace mmd
