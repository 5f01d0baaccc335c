#include "videoproc/common/csc_matrix.h"

#include <array>
#include <gtest/gtest.h>

#include "gpu/surface_bed.h"
#include "videoproc/common/gamut_matrix.h"

namespace mmd::csc_matrix_test {
namespace {

using enum ColorConversion;

using Color = std::array<float, 3>;  // from 0 to 1

/// Fails if a component differs by more than the tolerance, by default an 8-bit step.
void ExpectNear(const Color& got, const Color& wanted, float tolerance = 0.004f) {
    for (size_t i = 0; i < got.size(); ++i) EXPECT_NEAR(got[i], wanted[i], tolerance) << "component " << i;
}

TEST(ColorConversion, MapsBlackAndWhiteOfEachYuvRangeToRgb) {
    struct Case {
        ColorConversion conversion;
        float black, white;                ///< luma
        float darkest = 0, brightest = 1;  ///< what they become in RGB
    };
    constexpr float kBlack = 16.0f / 255, kWhite = 235.0f / 255;  // studio range
    constexpr float kGrey = 0.502f;                               // U and V
    // Studio range has black at 16 and white at 235 (64 and 940 of 1023 for ten bits), full range at 0 and
    // 255. "Dimmed" RGB begins at 0, but keeps white at 235.
    constexpr Case kCases[] = {
        {Bt601ToRgb, kBlack, kWhite},
        {Bt709ToStudioRgb, kBlack, kWhite, kBlack, kWhite},
        {Bt2020ToRgb, 64.0f / 1023, 940.0f / 1023},
        {FullBt2020ToRgb, 0, 1},
        {Bt601ToDimmedRgb, kBlack, kWhite, 0, kWhite},
        {FullBt601ToStudioRgb, 0, 1, kBlack, kWhite},
    };
    for (const auto& [conversion, black, white, darkest, brightest] : kCases) {
        const CscMatrix matrix(conversion);
        ExpectNear(matrix.Convert({black, kGrey, kGrey}), {darkest, darkest, darkest});
        ExpectNear(matrix.Convert({white, kGrey, kGrey}), {brightest, brightest, brightest}, 0.006f);
    }
}

/// The host converts colours itself where it shows the video: it adds offsets to 8-bit values, then
/// multiplies them.
TEST(ColorConversion, HostGetsAnEquivalentMatrix) {
    const CscMatrix matrix(Bt601ToRgb, {.brightness = 10, .contrast = 0.5f, .hue = 30});
    const auto& [offsets, factors, id] = matrix.ForHost();
    EXPECT_EQ(id, 0u);
    constexpr Color kColor{120, 90, 200};  // any 8-bit Y, U and V
    Color converted{};
    for (size_t i = 0; i < 3; ++i)
        for (size_t component = 0; component < 3; ++component)
            converted[i] += factors[i][component] * (kColor[component] + offsets[component]) / 255;
    ExpectNear(converted, matrix.Convert({120.0f / 255, 90.0f / 255, 200.0f / 255}), 1e-5f);
}

/// Ten-bit values are four times those of eight bits, except in the full range, where both end with the
/// largest value.
TEST(ColorConversion, MapsTenBitBlackAndWhiteToRgb) {
    struct Case {
        ColorConversion conversion;
        float black, white;  ///< ten-bit luma
    };
    SurfaceBed bed;
    OwnedSurface deep;
    ASSERT_EQ(CreateSurface(bed.device, deep, 64, 64, SurfaceFormat::P010, PictureRequest(false)),
              Status::Ok);
    for (const auto& [conversion, black, white] :
         {Case{Bt709ToRgb, 64, 940}, {Bt2020ToRgb, 64, 940}, {FullBt2020ToRgb, 0, 1023}})
        for (const bool isWhite : {false, true}) {
            SCOPED_TRACE(testing::Message() << "conversion " << static_cast<int>(conversion)
                                            << (isWhite ? ", white" : ", black"));
            constexpr float kStep = 64.0f / 65535;  // of a ten-bit value at the upper end of 16 bits
            constexpr float kHalfStep = 0.0005f;
            const Color yuv{(isWhite ? white : black) * kStep, 512 * kStep, 512 * kStep};
            const float level = isWhite ? 1 : 0;
            // Applies the matrix to the value as the GPU reads it; its last column is added. Then the inverse
            // one must lead back.
            Color sums{};
            const CscMatrix toRgb = CscMatrix(conversion).For(*deep);
            for (size_t i = 0; i < 3; ++i)
                for (size_t k = 0; k < 4; ++k) sums[i] += toRgb.Rows()[i][k] * (k < 3 ? yuv[k] : 1);
            ExpectNear(sums, {level, level, level}, 2 * kHalfStep);
            ExpectNear(CscMatrix(InverseOf(conversion)).For(*deep).Convert({level, level, level}), yuv,
                       2 * kHalfStep);
        }
}

TEST(ColorConversion, InverseMatrixRestoresTheOriginalColor) {
    constexpr Color kColor{0.7f, 0.3f, 0.5f};  // any RGB within the studio range
    for (const ColorConversion toYuv : {RgbToBt709, RgbToBt601, StudioRgbToBt709, StudioRgbToBt601,
                                        RgbToBt2020, RgbToFullBt2020, RgbToFullBt601, StudioRgbToFullBt601}) {
        SCOPED_TRACE(testing::Message() << "conversion " << static_cast<int>(toYuv));
        EXPECT_EQ(InverseOf(InverseOf(toYuv)), toYuv);
        ExpectNear(CscMatrix(InverseOf(toYuv)).Convert(CscMatrix(toYuv).Convert(kColor)), kColor, 0.02f);
    }
    EXPECT_EQ(InverseOf(OtherToRgb), OtherToRgb);  // has no inverse
}

TEST(ColorConversion, AppliesBrightnessContrastHueAndSaturation) {
    constexpr Color kYuv{0.5f, 0.4f, 0.7f};
    const auto convert = [&](const ColorControls& colors) {
        return CscMatrix(FullBt601ToRgb, colors).Convert(kYuv);
    };
    // Without saturation, only luma is left, which brightness and contrast change. A brightness of 51 8-bit
    // steps adds 0.2.
    ExpectNear(convert({.saturation = 0}), {0.5f, 0.5f, 0.5f});
    ExpectNear(convert({.brightness = 51, .saturation = 0}), {0.7f, 0.7f, 0.7f});
    ExpectNear(convert({.contrast = 0.5f, .saturation = 0}), {0.25f, 0.25f, 0.25f});
    // A hue of 180 degrees gives the complementary colour: U and V lie on the other side of grey, which is
    // 0.502.
    ExpectNear(convert({.hue = 180}), CscMatrix(FullBt601ToRgb).Convert({0.5f, 0.604f, 0.304f}));
    // Alpha stays, and white (a byte each of Y, U and V) becomes white of studio range.
    EXPECT_EQ(CscMatrix(Bt601ToStudioRgb).ConvertPacked(0x7FEB8080), 0x7FEBEBEBu);
}

TEST(ColorConversion, IsChosenByPictureSizeRangeAndMatrix) {
    struct Case {
        uint32_t width, height;
        RgbRange range;
        TransferMatrix matrix;   ///< that the application has declared
        ColorConversion wanted;  ///< the conversion that is chosen
    };
    using enum RgbRange;
    // If the matrix isn't known, pictures up to 768 by 576 have that of BT.601, larger ones that of BT.709.
    // The range is that of the RGB; by default, it's full.
    constexpr auto kAny = TransferMatrix::Unspecified;
    constexpr Case kCases[] = {
        {768, 576, {}, kAny, Bt601ToRgb},
        {768, 578, {}, kAny, Bt709ToRgb},
        {1280, 720, Studio, kAny, Bt709ToStudioRgb},
        {720, 576, Studio, TransferMatrix::Bt709, Bt709ToStudioRgb},
        {1280, 720, Full, TransferMatrix::Bt601, Bt601ToRgb},
        {1280, 720, {}, TransferMatrix::Bt2020, Bt2020ToRgb},
    };
    SurfaceBed bed;
    for (const auto& [width, height, range, matrix, wanted] : kCases) {
        OwnedSurface surface;
        ASSERT_EQ(
            CreateSurface(bed.device, surface, width, height, SurfaceFormat::NV12, PictureRequest(false)),
            Status::Ok);
        EXPECT_EQ(CscMatrix(*surface, {}, range, matrix).Conversion(), wanted) << width << " by " << height;
    }
}

TEST(GamutConversion, ChangesPrimariesButKeepsWhite) {
    const auto apply = [](const Matrix3& m, const Color& c) {
        Color result{};
        for (size_t i = 0; i < 3; ++i)
            for (size_t j = 0; j < 3; ++j) result[i] += m[i][j] * c[j];
        return result;
    };
    // Red of BT.709 has the published components in BT.2020, and the matrix back restores colours.
    const Matrix3 wider = GamutMatrix(Gamut::Bt709, Gamut::Bt2020);
    ExpectNear(apply(wider, {1, 1, 1}), {1, 1, 1}, 1e-4f);
    ExpectNear(apply(wider, {1, 0, 0}), {0.6274f, 0.0691f, 0.0164f}, 1e-3f);
    ExpectNear(apply(GamutMatrix(Gamut::Bt2020, Gamut::Bt709) * wider, {0.2f, 0.5f, 0.9f}),
               {0.2f, 0.5f, 0.9f}, 1e-4f);
    EXPECT_EQ(GamutMatrix(Gamut::Bt601, GamutOf(Bt601ToRgb)), kIdentity3);
    // Primaries on a line are invalid, so the defaults apply.
    const ColorPrimaries line{{0.1f, 0.1f}, {0.2f, 0.2f}, {0.3f, 0.3f}, {0.3f, 0.3f}};
    EXPECT_EQ(GamutMatrix(Gamut::Bt709, Gamut::Bt2020, &line), wider);
    EXPECT_EQ(GamutMatrix(Gamut::Bt601, Gamut::Bt2020, &PrimariesOf(Gamut::Bt709)), wider);
}

}  // namespace
}  // namespace mmd::csc_matrix_test
