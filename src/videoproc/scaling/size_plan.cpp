/*
 * Plans the passes that scale a picture step by step, as a list of sizes, which stays empty where
 * programs can see all of the source at once. Width and height are planned apart: first the size
 * to end with, then one size for each pass, until both are within `until` times that size.
 */
#include "videoproc/scaling/size_plan.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "gpu/surface_layout_policy.h"

namespace mmd {
namespace {

constexpr auto kLargest = static_cast<float>(SurfaceLayoutPolicy::kLargestSide);

bool IsTwice(float size, float wanted) { return std::fabs(size - 2 * wanted) < kRoundingOfEdges; }

/// Whether programs see all of a side.
bool SeeAll(float size, float wanted, const SizeSteps& steps) {
    return size <= steps.most * wanted || (steps.times == 2 && IsTwice(size, wanted));
}

/// What they get in the end.
float LastOf(float size, float wanted, const SizeSteps& steps) {
    constexpr float kWeighed = 1.5f;  // weights do better than halve
    if (SeeAll(size, wanted, steps) && size > steps.least * wanted - 1 &&
        !(steps.times == 1 && size > wanted))
        return size;
    if (steps.times == 2 && steps.reach > 2 && size > 2 * wanted) return std::floor(kWeighed * wanted);
    return std::min(steps.times * wanted, std::max(wanted, kLargest));
}

float NextOf(float size, float last, const SizeSteps& steps, float sharing) {
    // This side is near enough, but the other one may need more passes, so it keeps its size
    // meanwhile.
    if (steps.until > 1 && size <= steps.until * last) return size;
    if (steps.times == 1 && size > steps.reach * last)
        return std::max(std::ceil(size / 2 / sharing - kRoundingOfEdges) * sharing, sharing);
    // Doubling starts from the end, so an uneven ratio falls to the first pass. With a reach of 2,
    // `until` 1 and a last size of 100, 1000 goes to 800, 400, 200 and 100.
    float next = last;
    while (size > steps.reach * next && !IsTwice(size, next) && 2 * next <= kLargest) next *= 2;
    return next;
}

}  // namespace

SizePlan PlanSizes(PictureSize size, const PictureSize& wanted, const SizeSteps& steps, float sharing) {
    SizePlan plan;
    if (SeeAll(size[0], wanted[0], steps) && SeeAll(size[1], wanted[1], steps)) return plan;
    const PictureSize last{LastOf(size[0], wanted[0], steps), LastOf(size[1], wanted[1], steps)};
    do {
        for (size_t i = 0; i < size.size(); ++i) size[i] = NextOf(size[i], last[i], steps, sharing);
        plan.push_back(size);
    } while (size[0] > steps.until * last[0] || size[1] > steps.until * last[1]);
    return plan;
}

}  // namespace mmd
