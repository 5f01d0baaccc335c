#pragma once

#include "videoproc/features/enhancement_pipeline.h"
#include "videoproc/features/stabilize/logo_overlay.h"
#include "videoproc/features/stabilize/stabilization_feature.h"
#include "videoproc/features/stabilize/stabilization_overlay.h"

namespace mmd {

/// Steadies films of shaking cameras: learns from the picture before other stages change it, and moves the
/// improved one, also under texts: films mustn't begin to shake when a subtitle comes. As long as the user
/// doesn't want that, it may still have to tell him that the film shakes.
class StabilizationStage : public EnhancementStage {
public:
    explicit StabilizationStage(GpuDevice& device)
        : device_(device), stabilizer_(device), overlay_(device), logo_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Analyze(VideoSurface& picture, const SurfaceRect& area) override;
    Status Run(const EnhancementStep& step) override;
    void Restart() override { restarts_ = true; }
    /// A film that can't be steadied is shown as it is.
    EnhancedPlanes Writes() const override {
        return steadies_ && record_.isValid ? EnhancedPlanes::All : EnhancedPlanes::None;
    }

private:
    GpuDevice& device_;
    const FeatureSettings* features_ = nullptr;  ///< while a picture is worked on
    StabilizationFeature stabilizer_;
    StabilizationOverlay overlay_;
    LogoOverlay logo_;
    StabilizerSettings settings_;
    SteadySettings drawing_;
    StabilizationFrameRecord record_;
    bool steadies_ = false;  ///< or only watches whether the film shakes
    bool restarts_ = true;
    bool isRepeated_ = false;
    bool isImmediate_ = false;
    bool cameLate_ = false;
    uint32_t taken_ = 0;  ///< how often the picture was taken for the film's next one
    bool showsLogo_ = false;
};

}  // namespace mmd
