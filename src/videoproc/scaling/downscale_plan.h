#pragma once

#include <array>
#include <limits>

#include "services/fixed_list.h"

namespace mmd {

// Filters only read a few pixels around each position. Downscaling further than they reach skips pixels: thin
// lines vanish or flicker, and fine patterns get moiré. Such pictures take several steps.

using PictureSize = std::array<float, 2>;  ///< width and height, in pixels

constexpr float kRoundingOfEdges = 1.0f / 64;  ///< smaller differences of sizes come from cropping

/// How a kind of program downscales. Ratios are old size by new size. After the steps of a `DownscalePlan`,
/// the caller draws the picture in its final size, and scales the rest of the way with its own filter.
struct DownscaleRule {
    float maxRatio;   ///< up to this ratio, the caller's filter reads all pixels, and there are no steps
    float stopRatio;  ///< steps end once no more than this ratio is left; 1: they go on to the last size
    /// Size after the last step by the final size. 1: steps halve first, and the last does the rest. 2: only
    /// the first step isn't a half, for programs with two taps, which read all pixels only in exact halves.
    float sizeAfterSteps = 1;
    float maxStepRatio = 2;  ///< the largest ratio of a single step; more than 2 for four taps with weights
    /// When one side needs steps, they also scale the other if its ratio is below this; 1: if it grows.
    float minRatio = 0;

    static constexpr float kAlways = std::numeric_limits<float>::infinity();
};

namespace downscale_rules {  // each {maxRatio, stopRatio, sizeAfterSteps, maxStepRatio}

/// The caller scales with eight taps, which do any step well.
inline constexpr DownscaleRule kEightTaps{2.2f, 2.2f};
/// The caller has two taps, so steps with eight taps go down to the final size.
inline constexpr DownscaleRule kToFinalSize{1.05f, 1, 1, 2.2f};
/// HDR conversion has two taps and scales as well: it gets twice the final size.
inline constexpr DownscaleRule kBeforeHdr{2.02f, 1, 2};
inline constexpr DownscaleRule kChroma{2.02f, 2.02f};        ///< for chroma that is scaled without luma
inline constexpr DownscaleRule kFourTaps{1.3f, 1, 2, 2.7f};  ///< for RGB, scaled by four taps with weights
// For callers that take one bilinear sample for each new pixel. All old pixels weigh about the same up to a
// ratio of 1.15, and at 2. Between these, some hardly count, and fine lines get uneven.
inline constexpr DownscaleRule kSingleSample{1.15f, 1, 2};     ///< for RGB, where kernels do the steps
inline constexpr DownscaleRule kGraphics{1.15f, 1, 2, 1.15f};  ///< for graphics, whose steps also sample once
/// For video, which hardly has thin lines, and GPUs that draw: ratios up to 1.3 aren't worth a step.
inline constexpr DownscaleRule kFewSteps{1.3f, 1, 2};

}  // namespace downscale_rules

using DownscalePlan = FixedList<PictureSize, 16>;  ///< the size after each step; enough for any picture

/// Plans the steps from `size` to `wanted`; none if the caller's filter can do it all. A side that needs no
/// step keeps its length. `subsampling`: pixels of a chroma sample, horizontally and vertically.
DownscalePlan PlanDownscale(PictureSize size, const PictureSize& wanted, const DownscaleRule& rule,
                            float subsampling = 1);

}  // namespace mmd
