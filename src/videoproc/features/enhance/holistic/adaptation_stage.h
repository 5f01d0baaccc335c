/*
 * Fits three filters for compression damage into the enhancement pipeline, one stage for each. A
 * stage owns its filter and passes pictures on to it, along with settings kept in members, which
 * have to be settled before the picture comes. Blocks and noise are examined in `Analyze` and
 * treated in `Run`, so those filters carry their findings from one call to the other, while
 * contours do everything in `Run`.
 */
#pragma once

#include <optional>

#include "gpu/instruments/perf_scope.h"
#include "videoproc/features/enhance/holistic/block_smoother.h"
#include "videoproc/features/enhance/holistic/contour_smoother.h"
#include "videoproc/features/enhance/holistic/edge_noise_remover.h"
#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

// What compression has done to a picture goes in three steps, as far as it is there. Tools see them as one
// section.

class AdaptationStageForBlocks : public EnhancementStage {
public:
    explicit AdaptationStageForBlocks(GpuDevice& device) : device_(device), blocks_(device) {}

    // `ComprArtifRemov` also asks for the noise stage, so this one setting can bring in both.
    static bool IsWanted(const FeatureSettings& settings) {
        return settings.HasAnyOf({VqFeature::DeBlock, VqFeature::ComprArtifRemov});
    }
    bool Prepare(const EnhancementRequest& request) override;
    Status Analyze(VideoSurface& picture, const SurfaceRect& area) override {
        // Has to be a named local: it lasts until the return, so the call below falls into the
        // section. A temporary would end at once.
        const PerfScope section(device_, perf_section::kAdaptation);
        return blocks_.Analyze(picture, area, strength_, isRepeated_);
    }
    Status Run(const EnhancementStep& step) override {
        const PerfScope section(device_, perf_section::kAdaptation);
        return blocks_.Run(step.to, step.from, step.area, mode_);
    }
    void Restart() override { blocks_.Restart(); }

private:
    GpuDevice& device_;
    BlockSmoother blocks_;
    // From 0 to 1, so that 0.5 becomes 50 in `BlockSmoother`. If empty, the strength is measured
    // from the pictures.
    std::optional<float> strength_;
    uint32_t mode_ = 0;
    // A repeated picture isn't counted again, which would give it double weight in the measured
    // mean.
    bool isRepeated_ = false;
};

class AdaptationStageForNoise : public EnhancementStage {
public:
    explicit AdaptationStageForNoise(GpuDevice& device) : device_(device), noise_(device) {}

    static bool IsWanted(const FeatureSettings& settings) {
        return settings.HasAnyOf({VqFeature::MosquitoNR, VqFeature::ComprArtifRemov});
    }
    bool Prepare(const EnhancementRequest& request) override;
    Status Analyze(VideoSurface& picture, const SurfaceRect& area) override {
        const PerfScope section(device_, perf_section::kAdaptation);
        return noise_.Estimate(picture, area, settings_, isRepeated_);
    }
    Status Run(const EnhancementStep& step) override {
        const PerfScope section(device_, perf_section::kAdaptation);
        return noise_.Apply(step.to, step.from, step.area);
    }
    // Has to agree with what `Run` writes: chroma isn't this stage's output.
    EnhancedPlanes Writes() const override { return EnhancedPlanes::Luma; }
    void Restart() override { noise_.Restart(); }

private:
    GpuDevice& device_;
    EdgeNoiseRemover noise_;
    EdgeNoiseSettings settings_;
    bool isRepeated_ = false;
};

class AdaptationStageForContours : public EnhancementStage {
public:
    explicit AdaptationStageForContours(GpuDevice& device) : device_(device), contours_(device) {}

    static bool IsWanted(const FeatureSettings& settings) {
        return settings.HasAnyOf({VqFeature::FalseContour});
    }
    bool Prepare(const EnhancementRequest& request) override;
    Status Run(const EnhancementStep& step) override {
        // The elements begin in this order and end in reverse, so the section for contours lies
        // within the one for adaptation.
        const PerfScope sections[]{{device_, perf_section::kAdaptation},
                                   {device_, perf_section::kFalseContours}};
        // Without an `Analyze` of its own, the stage has to tell the filter here that a picture is
        // repeated.
        return contours_.Run(step.to, step.from, step.area, settings_, isRepeated_);
    }
    EnhancedPlanes Writes() const override { return EnhancedPlanes::Luma; }
    void Restart() override { contours_.Restart(); }

private:
    GpuDevice& device_;
    ContourSmoother contours_;
    ContourSmoother::Settings settings_;
    bool isRepeated_ = false;
};

}  // namespace mmd
