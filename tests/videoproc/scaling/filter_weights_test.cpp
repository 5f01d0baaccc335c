#include "videoproc/common/filter_weights.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numeric>

namespace mmd::filter_weights_test {
namespace {

void ExpectNear(const std::array<float, 4>& weights, const std::array<float, 4>& expected) {
    for (size_t i = 0; i < weights.size(); ++i) EXPECT_NEAR(weights[i], expected[i], 2e-5) << i;
}

TEST(FourTapWeights, UseCubicsToEnlargeAndWindowedSincsToShrink) {
    // The arguments are the offset from the second tap in pixels, the scaling ratio, and the sharpening.
    // Pictures that don't shrink get cubic convolution, whose parameter is -0.5 - 0.1 * sharpening: here
    // -0.9.
    ExpectNear(FourTapWeights(0, 1, 4), {0, 1, 0, 0});
    ExpectNear(FourTapWeights(0.25f, 1, 4), {-0.12656f, 0.88594f, 0.28281f, -0.04219f});
    ExpectNear(FourTapWeights(0.5f, 2, 4), {-0.1125f, 0.6125f, 0.6125f, -0.1125f});
    // The weights of a sharpened filter change continuously near its centre.
    EXPECT_NEAR(FourTapWeights(0, 0.5f, 4)[1], FourTapWeights(0.001f, 0.5f, 4)[1], 1e-3);
    // At half the size, the neighbours contribute as well, equally on both sides.
    const auto half = FourTapWeights(0, 0.5f, 0);
    EXPECT_NEAR(half[0], half[2], 1e-6);
    // They weigh sinc(pi / 2), times the same again as the filter's window.
    EXPECT_NEAR(half[0] / half[1], 2 / M_PI * 2 / M_PI, 1e-5);
}

TEST(EightTapWeights, SumToOneAndPeakAtTheCentre) {
    // A phase is a position between two pixels, here in steps of a quarter.
    const std::vector<float> taps = ScalerTaps({.taps = 8, .phases = 4});
    ASSERT_EQ(taps.size(), 32u);  // eight for each phase
    for (size_t phase = 0; phase < 4; ++phase)
        EXPECT_NEAR(std::accumulate(&taps[8 * phase], &taps[8 * phase] + 8, 0.0f), 1, 1e-5);
    // In the first phase, the sampled position is that of the fourth tap.
    EXPECT_GT(taps[3], taps[2]);
    EXPECT_GT(taps[3], taps[4]);
}

TEST(ScalerFilterResponse, MatchesKnownValuesForRatioAndSharpness) {
    const struct {
        float ratio;      // new size by old
        float sharpness;  // the setting, from -50 to 50
        float response;   // 1 keeps the sharpness, more passes higher frequencies
    } kCases[] = {
        // The setting asks for a level from -6 dB to 6 dB. A table has the response for every second dB: 1 at
        // 0 dB, 1.171 at 2 dB, 1.430 at 4 dB. Those of other levels lie on the line through two of these.
        {1, 0, 1},
        {1, 25, 1.2572678f},    // 3 dB: continues the line from 0 dB to 2 dB
        {1, 50, 1.6923305f},    // 6 dB: continues the line from 2 dB to 4 dB
        {1, -50, 0.67384487f},  // -6 dB
        // Smaller pictures get softer, or they would alias.
        {0.5f, 0, 0.372029f},   // -6 dB in the table for this ratio
        {1.0f / 64, 0, 0.01f},  // the least response
    };
    for (const auto& [ratio, sharpness, response] : kCases)
        EXPECT_NEAR(SelectScalerResponse(ratio, sharpness), response, 2e-4) << ratio << ", " << sharpness;
}

}  // namespace
}  // namespace mmd::filter_weights_test
