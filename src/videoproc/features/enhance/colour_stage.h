/*
 * Lets a `ColorEnhancer` run as a stage of the enhancement pipeline: `Prepare` stores the settings
 * that `Run` later hands to it, so it has to come first.
 */
#pragma once

#include "videoproc/device/hostvp/enhancement_pipeline.h"
#include "videoproc/features/enhance/color_enhancer.h"

namespace mmd {

/// Colours, each by its hue.
class ColourStage : public EnhancementStage {
public:
    explicit ColourStage(MmdDeviceBase& device) : enhancer_(device) {}

    bool Prepare(const EnhancementRequest& request) override {
        // Without this, a request that doesn't enhance colour would keep the settings of the one
        // before.
        settings_ = {};
        if (request.choice.enhancesColour) settings_ = ReadColorEnhancerSettings(request.settings);
        return settings_.IsOn();
    }
    Status Run(const EnhancementStep& step) override {
        return enhancer_.Process(step.to, step.from, step.area, settings_);
    }
    void Restart() override { enhancer_.Restart(); }

private:
    ColorEnhancer enhancer_;
    ColorEnhancerSettings settings_;
};

}  // namespace mmd
