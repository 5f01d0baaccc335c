#pragma once

#include <optional>

#include "videoproc/device/hostvp/enhancement_pipeline.h"
#include "videoproc/features/enhance/holistic/blockiness_analyzer.h"
#include "videoproc/features/enhance/holistic/ha_stage.h"
#include "videoproc/features/enhance/holistic/low_detail_mnr.h"

namespace mmd {

// What compression has done to a picture goes in three steps, as far as it is there.

class AdaptationStageForBlocks : public EnhancementStage {
public:
    explicit AdaptationStageForBlocks(MmdDeviceBase& device) : analyzer_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Analyse(VideoSurface& picture, const SurfaceRect& area) override {
        return analyzer_.Analyze(picture, area, strength_);
    }
    Status Run(const EnhancementStep& step) override { return analyzer_.Run(step.to, step.from, step.area); }

private:
    HaBlockinessAnalyzer analyzer_;
    std::optional<float> strength_;
};

class AdaptationStageForNoise : public EnhancementStage {
public:
    explicit AdaptationStageForNoise(MmdDeviceBase& device) : noise_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Analyse(VideoSurface& picture, const SurfaceRect& area) override {
        return noise_.Estimate(picture, area, settings_);
    }
    Status Run(const EnhancementStep& step) override { return noise_.Apply(step.to, step.from, step.area); }
    EnhancedPlanes Writes() const override { return EnhancedPlanes::Luma; }

private:
    HaLowDetailMnr noise_;
    LowDetailMnrSettings settings_;
};

class AdaptationStageForContours : public EnhancementStage {
public:
    explicit AdaptationStageForContours(MmdDeviceBase& device) : contours_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Run(const EnhancementStep& step) override {
        return contours_.Run(step.to, step.from, step.area, strength_, usesCpu_);
    }
    EnhancedPlanes Writes() const override { return EnhancedPlanes::Luma; }

private:
    HaStage contours_;
    uint32_t strength_ = 0;
    bool usesCpu_ = false;
};

}  // namespace mmd
