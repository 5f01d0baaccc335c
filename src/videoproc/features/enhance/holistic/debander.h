#pragma once

#include <array>
#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

/// Smooths the steps that few bits leave in skies and shadows. Drawings, which have few lumas anyway, are
/// left alone.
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
        uint32_t strength = 0;  ///< to 100
        bool usesCpu = false;   ///< to look for drawings; it knows the picture before
        uint32_t mode = 0;      ///< nobody knows what others change

        bool operator==(const Settings&) const = default;
    };
    /// `isRepeated`: the source is the last one again.
    Status Run(VideoSurface& target, VideoSurface& source, const SurfaceRect& area, const Settings& settings,
               bool isRepeated = false);

private:
    Status StartFor(const VideoSurface& source);
    Status FindStrength(const HwSurface& luma, const SurfaceRect& area);

    GpuDevice& device_;
    OwnedSurface map_, smoothMap_, noise_, strength_, history_;
    std::array<OwnedSurface, 2> counts_;  ///< of this picture and the one before
    size_t present_ = 0;
    Settings wanted_, settings_;  ///< the last ones are those of the last picture
    bool isRepeated_ = false;
    uint32_t drawings_ = 0;  ///< the history that the CPU keeps
    uint32_t width_ = 0;
    uint32_t height_ = 0;
};

}  // namespace mmd
