#pragma once

#include <array>

#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

/// Where compression made edges ring, a picture of a quarter of the size takes the place of luma.
class MosquitoNoiseReducer final : public EnhancementStage {
public:
    explicit MosquitoNoiseReducer(GpuDevice& device) : device_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    /// Both strengths are 0 to 100: how much ringing goes, and how even dull areas become.
    void Use(uint32_t ringing, uint32_t contours);
    Status Run(const EnhancementStep& step) override;
    EnhancedPlanes Writes() const override { return EnhancedPlanes::Luma; }

private:
    Status EnsureMaps(const HwSurface& luma);

    GpuDevice& device_;
    uint32_t ringing_ = 0;
    uint32_t contours_ = 0;
    // A number for each four by four pixels.
    OwnedSurface ranges_, steps_, blurredRanges_, weights_, limits_;
    OwnedSurface quarter_, smoothQuarter_;
};

/// How much steps of each size count, or parts of a step for 16 by 16 pixels.
using RingingTable = std::array<float, 256>;

// Its four steps. Maps have rows of `pitch` numbers; sizes count blocks.

struct RingingMaps {
    const HwSurface& ranges;
    const HwSurface& steps;
    uint32_t pitch = 0;
};
Status DetectRinging(GpuDevice& device, const HwSurface& luma, const RingingMaps& maps,
                     const HwSurface& quarter, uint32_t contours);

struct RingingWeights {
    const HwSurface& ranges;
    const HwSurface& weights;
    const HwSurface& limits;
};
Status BlurRingingMaps(GpuDevice& device, const RingingMaps& maps, const RingingWeights& result,
                       const RingingTable& curve, uint32_t width, uint32_t height, uint32_t strength);
Status SmoothQuarter(GpuDevice& device, const HwSurface& quarter, const HwSurface& result,
                     const HwSurface& ranges, uint32_t width, uint32_t height, uint32_t pitch);
Status RemoveRinging(GpuDevice& device, const HwSurface& target, const HwSurface& luma,
                     const HwSurface& quarter, const RingingWeights& weights, const RingingTable& dither,
                     uint32_t pitch, float strength);

}  // namespace mmd
