#pragma once

#include "videoproc/device/hostvp/enhancement_pipeline.h"
#include "videoproc/features/enhance/color_enhancer.h"

namespace mmd {

/// Colours, each by its hue.
class ColorStage : public EnhancementStage {
public:
    explicit ColorStage(MmdDeviceBase& device) : enhancer_(device) {}

    bool Prepare(const EnhancementRequest& request) override {
        settings_ = {};
        isShown_ = isShown_ && request.isRepeated;
        if (request.choice.enhancesColor) settings_ = ReadColorEnhancerSettings(request.settings);
        return settings_.IsOn();
    }
    Status Run(const EnhancementStep& step) override {
        const Status status = enhancer_.Process(step.to, step.from, step.area, settings_, isShown_);
        isShown_ = status == Status::Ok;
        return status;
    }
    void Restart() override {
        enhancer_.Restart();
        isShown_ = false;
    }

private:
    ColorEnhancer enhancer_;
    ColorEnhancerSettings settings_;
    bool isShown_ = false;  ///< the present picture, on another target or before
};

}  // namespace mmd
