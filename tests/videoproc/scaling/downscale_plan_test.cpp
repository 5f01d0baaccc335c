#include "videoproc/scaling/downscale_plan.h"

#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <vector>

namespace mmd::size_plan_test {
namespace {

using Sizes = std::vector<PictureSize>;

Sizes SizesOf(const DownscalePlan& plan) { return {plan.begin(), plan.end()}; }

TEST(DownscalePlan, MakesExactHalvesLast) {
    const DownscaleRule films = [] {
        DownscaleRule rule = downscale_rules::kToFinalSize;
        rule.minRatio = DownscaleRule::kAlways;
        return rule;
    }();
    struct Case {
        const char* name;
        DownscaleRule rule;
        PictureSize size, wanted;
        Sizes expected;
        float sharing = 1;
    };
    const Case kCases[]{
        {"one place sees enough", downscale_rules::kSingleSample, {115, 115}, {100, 100}, {}},
        {"or lies between four pixels", downscale_rules::kSingleSample, {200, 200}, {100, 100}, {}},
        {"but not else", downscale_rules::kSingleSample, {117, 117}, {100, 100}, {{200, 200}}},
        {"nor beside a half", downscale_rules::kSingleSample, {199.5f, 199.5f}, {100, 100}, {{200, 200}}},
        {"three places do the first step",
         downscale_rules::kSingleSample,
         {390, 390},
         {100, 100},
         {{200, 200}}},
        {"then come halves",
         downscale_rules::kSingleSample,
         {900, 900},
         {100, 100},
         {{800, 800}, {400, 400}, {200, 200}}},
        {"texts grow first", downscale_rules::kGraphics, {250, 250}, {100, 100}, {{400, 400}, {200, 200}}},
        {"unless a step is even", downscale_rules::kGraphics, {230, 230}, {100, 100}, {{200, 200}}},
        {"or a half", downscale_rules::kGraphics, {800, 800}, {100, 100}, {{400, 400}, {200, 200}}},
        {"a side that is seen stays",
         downscale_rules::kGraphics,
         {800, 50},
         {100, 100},
         {{400, 50}, {200, 50}}},
        {"surfaces aren't that large", downscale_rules::kGraphics, {12000, 100}, {5000, 100}, {{10000, 100}}},
        {"weights do more than halves", downscale_rules::kFourTaps, {400, 400}, {100, 100}, {{150, 150}}},
        {"also with steps before",
         downscale_rules::kFourTaps,
         {500, 500},
         {100, 100},
         {{300, 300}, {150, 150}}},
        {"eight taps leave the rest",
         downscale_rules::kEightTaps,
         {500, 210},
         {100, 100},
         {{250, 210}, {126, 210}},
         2},
        {"or do it along both sides", downscale_rules::kToFinalSize, {112, 102}, {100, 100}, {{100, 100}}, 2},
        {"or go all the way", films, {500, 90}, {100, 100}, {{250, 100}, {126, 100}, {100, 100}}, 2},
    };
    for (const Case& each : kCases)
        EXPECT_EQ(SizesOf(PlanDownscale(each.size, each.wanted, each.rule, each.sharing)), each.expected)
            << each.name;
}

/// In a pass with a ratio between 1.15 and 2, lines of one pixel would shimmer.
TEST(DownscalePlan, LeavesTextsNoStepThatMissesPixels) {
    for (float wanted = 10; wanted <= 1000; ++wanted) {
        Sizes sizes = SizesOf(PlanDownscale({1000, 1000}, {wanted, wanted}, downscale_rules::kGraphics));
        sizes.push_back({wanted, wanted});
        float last = 1000;
        for (const auto& [width, height] : sizes) {
            EXPECT_TRUE(last <= 1.15f * width || std::fabs(last - 2 * width) < 1)
                << wanted << ": " << last << " to " << width;
            last = width;
        }
    }
}

}  // namespace
}  // namespace mmd::size_plan_test
