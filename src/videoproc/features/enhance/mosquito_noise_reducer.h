#pragma once

#include <array>

#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

/// Removes two compression artefacts of luma by kernels: ringing around edges, which is mosquito noise, and
/// false contours, which are banding in smooth areas. Where these are found, luma moves towards a smoothed
/// picture of a quarter of the size, which has a pixel for each block of 4 by 4 pixels.
class MosquitoNoiseReducer final : public EnhancementStage {
public:
    explicit MosquitoNoiseReducer(GpuDevice& device) : device_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    /// Sets how much of both artefacts `Run` removes, 0 to 100.
    void Use(uint32_t ringing, uint32_t contours);
    Status Run(const EnhancementStep& step) override;
    EnhancedPlanes Writes() const override { return EnhancedPlanes::Luma; }

private:
    Status EnsureMaps(const HwSurface& luma);

    GpuDevice& device_;
    uint32_t ringing_ = 0;
    uint32_t contours_ = 0;
    /// The maps of `RingingMaps`, then those of `RingingWeights`.
    OwnedSurface ranges_, steps_, blurredRanges_, weights_, limits_;
    OwnedSurface quarter_, smoothQuarter_;  ///< luma of a quarter of the size
};

/// Either how much ringing of 0 to 255 8-bit steps counts, or a `DitherTable`.
using RingingTable = std::array<float, 256>;

// The four passes. Maps have a float for each block, in rows of `pitch` floats; sizes are in blocks.

struct RingingMaps {
    const HwSurface& ranges;  ///< between the darkest and the brightest pixel of the block
    const HwSurface& steps;   ///< mean difference of neighbours in blocks that ring, else 0
    uint32_t pitch = 0;
};
/// Writes `maps`, and each block's mean and range as bytes to `quarter`. `contours`: 0 to 100, for banding.
Status DetectRinging(GpuDevice& device, const HwSurface& luma, const RingingMaps& maps,
                     const HwSurface& quarter, uint32_t contours);

struct RingingWeights {
    const HwSurface& ranges;   ///< the step of a false contour in the block; 0 if there is none
    const HwSurface& weights;  ///< how far luma moves towards the smoothed picture against ringing, 0 to 1
    const HwSurface& limits;   ///< the largest difference that is ringing
};
/// Makes the weights of each block from the maps around it. `strength` is that against ringing, 0 to 100.
Status BlurRingingMaps(GpuDevice& device, const RingingMaps& maps, const RingingWeights& result,
                       const RingingTable& curve, uint32_t width, uint32_t height, uint32_t strength);
/// Smooths the quarter-size picture, but not over edges. `ranges` are those of `RingingWeights`.
Status SmoothQuarter(GpuDevice& device, const HwSurface& quarter, const HwSurface& result,
                     const HwSurface& ranges, uint32_t width, uint32_t height, uint32_t pitch);
/// Writes luma without artefacts into `target`. `strength` is that against banding, 0 to 1.
Status RemoveRinging(GpuDevice& device, const HwSurface& target, const HwSurface& luma,
                     const HwSurface& quarter, const RingingWeights& weights, const RingingTable& dither,
                     uint32_t pitch, float strength);

}  // namespace mmd
