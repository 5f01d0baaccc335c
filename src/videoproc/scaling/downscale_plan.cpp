#include "videoproc/scaling/downscale_plan.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "gpu/surface_layout_policy.h"

namespace mmd {
namespace {

constexpr auto kLargest = static_cast<float>(SurfaceLayoutPolicy::kLargestSide);

bool IsTwice(float size, float wanted) { return std::fabs(size - 2 * wanted) < kRoundingOfEdges; }

/// Whether programs see all of a side.
bool SeeAll(float size, float wanted, const DownscaleRule& rule) {
    return size <= rule.most * wanted || (rule.times == 2 && IsTwice(size, wanted));
}

/// What they get in the end.
float LastOf(float size, float wanted, const DownscaleRule& rule) {
    constexpr float kWeighed = 1.5f;  // weights do better than halve
    if (SeeAll(size, wanted, rule) && size > rule.least * wanted - 1 && !(rule.times == 1 && size > wanted))
        return size;
    if (rule.times == 2 && rule.reach > 2 && size > 2 * wanted) return std::floor(kWeighed * wanted);
    return std::min(rule.times * wanted, std::max(wanted, kLargest));
}

float NextOf(float size, float last, const DownscaleRule& rule, float sharing) {
    if (rule.until > 1 && size <= rule.until * last) return size;
    if (rule.times == 1 && size > rule.reach * last)
        return std::max(std::ceil(size / 2 / sharing - kRoundingOfEdges) * sharing, sharing);
    float next = last;
    while (size > rule.reach * next && !IsTwice(size, next) && 2 * next <= kLargest) next *= 2;
    return next;
}

}  // namespace

DownscalePlan PlanDownscale(PictureSize size, const PictureSize& wanted, const DownscaleRule& rule,
                            float sharing) {
    DownscalePlan plan;
    if (SeeAll(size[0], wanted[0], rule) && SeeAll(size[1], wanted[1], rule)) return plan;
    const PictureSize last{LastOf(size[0], wanted[0], rule), LastOf(size[1], wanted[1], rule)};
    do {
        for (size_t i = 0; i < size.size(); ++i) size[i] = NextOf(size[i], last[i], rule, sharing);
        plan.push_back(size);
    } while (size[0] > rule.until * last[0] || size[1] > rule.until * last[1]);
    return plan;
}

}  // namespace mmd
