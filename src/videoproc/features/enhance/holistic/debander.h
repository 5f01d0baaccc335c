#pragma once

#include <array>
#include <cstdint>

#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

/// Removes banding, the steps that few bits leave in skies and shadows, from luma. Leaves drawings alone,
/// whose few lumas aren't banding: it finds them by their histogram.
class Debander final : public EnhancementStage {
public:
    explicit Debander(GpuDevice& device) : device_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Run(const EnhancementStep& step) override {
        return Run(step.to, step.from, step.area, wanted_, isRepeated_);
    }
    EnhancedPlanes Writes() const override { return EnhancedPlanes::Luma; }
    void Restart() override { width_ = height_ = 0; }

    struct Settings {
        uint32_t strength = 0;  ///< 0 to 100
        bool usesCpu = false;   ///< the CPU looks for drawings, by the histogram of the picture before
        uint32_t mode = 0;      ///< for the shader; 0 unless a developer's tool sets it

        bool operator==(const Settings&) const = default;
    };
    /// Writes the area of `source` without banding into `target`. `isRepeated`: it is the last picture again.
    Status Run(VideoSurface& target, VideoSurface& source, const SurfaceRect& area, const Settings& settings,
               bool isRepeated = false);

private:
    Status StartFor(const VideoSurface& source);
    Status FindStrength(const HwSurface& luma, const SurfaceRect& area);

    GpuDevice& device_;
    /// Means of 4 by 4 pixels, the same smoothed, dither, the strength that shaders read, and what they
    /// remember of whether the last pictures were drawings.
    OwnedSurface map_, smoothMap_, noise_, strength_, history_;
    std::array<OwnedSurface, 2> counts_;  ///< luma histograms of the last two pictures, by turns
    size_t present_ = 0;                  ///< index of the histogram for the next picture
    Settings wanted_, settings_;          ///< for the next picture, and those of the last one
    bool isRepeated_ = false;             ///< the next picture is the last one again
    uint32_t drawings_ = 0;  ///< which of the last pictures were drawings, if the CPU looks for them
    uint32_t width_ = 0, height_ = 0;  ///< of the pictures; 0 before the first one
};

}  // namespace mmd
