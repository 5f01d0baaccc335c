#include "decode/codecs/scaler_coefficients.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <numeric>

namespace mmd::scaler_coefficients_test {
namespace {

using Taps = std::array<int, 8>;

// The engine scales with filters of eight taps. Its table has two equal rows for each position between two
// samples, in steps of a sixteenth from 0 to 8: rows 10 and 11 are for five sixteenths. A row has the
// vertical filter, and after 16 bytes the horizontal one.
constexpr size_t kRowBytes = 256, kVertical = 0, kHorizontal = 16;

/// The taps of one filter in a row of the table, which has them as signed values of 12 bits. `direction` is
/// `kVertical` or `kHorizontal`.
Taps ReadTaps(const ScalerCoefficients& coefficients, size_t row, size_t direction) {
    std::array<uint16_t, 8> words;
    std::memcpy(words.data(), &coefficients.Bytes()[row * kRowBytes + direction], sizeof words);
    Taps taps;
    std::ranges::transform(words, taps.begin(), [](int word) { return word < 2048 ? word : word - 4096; });
    return taps;
}

/// The more a picture shrinks, the wider and flatter the filter is, so that no detail aliases. The taps add
/// up to about 1024, which stands for 1.
TEST(ScalerCoefficients, MatchTheHorizontalAndVerticalScalingRatio) {
    struct Case {
        uint32_t width;                     ///< to which pictures of 1000 columns are scaled
        Taps between0, between5, between8;  ///< at a sample, and five sixteenths and half a sample after it
    };
    const Case cases[] = {
        {500,
         {1, -32, -1, 291, 510, 291, -1, -32},
         {-3, -43, 65, 396, 484, 180, -36, -16},
         {-8, -43, 119, 447, 447, 119, -43, -8}},
        {950,
         {0, 11, -23, 34, 983, 34, -23, 11},
         {-7, 48, -130, 393, 836, -152, 50, -11},
         {-11, 59, -167, 633, 633, -167, 59, -11}},
    };
    for (const Case& test : cases) {
        ScalerCoefficients coefficients;
        ASSERT_EQ(coefficients.Build({1000, 800}, {test.width, 400}), Status::Ok);
        // There are two rows for each position.
        EXPECT_EQ(ReadTaps(coefficients, 0, kHorizontal), test.between0) << test.width;
        EXPECT_EQ(ReadTaps(coefficients, 11, kHorizontal), test.between5) << test.width;
        EXPECT_EQ(ReadTaps(coefficients, 16, kHorizontal), test.between8) << test.width;
        EXPECT_EQ(ReadTaps(coefficients, 10, kVertical), cases[0].between5)
            << "the height is halved both times";
    }
}

/// Else pictures would become darker or brighter.
TEST(ScalerCoefficients, AddUpToOneAtEachScalingRatio) {
    constexpr int kOne = 1024, kRounding = 8;  // the table's value for 1, and the most that its taps may add
    for (uint32_t width = 80; width <= 1000; ++width) {
        ScalerCoefficients coefficients;
        ASSERT_EQ(coefficients.Build({1000, 1000}, {width, 1000}), Status::Ok);
        for (size_t row = 0; row < 18; ++row) {
            const Taps taps = ReadTaps(coefficients, row, kHorizontal);
            const int sum = std::accumulate(taps.begin(), taps.end(), 0);
            ASSERT_GE(sum, kOne) << width;
            ASSERT_LE(sum, kOne + kRounding) << width;
        }
    }
}

TEST(ScalerCoefficients, AreRefusedForUpscaling) {
    ScalerCoefficients coefficients;
    ASSERT_EQ(coefficients.Build({1920, 1080}, {960, 540}), Status::Ok);
    const Taps before = ReadTaps(coefficients, 0, kVertical);
    for (const auto& [width, height] : {std::pair{1921u, 540u}, {960u, 1081u}, {0u, 540u}, {960u, 0u}}) {
        EXPECT_EQ(coefficients.Build({1920, 1080}, {width, height}), Status::NotSupported);
    }
    EXPECT_EQ(ReadTaps(coefficients, 0, kVertical), before);
}

}  // namespace
}  // namespace mmd::scaler_coefficients_test
