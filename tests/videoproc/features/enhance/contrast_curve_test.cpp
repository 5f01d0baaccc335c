#include "videoproc/features/enhance/contrast/contrast_curve.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <gtest/gtest.h>

namespace mmd::contrast_curve_test {
namespace {

constexpr uint32_t kPixels = 100'000;  // of a picture
constexpr uint32_t kBins = 256;        // of the histograms

/// The largest difference of two curves, as ten-bit luma.
int FarthestApart(const ToneCurve& a, const ToneCurve& b) {
    int most = 0;
    for (size_t i = 0; i < a.size(); ++i)
        most = std::max(most, std::abs(static_cast<int>(a[i]) - static_cast<int>(b[i])));
    return most;
}

TEST(ContrastCurve, AdaptsAtOnceToNewScenesAndSlowlyWithinThem) {
    // Ten-bit luma of a scene, of a later picture of it, and of another scene.
    const LumaStatistics scene{.black = 90, .white = 850, .mean = 400, .spread = 150, .pixels = kPixels};
    const LumaStatistics moved{.black = 40, .white = 940, .mean = 420, .spread = 160, .pixels = kPixels};
    const LumaStatistics other{.black = 60, .white = 1000, .mean = 900, .spread = 60, .pixels = kPixels};
    for (const bool adaptsToBlocks : {false, true}) {
        ContrastCurve contrast(kBins), fresh(kBins);
        contrast.tuning.adaptsToBlocks = fresh.tuning.adaptsToBlocks = adaptsToBlocks;
        contrast.ComputeStatisticsCurve(scene);
        const ToneCurve curve = contrast.Curve();
        // The scene's range, 90 to 850, is stretched to nearly all of 0 to 1023.
        EXPECT_TRUE(std::ranges::is_sorted(curve));
        EXPECT_LT(curve[90], 50u);
        EXPECT_GT(curve[850], 980u);
        // Saturation may grow by up to a fifth. Gains are stored times 2048.
        constexpr uint32_t kUnchanged = 2048, kFifthMore = 2457;
        EXPECT_GT(contrast.ChromaGain(), kUnchanged);
        EXPECT_LE(contrast.ChromaGain(), kFifthMore);

        // Within the scene, the curve moves by less than 10 steps of 1/1023 with each picture.
        contrast.ComputeStatisticsCurve(moved);
        const int step = FarthestApart(contrast.Curve(), curve);
        EXPECT_GT(step, 0);
        EXPECT_LT(step, 10);
        // Another scene gets the curve that it has as the first one of a video.
        contrast.ComputeStatisticsCurve(other);
        fresh.ComputeStatisticsCurve(other);
        EXPECT_EQ(contrast.Curve(), fresh.Curve());
    }
}

/// A histogram in which most pixels have about the same luma.
std::array<float, kBins> HistogramAround(float luma) {
    std::array<float, kBins> histogram;
    for (size_t i = 0; i < histogram.size(); ++i) {
        const float distance = (static_cast<float>(i) - luma) / 20;
        histogram[i] = 50 + 1700 * std::exp(-distance * distance / 2);
    }
    return histogram;
}

TEST(ContrastCurve, IsRestoredAfterACameraFlash) {
    const LumaStatistics scene{.black = 90, .white = 850, .mean = 400, .spread = 150, .pixels = kPixels};
    const LumaStatistics flash{.black = 60, .white = 1000, .mean = 950, .spread = 60, .pixels = kPixels};
    for (const bool usesHistogram : {false, true}) {
        ContrastCurve contrast(kBins);
        // Returns the curve after a picture of the scene, or after the flash, which is much brighter.
        const auto show = [&](bool isFlash) {
            if (usesHistogram)
                contrast.ComputeHistogramCurve(HistogramAround(isFlash ? 230 : 90), kPixels);
            else
                contrast.ComputeStatisticsCurve(isFlash ? flash : scene);
            return contrast.Curve();
        };
        show(false);
        const ToneCurve curve = show(false);
        // The flash gets a curve of its own. The picture after it has the scene's curve again.
        EXPECT_GT(FarthestApart(show(true), curve), 60);
        EXPECT_LE(FarthestApart(show(false), curve), 1);
    }
}

TEST(ContrastCurve, ConvergesToTheSameCurveFromDifferentScenes) {
    constexpr int kPictures = 500;  // enough for the curve to adapt, which it does slowly
    ContrastCurve contrast(kBins), fresh(kBins);
    // Both end with the same scene, of luma 90. `contrast` has seen a brighter one before.
    contrast.ComputeHistogramCurve(HistogramAround(110), kPixels);
    fresh.ComputeHistogramCurve(HistogramAround(90), kPixels);
    for (int i = 0; i < kPictures; ++i) contrast.ComputeHistogramCurve(HistogramAround(90), kPixels);
    // The curves may differ by rounding, 2 of 1023 steps of luma.
    EXPECT_LE(FarthestApart(contrast.Curve(), fresh.Curve()), 2);
}

TEST(ContrastCurve, GivesMoreRangeToFrequentLumaValues) {
    const std::array histogram = HistogramAround(100);  // of eight-bit luma
    for (const bool blendsLinear : {true, false}) {
        ContrastCurve contrast(kBins);
        contrast.tuning.makesPlainCurve = true;
        contrast.tuning.equalisation.blendsLinear = blendsLinear;
        contrast.ComputeHistogramCurve(histogram, kPixels);
        // How much range the most frequent lumas get, around 400 in ten bits. They had 160.
        const auto riseOf = [](const ToneCurve& curve) { return curve[480] - curve[320]; };
        EXPECT_GT(riseOf(contrast.Curve()), 170u);
        EXPECT_GT(riseOf(contrast.PlainCurve()), riseOf(contrast.Curve()));
        EXPECT_TRUE(std::ranges::is_sorted(contrast.Curve()));
        // Lumas move by at most 10 % of the range or, if the curve is blended with a straight line, by 5 %,
        // apart from rounding.
        ToneCurve straight;
        for (uint32_t i = 0; i < straight.size(); ++i) straight[i] = i * 1020 / 1024;
        EXPECT_LE(FarthestApart(contrast.Curve(), straight), blendsLinear ? 52 : 110);
    }
}

}  // namespace
}  // namespace mmd::contrast_curve_test
