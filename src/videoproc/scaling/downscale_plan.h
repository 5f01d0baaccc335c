#pragma once

#include <array>
#include <limits>

#include "services/fixed_list.h"

namespace mmd {

/// Width and height.
using PictureSize = std::array<float, 2>;

constexpr float kRoundingOfEdges = 1.0f / 64;

/// How programs of a kind downscale. Ratios are old size by new size. Programs that only halve well do so
/// last, and the first step does all that isn't a half. Others halve first.
struct DownscaleRule {
    float maxRatio;          ///< the largest ratio left to the caller
    float stopRatio;         ///< the same, if there are any steps
    float lastFactor = 1;    ///< the last size by the wanted one; 2 for programs that only halve well
    float maxStepRatio = 2;  ///< the largest ratio of a single step; more than 2 for four taps with weights
    float minRatio = 0;      ///< up to this ratio, a side is scaled along with the other one

    static constexpr float kAlways = std::numeric_limits<float>::infinity();
};

namespace downscale_rules {

/// Eight taps do any step well, also the last one. Two skip pixels unless they halve, so they get exact
/// halves last. Packed pictures lose every other line of chroma on the way, which shows far less than luma
/// blurred by two taps.
inline constexpr DownscaleRule kEightTaps{2.2f, 2.2f}, kToFinalSize{1.05f, 1, 1, 2.2f},
    kBeforeHdr{2.02f, 1, 2}, kChroma{2.02f, 2.02f}, kFourTaps{1.3f, 1, 2, 2.7f};
/// For programs that sample a picture once for each new pixel. That is even up to 1.15, and in the middle of
/// four pixels. Graphics layers have nothing better for the first step, either. Another step isn't worth its
/// price for video, which hardly has such thin lines, nor where GPUs draw.
inline constexpr DownscaleRule kSingleSample{1.15f, 1, 2}, kGraphics{1.15f, 1, 2, 1.15f},
    kFewSteps{1.3f, 1, 2};

}  // namespace downscale_rules

/// As many as the largest picture needs.
using DownscalePlan = FixedList<PictureSize, 16>;

/// Plans the sizes between `size` and `wanted` such that filters read all pixels. Sides that aren't scaled
/// keep their pixels. `subsampling`: pixels of a chroma sample, each way.
DownscalePlan PlanDownscale(PictureSize size, const PictureSize& wanted, const DownscaleRule& rule,
                            float subsampling = 1);

}  // namespace mmd
