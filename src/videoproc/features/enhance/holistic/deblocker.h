#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/common/readback.h"
#include "videoproc/features/enhance/holistic/adaptation_passes.h"
#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

/// Finds the blocks that strong compression leaves, and smooths their edges. Tools see it and the next two
/// stages as one section.
class Deblocker final : public EnhancementStage {
public:
    explicit Deblocker(GpuDevice& device) : device_(device), counts_(device, 0) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Analyze(VideoSurface& picture, const SurfaceRect& area) override {
        return Analyze(picture, area, wanted_, isRepeated_);
    }
    Status Run(const EnhancementStep& step) override { return Run(step.to, step.from, step.area, mode_); }
    EnhancedPlanes Writes() const override;

    /// Before `Run`. Without a strength from 0 to 1 the picture tells how much it needs.
    /// `isRepeated`: the source is the last one again.
    Status Analyze(VideoSurface& source, const SurfaceRect& area, std::optional<float> strength,
                   bool isRepeated = false);
    Status Run(VideoSurface& target, VideoSurface& source, const SurfaceRect& area, uint32_t mode = 0) const;
    void Restart() override;

    /// 1 to 100; empty for pictures without blocks.
    std::optional<uint32_t> Strength() const { return strength_; }

private:
    using Size = std::array<uint32_t, 2>;

    Status Count(const HwSurface& luma, const PlanePart& part);
    void Measure(const Size& area, std::optional<uint32_t> count);
    Status MakeMaps(const Size& blocks, bool isProtected);
    BlockMaps Maps() const;

    GpuDevice& device_;
    std::optional<float> wanted_;  ///< the user's strength; the pictures tell theirs without one
    uint32_t mode_ = 0;
    bool isRepeated_ = false;
    ReadbackMemory counts_;
    std::array<OwnedSurface, 6> maps_;  ///< as in `BlockMaps`
    Size blocks_{};                     ///< across and down, for which these are
    std::optional<uint32_t> strength_;
    bool isMeasured_ = false;       ///< or else the user's
    std::optional<float> measure_;  ///< of the last pictures
    Size size_{};                   ///< of the pictures
    Size area_{};                   ///< that was counted last
};

}  // namespace mmd
