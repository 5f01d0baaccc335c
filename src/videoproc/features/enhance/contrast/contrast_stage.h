#pragma once

#include "videoproc/common/csc_matrix.h"
#include "videoproc/device/hostvp/enhancement_pipeline.h"
#include "videoproc/features/enhance/contrast/dynamic_contrast.h"
#include "videoproc/features/enhance/contrast/histogram_contrast.h"

namespace mmd {

/// Contrast and gamma, by what the GPU has for them.
class ContrastStage : public EnhancementStage {
public:
    explicit ContrastStage(MmdDeviceBase& device) : device_(device), contrast_(device), drawn_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Run(const EnhancementStep& step) override;
    void Restart() override {
        contrast_.Restart();
        drawn_.Restart();
    }

private:
    MmdDeviceBase& device_;
    DynamicContrast contrast_;
    HistogramContrast drawn_;
    DynamicContrastSettings settings_;
    HistogramContrastSettings drawnSettings_;
    float gamma_ = 1;
    CscMatrix toRgb_;
    bool isRepeated_ = false;
};

}  // namespace mmd
