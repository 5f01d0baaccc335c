#include "videoproc/scaling/downscale_plan.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "gpu/surface_layout_policy.h"

namespace mmd {
namespace {

constexpr auto kLargest = static_cast<float>(SurfaceLayoutPolicy::kLargestSide);

bool IsTwice(float size, float wanted) { return std::fabs(size - 2 * wanted) < kRoundingOfEdges; }

/// Whether the caller's filter can do all of the downscaling along a side, without steps.
bool ReadsAll(float size, float wanted, const DownscaleRule& rule) {
    return size <= rule.maxRatio * wanted || (rule.sizeAfterSteps == 2 && IsTwice(size, wanted));
}

/// Returns the length of a side after the last step, from which the caller's filter scales it to `wanted`. A
/// side that needs no steps keeps its length, unless `minRatio` or a `sizeAfterSteps` of 1 has it scaled too.
float LastSize(float size, float wanted, const DownscaleRule& rule) {
    // For a last step by four taps with weights, 1.5 times the wanted size looks better than twice that.
    constexpr float kWeightedFactor = 1.5f;
    const bool isScaledAnyway = !(size > rule.minRatio * wanted - 1),
               endsAtFinalSize = rule.sizeAfterSteps == 1 && size > wanted,
               hasWeightedTaps = rule.sizeAfterSteps == 2 && rule.maxStepRatio > 2;
    if (ReadsAll(size, wanted, rule) && !isScaledAnyway && !endsAtFinalSize) return size;
    if (hasWeightedTaps && size > 2 * wanted) return std::floor(kWeightedFactor * wanted);
    return std::min(rule.sizeAfterSteps * wanted, std::max(wanted, kLargest));  // never below `wanted`
}

/// Returns the length of a side after the next step. `last` is that after the last step. From 1000 pixels to
/// 100, the steps end at 500, 250, 125 and 100 with `kToFinalSize`, and at 800, 400 and 200 with `kFewSteps`.
float NextSize(float size, float last, const DownscaleRule& rule, float subsampling) {
    if (rule.stopRatio > 1 && size <= rule.stopRatio * last) return size;  // the caller's filter suffices
    // `sizeAfterSteps` 1: halve as often as needed, in whole chroma samples; the last step does the rest.
    if (rule.sizeAfterSteps == 1 && size > rule.maxStepRatio * last)
        return std::max(std::ceil(size / 2 / subsampling - kRoundingOfEdges) * subsampling, subsampling);
    // `sizeAfterSteps` 2: all later steps are exact halves, so double `last` until this step can reach it.
    float next = last;
    while (size > rule.maxStepRatio * next && !IsTwice(size, next) && 2 * next <= kLargest) next *= 2;
    return next;
}

}  // namespace

/// Returns the size after each step of downscaling; nothing if the caller's filter can do all of it.
DownscalePlan PlanDownscale(PictureSize size, const PictureSize& wanted, const DownscaleRule& rule,
                            float subsampling) {
    DownscalePlan plan;
    if (ReadsAll(size[0], wanted[0], rule) && ReadsAll(size[1], wanted[1], rule)) return plan;
    const PictureSize last{LastSize(size[0], wanted[0], rule), LastSize(size[1], wanted[1], rule)};
    do {
        for (size_t i = 0; i < size.size(); ++i) size[i] = NextSize(size[i], last[i], rule, subsampling);
        plan.push_back(size);
    } while (size[0] > rule.stopRatio * last[0] || size[1] > rule.stopRatio * last[1]);
    return plan;
}

}  // namespace mmd
