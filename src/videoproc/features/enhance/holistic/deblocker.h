#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "videoproc/common/readback.h"
#include "videoproc/features/enhance/holistic/adaptation_passes.h"
#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

/// Removes blocking, the steps that strong compression leaves between coded blocks. The strength is the
/// user's, or follows how much blocking is measured in the last pictures.
class Deblocker final : public EnhancementStage {
public:
    explicit Deblocker(GpuDevice& device) : device_(device), counts_(device, 0) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Analyze(VideoSurface& picture, const SurfaceRect& area) override {
        return Analyze(picture, area, wanted_, isRepeated_);
    }
    Status Run(const EnhancementStep& step) override { return Run(step.to, step.from, step.area, mode_); }
    EnhancedPlanes Writes() const override;

    /// Finds the edges of blocks in the picture that `Run` gets next. `strength` is 0 to 1; empty: it is
    /// measured. `isRepeated`: `source` is the last picture again.
    Status Analyze(VideoSurface& source, const SurfaceRect& area, std::optional<float> strength,
                   bool isRepeated = false);
    /// Copies the area, and smooths the edges that `Analyze` found. `mode` is for the shader.
    Status Run(VideoSurface& target, VideoSurface& source, const SurfaceRect& area, uint32_t mode = 0) const;
    void Restart() override;

    /// The strength for the last picture, 1 to 100; empty if nothing has to be smoothed.
    std::optional<uint32_t> Strength() const { return strength_; }

private:
    using Size = std::array<uint32_t, 2>;

    Status Count(const HwSurface& luma, const PlanePart& part);
    void Measure(const Size& area, std::optional<uint32_t> count);
    Status MakeMaps(const Size& blocks, bool isProtected);
    BlockMaps Maps() const;

    GpuDevice& device_;
    std::optional<float> wanted_;       ///< the user's strength; empty: it is measured
    uint32_t mode_ = 0;                 ///< for the next `Run`
    bool isRepeated_ = false;           ///< the next picture is the last one again
    ReadbackMemory counts_;             ///< from `CountBlockEdges`
    std::array<OwnedSurface, 6> maps_;  ///< in the order of `BlockMaps`
    Size blocks_{};                     ///< for which the maps are, across and down
    std::optional<uint32_t> strength_;  ///< as `Strength` returns it
    bool isMeasured_ = false;           ///< the strength was measured
    std::optional<float> measure_;      ///< steps at the edges of blocks, as a mean over the last pictures
    Size size_{};                       ///< of the pictures
    Size area_{};                       ///< that was counted last
};

}  // namespace mmd
