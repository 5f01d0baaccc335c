#include "videoproc/scaling/downscale_plan.h"

#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <vector>

namespace mmd::size_plan_test {
namespace {

using Sizes = std::vector<PictureSize>;

Sizes SizesOf(const DownscalePlan& plan) { return {plan.begin(), plan.end()}; }

TEST(DownscalePlan, ChoosesTheIntermediateSizesForEachFilter) {
    // Also scales a side that would need no step.
    const DownscaleRule toFinalSizeAlways = [] {
        DownscaleRule rule = downscale_rules::kToFinalSize;
        rule.minRatio = DownscaleRule::kAlways;
        return rule;
    }();
    struct Case {
        const char* name;
        DownscaleRule rule;
        PictureSize size, wanted;
        Sizes expected;         ///< after each step, before the caller scales to `wanted`
        float subsampling = 1;  ///< pixels that share a chroma sample in each direction
    };
    // Ratios are old size by new. One bilinear sample reads all pixels up to a ratio of 1.15, and at
    // exactly 2. `kSingleSample` has that limit for the caller, who draws the last step; `kGraphics` has it
    // for all steps. `kFourTaps` steps by up to 2.7, and leaves a ratio of 1.5 to the caller. With eight
    // taps, 2.2 is the limit, and each step halves the size. For the other rules, only the first step isn't a
    // half: it leads to a size from which halves end where the caller goes on. If pixels share chroma
    // samples, sizes are rounded up to whole samples: 126 is half of 250.
    const Case kCases[]{
        {"one sample covers a ratio of 1.15", downscale_rules::kSingleSample, {115, 115}, {100, 100}, {}},
        {"one sample between four pixels covers an exact half",
         downscale_rules::kSingleSample,
         {200, 200},
         {100, 100},
         {}},
        {"one sample misses pixels at a ratio of 1.17",
         downscale_rules::kSingleSample,
         {117, 117},
         {100, 100},
         {{200, 200}}},
        {"one sample misses pixels at nearly a half",
         downscale_rules::kSingleSample,
         {199.5f, 199.5f},
         {100, 100},
         {{200, 200}}},
        {"the first step isn't a half, so that the last one is",
         downscale_rules::kSingleSample,
         {390, 390},
         {100, 100},
         {{200, 200}}},
        {"several halves follow the first step",
         downscale_rules::kSingleSample,
         {900, 900},
         {100, 100},
         {{800, 800}, {400, 400}, {200, 200}}},
        {"graphics are enlarged first, so that halves follow",
         downscale_rules::kGraphics,
         {250, 250},
         {100, 100},
         {{400, 400}, {200, 200}}},
        {"graphics shrink slightly if a half follows",
         downscale_rules::kGraphics,
         {230, 230},
         {100, 100},
         {{200, 200}}},
        {"graphics shrink by halves alone",
         downscale_rules::kGraphics,
         {800, 800},
         {100, 100},
         {{400, 400}, {200, 200}}},
        {"a side that is enlarged needs no steps",
         downscale_rules::kGraphics,
         {800, 50},
         {100, 100},
         {{400, 50}, {200, 50}}},
        {"graphics aren't enlarged beyond the largest surface",
         downscale_rules::kGraphics,
         {12000, 100},
         {5000, 100},
         {{10000, 100}}},
        {"four taps with weights shrink by more than a half",
         downscale_rules::kFourTaps,
         {400, 400},
         {100, 100},
         {{150, 150}}},
        {"four taps with weights shrink in two steps",
         downscale_rules::kFourTaps,
         {500, 500},
         {100, 100},
         {{300, 300}, {150, 150}}},
        {"eight taps need steps for one side only",
         downscale_rules::kEightTaps,
         {500, 210},
         {100, 100},
         {{250, 210}, {126, 210}},
         2},
        {"eight taps shrink both sides to the final size",
         downscale_rules::kToFinalSize,
         {112, 102},
         {100, 100},
         {{100, 100}},
         2},
        {"steps also enlarge the other side to its final size",
         toFinalSizeAlways,
         {500, 90},
         {100, 100},
         {{250, 100}, {126, 100}, {100, 100}},
         2},
    };
    for (const Case& each : kCases)
        EXPECT_EQ(SizesOf(PlanDownscale(each.size, each.wanted, each.rule, each.subsampling)), each.expected)
            << each.name;
}

/// In a pass with a ratio between 1.15 and 2, lines of one pixel would shimmer. So no pass to any size, the
/// last one included, may have such a ratio.
TEST(DownscalePlan, ScalesGraphicsOnlyByTinyRatiosOrExactHalves) {
    for (float wanted = 10; wanted <= 1000; ++wanted) {
        Sizes sizes = SizesOf(PlanDownscale({1000, 1000}, {wanted, wanted}, downscale_rules::kGraphics));
        sizes.push_back({wanted, wanted});
        float last = 1000;
        for (const auto& [width, height] : sizes) {
            // Sizes are rounded, so a half may differ by a pixel.
            EXPECT_TRUE(last <= 1.15f * width || std::fabs(last - 2 * width) < 1)
                << wanted << ": " << last << " to " << width;
            last = width;
        }
    }
}

}  // namespace
}  // namespace mmd::size_plan_test
