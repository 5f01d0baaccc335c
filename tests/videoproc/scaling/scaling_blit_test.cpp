#include "videoproc/scaling/scaling_blit.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

#include "support/raw_programs.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/passes/packed_video.h"
#include "videoproc/scaling/picture_bed.h"
#include "videoproc/scaling/rgb_conversion.h"

namespace mmd::scaling_blit_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

TEST(ScalingBlit, ScalesNv12ToTinyAndLargeSizes) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        PictureBed bed(chip);
        ScalingBlit scaler(bed.device);
        const OwnedSurface source = bed.MakeNv12(192, 128);
        for (const auto filter : {ScalerFilter::None, ScalerFilter::Taps22, ScalerFilter::Adaptive})
            for (const uint32_t width : {15u, 96u, 384u}) {  // the first size is too small for many taps
                SCOPED_TRACE(testing::Message() << chip.family << ' ' << width);
                const OwnedSurface target = bed.Make(width, width * 2 / 3, SurfaceFormat::NV12);
                EXPECT_EQ(scaler.Scale(*target, *source, WholeRect(*target), WholeRect(*source), filter),
                          Status::Ok);
                constexpr float kLeastPsnr = 42;  // in dB
                if (width == 15)
                    EXPECT_NE(bed.At(*target, 0, 14, 9), 0) << "the last pixel wasn't drawn";
                else
                    EXPECT_GT(bed.Quality(*target, WholeRect(*source)), kLeastPsnr);
            }
    }
}

/// Stripes that are too fine for the new size must fade to their mean, instead of aliasing to wider stripes.
TEST(ScalingBlit, DownscalingAveragesFineStripes) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip141}) {
        PictureBed bed(chip);
        const OwnedSurface source = bed.Make(192, 48, SurfaceFormat::NV12),
                           target = bed.Make(64, 48, SurfaceFormat::NV12);
        for (uint32_t y = 0; y < 48; ++y)
            for (uint32_t x = 0; x < 192; ++x) bed.Row(*source, 0, y)[x] = std::byte(x % 2 == 0 ? 235 : 16);
        ScalingBlit scaler(bed.device);
        EXPECT_EQ(scaler.Scale(*target, *source, WholeRect(*target), WholeRect(*source)), Status::Ok);
        // The stripes' own contrast is 235 - 16 = 219. Without a filter, all of it would be left between two
        // neighbouring pixels.
        const int contrast = std::abs(bed.At(*target, 0, 30, 20) - bed.At(*target, 0, 31, 20));
        EXPECT_LT(contrast, 40) << chip.family;
    }
}

/// The chroma is left-sited, for which some GPUs use other programs. These must filter luma equally well.
TEST(ScalingBlit, DownscalingKeepsFineLumaDetail) {
    constexpr uint32_t kSize = 96, kSmaller = 64, kEdge = 8;
    const auto waveAt = [](float x, float y) { return 126 + 60 * std::sin(x * 1.2f + y / 2); };
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        PictureBed bed(chip);
        const OwnedSurface source = bed.MakeNv12(kSize, kSize),
                           target = bed.Make(kSmaller, kSmaller, SurfaceFormat::NV12);
        source->SetChromaSiting(ChromaSiting::Left);
        // A wave with a period of about five pixels, which become three and a half.
        for (uint32_t y = 0; y < kSize; ++y)
            for (uint32_t x = 0; x < kSize; ++x)
                bed.Row(*source, 0, y)[x] = std::byte(std::lround(waveAt(float(x) + 0.5f, float(y) + 0.5f)));
        ASSERT_EQ(ScalingBlit(bed.device)
                      .Scale(*target, *source, WholeRect(*target), WholeRect(*source), ScalerFilter::Taps88,
                             DownscaleStep::First),
                  Status::Ok);
        // Each pixel must have the wave's value at its position in the source, which is 1.5 times as large.
        double sum = 0;  // of the errors, which may be 1 on average
        for (uint32_t y = kEdge; y < kSmaller - kEdge; ++y)
            for (uint32_t x = kEdge; x < kSmaller - kEdge; ++x)
                sum += std::fabs(bed.At(*target, 0, x, y) -
                                 waveAt(1.5f * (float(x) + 0.5f), 1.5f * (float(y) + 0.5f)));
        constexpr uint32_t kCounted = kSmaller - 2 * kEdge;
        EXPECT_LT(sum / (kCounted * kCounted), 1) << chip.family;
    }
}

/// The source has left-sited chroma, which must not change the choice of luma's filter.
TEST(ScalingBlit, DownscalesWithTheRequestedFilter) {
    using enum ScalerFilter;
    PictureBed bed(sim::kChip130);
    const OwnedSurface source = bed.MakeNv12(96, 96), target = bed.Make(64, 64, SurfaceFormat::NV12);
    source->SetChromaSiting(ChromaSiting::Left);
    std::vector<uint32_t> programs;
    const ProgramWatch watch(bed.bed, [&](const RawProgram& got) { programs.push_back(got.Number()); });
    // The programs are numbers of the shaders that have these taps.
    for (const auto& [filter, program] :
         {std::pair{Taps22, 1172u}, {Taps44, 1171u}, {Taps84, 1170u}, {Adaptive, 1168u}}) {
        EXPECT_EQ(ScalingBlit(bed.device)
                      .Scale(*target, *source, WholeRect(*target), WholeRect(*source), filter,
                             DownscaleStep::First),
                  Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        EXPECT_TRUE(std::ranges::count(programs, program)) << program;
    }
}

/// Chroma grows by the same step from each sample to the next. In a picture of half the size, each sample
/// must have the value that the source has at its position.
TEST(ScalingBlit, DoesNotShiftChromaAtOddTargetPositions) {
    constexpr uint32_t kSize = 80, kStep = 5;                  // from one chroma sample to the next
    const SurfaceRect from{10, 10, 74, 74}, to{7, 9, 39, 41};  // half as large, at odd positions
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip141})
        for (const ScalerFilter filter : {ScalerFilter::None, ScalerFilter::Taps44, ScalerFilter::Adaptive}) {
            SCOPED_TRACE(testing::Message() << chip.family << ", " << static_cast<uint32_t>(filter));
            PictureBed bed(chip);
            const OwnedSurface source = bed.MakeNv12(kSize, kSize), target = bed.MakeNv12(kSize, kSize);
            for (uint32_t y = 0; y < kSize / 2; ++y)
                for (uint32_t x = 0; x < kSize / 2; ++x) {
                    bed.Row(*source, 1, y)[2 * x] = std::byte(20 + kStep * x);
                    bed.Row(*source, 1, y)[2 * x + 1] = std::byte(20 + kStep * y);
                }
            ASSERT_EQ(ScalingBlit(bed.device).Scale(*target, *source, to, from, filter), Status::Ok);
            // The centre of a chroma sample is between two pixels. Find that point in the source rectangle,
            // which is twice as large, and the chroma there.
            const auto wanted = [](uint32_t sample, float targetBegin, float sourceBegin) {
                const float pixel = sourceBegin + 2 * (static_cast<float>(2 * sample + 1) - targetBegin);
                return 20 + kStep * (pixel - 1) / 2;
            };
            // U grows to the right, V downwards.
            for (const uint32_t sample : {8u, 12u}) {
                EXPECT_NEAR(bed.At(*target, 1, 2 * sample, 12), wanted(sample, to.left, from.left), 1.1f);
                EXPECT_NEAR(bed.At(*target, 1, 25, sample), wanted(sample, to.top, from.top), 1.1f);
            }
        }
}

/// After a move by an odd number of pixels, other pixels share a chroma sample, so chroma must be resampled
/// even without scaling.
TEST(ScalingBlit, ResamplesChromaWhenPicturesMoveByOddPixels) {
    constexpr uint32_t kSize = 40;
    constexpr int kStep = 6;  // from one chroma sample to the next
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const auto& [left, top] : {std::pair{1.0f, 0.0f}, {0.0f, 3.0f}, {7.0f, 5.0f}}) {
            PictureBed bed(chip);
            const OwnedSurface source = bed.MakeNv12(kSize, kSize), target = bed.MakeNv12(60, 60);
            // U grows to the right, V downwards.
            for (uint32_t y = 0; y < kSize / 2; ++y)
                for (uint32_t x = 0; x < kSize / 2; ++x) {
                    bed.Row(*source, 1, y)[2 * x] = std::byte(20 + kStep * x);
                    bed.Row(*source, 1, y)[2 * x + 1] = std::byte(20 + kStep * y);
                }
            const SurfaceRect to{left, top, left + kSize, top + kSize};
            ASSERT_EQ(ScalingBlit(bed.device).ResampleChroma(*target, *source, to, WholeRect(*source)),
                      Status::Ok);
            // A move by so many pixels is one by half as many chroma samples.
            for (uint32_t i = 8; i < 16; ++i) {
                const auto wanted = [&](float begin) {
                    return 20 + kStep * (static_cast<float>(i) - begin / 2);
                };
                EXPECT_NEAR(bed.At(*target, 1, 2 * i, 12), wanted(left), 1) << chip.family;
                EXPECT_NEAR(bed.At(*target, 1, 25, i), wanted(top), 1) << chip.family;
            }
        }
}

/// Resampling must not let chroma from outside the source rectangle bleed in.
TEST(ScalingBlit, ResamplingIgnoresChromaOutsideTheSourceRectangle) {
    constexpr std::byte kInside{90}, kOutside{200};
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const SurfaceFormat format : {SurfaceFormat::NV12, SurfaceFormat::P010})
            for (const float begin : {0.0f, 1.0f}) {
                SCOPED_TRACE(testing::Message() << chip.family << ", " << static_cast<uint32_t>(format));
                PictureBed bed(chip);
                const OwnedSurface source = bed.MakeNv12(48, 40), target = bed.Make(32, 24, format);
                source->SetChromaSiting(ChromaSiting::TopLeft);  // another one than the target's
                // The source rectangle ends with pixel (31, 23), from where on chroma is `kOutside`.
                for (uint32_t y = 0; y < 20; ++y) {
                    std::ranges::fill(bed.Row(*source, 1, y), kOutside);
                    if (y < 12) std::ranges::fill(bed.Row(*source, 1, y).first(32), kInside);
                }
                const SurfaceRect part{begin, begin, 32, 24}, to{0, 0, 32 - begin, 24 - begin};
                ASSERT_EQ(ScalingBlit(bed.device).ResampleChroma(*target, *source, to, part), Status::Ok);
                const auto byteOf = [&](uint32_t column) {  // the upper byte
                    return format == SurfaceFormat::P010 ? 4 * column + 1 : 2 * column;
                };
                // The target has 16 x 12 chroma samples. If its rectangle has odd sizes, only half of the
                // last ones belongs to it, so those before them are checked.
                const uint32_t skipped = begin == 0 ? 0 : 1;
                const int inside = std::to_integer<int>(kInside);
                EXPECT_NEAR(bed.At(*target, 1, byteOf(15 - skipped), 5), inside, 1) << "last column";
                EXPECT_NEAR(bed.At(*target, 1, byteOf(5), 11 - skipped), inside, 1) << "last line";
            }
}

/// The chroma plane of an odd size has more than half as many samples as luma. That must not shift or widen
/// the chroma that is drawn.
TEST(ScalingBlit, DrawsOnlyTheTargetRectangleOfOddSizedPictures) {
    constexpr uint32_t kWidth = 125, kHeight = 97;
    constexpr std::byte kOther{3};
    const SurfaceRect from{19, 6, 77, 70}, to{82, 53, 122, 91};
    const float stepX = (from.right - from.left) / (to.right - to.left),
                stepY = (from.bottom - from.top) / (to.bottom - to.top);
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const bool usesScalingBlit : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << chip.family << (usesScalingBlit ? ", ScalingBlit" : ", BlitSurface"));
            PictureBed bed(chip);
            const OwnedSurface source = bed.MakeNv12(101, 83),
                               target = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
            // Mark the target's chroma, which must stay outside of the rectangle.
            for (uint32_t y = 0; y < kHeight / 2; ++y) std::ranges::fill(bed.Row(*target, 1, y), kOther);
            // Two functions scale to a rectangle, and both must meet the same conditions.
            const Status status = usesScalingBlit
                                      ? ScalingBlit(bed.device).Scale(*target, *source, to, from)
                                      : BlitSurface(*target, *source, to, from, {.fourTaps = true});
            ASSERT_EQ(status, Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            for (uint32_t y = 0; y < kHeight / 2; ++y)
                for (uint32_t x = 0; x < kWidth / 2; ++x) {
                    // The centre of the chroma sample, in pixels of the target.
                    const float column = static_cast<float>(2 * x + 1), line = static_cast<float>(2 * y + 1);
                    const bool isOutside =
                        column < to.left || column > to.right || line < to.top || line > to.bottom;
                    const std::byte shown = bed.Row(*target, 1, y)[2 * x];
                    if (isOutside) {
                        ASSERT_EQ(shown, kOther) << x << ' ' << y;
                    } else if (x > 44 && x < 57 && y > 29 && y < 42) {  // away from the rectangle's edges
                        const float wanted =
                            PictureBed::WaveAt(1, from.left + (column - to.left) * stepX - 0.5f,
                                               from.top + (line - to.top) * stepY - 0.5f);
                        ASSERT_NEAR(std::to_integer<int>(shown), wanted, 8) << x << ' ' << y;
                    }
                }
        }
}

/// Half of the last chroma sample belongs to an odd source rectangle, and must be read, but none after it.
TEST(ScalingBlit, ReadsTheLastChromaSampleOfOddSourceRectangles) {
    constexpr uint32_t kLast = 15;
    constexpr int kInside = 100, kAtEnd = 200, kOutside = 0;
    const SurfaceRect part{0, 0, 2 * kLast + 1, 2 * kLast + 1};
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const ScalerFilter filter : {ScalerFilter::None, ScalerFilter::Taps22, ScalerFilter::Taps88}) {
            SCOPED_TRACE(testing::Message() << chip.family << ", " << static_cast<uint32_t>(filter));
            PictureBed bed(chip);
            const OwnedSurface source = bed.MakeNv12(64, 64), target = bed.Make(62, 62, SurfaceFormat::NV12);
            for (uint32_t y = 0; y < 32; ++y)
                for (uint32_t x = 0; x < 64; ++x) {
                    const uint32_t place = std::max(x / 2, y);  // the further one of column and line
                    bed.Row(*source, 1, y)[x] = std::byte(place < kLast    ? kInside
                                                          : place == kLast ? kAtEnd
                                                                           : kOutside);
                }
            ASSERT_EQ(ScalingBlit(bed.device).Scale(*target, *source, WholeRect(*target), part, filter),
                      Status::Ok);
            // The target is twice as large, so its last sample lies about three quarters of the way from the
            // source's last but one (100) to its last one (200).
            constexpr int kMixed = 176;
            EXPECT_NEAR(bed.At(*target, 1, 60, 9), kMixed, 3) << "last column";
            EXPECT_NEAR(bed.At(*target, 1, 20, 30), kMixed, 3) << "last line";
        }
}

/// Pixels to the right of the source rectangle or below it must not bleed in.
TEST(ScalingBlit, ComputeKernelsReadOnlyTheSourceRectangle) {
    constexpr std::byte kInside{90}, kOutside{200};
    const SurfaceRect part{0, 0, 32, 24};
    const CscMatrix grey(ColorConversion::Bt601ToStudioRgb, {.saturation = 0});
    enum Way { ByTaps, Directional, Converted };
    for (const auto& [way, chip] :
         {std::pair{ByTaps, sim::kChip130}, {Directional, sim::kChip130}, {Converted, sim::kChip143}}) {
        SCOPED_TRACE(way == ByTaps        ? "PolyphaseScaler"
                     : way == Directional ? "DirectionalScaler"
                                          : "ConvertToRgb");
        PictureBed bed(chip);
        const OwnedSurface source = bed.Make(48, 40, SurfaceFormat::NV12),
                           target = bed.Make(64, 48,
                                             way == ByTaps ? SurfaceFormat::NV12 : SurfaceFormat::XRGB8888);
        for (const size_t plane : {0u, 1u})
            for (uint32_t y = 0; y < 40u >> plane; ++y) {
                std::ranges::fill(bed.Row(*source, plane, y), kOutside);
                if (y < 24u >> plane) std::ranges::fill(bed.Row(*source, plane, y).first(32), kInside);
            }
        // Enlarge the source rectangle to the whole target in one of three ways. Each byte must get the value
        // from inside the rectangle, also in RGB, as `grey` copies luma to all components.
        const SurfaceRect all = WholeRect(*target);
        PolyphaseScaler taps(bed.device);
        Status status = Status::Failed;
        if (way == ByTaps) {
            status = taps.ScaleByKernel(*target, *source, all, part, /*plane=*/0);
            EXPECT_EQ(taps.ScaleByKernel(*target, *source, all, part, /*plane=*/1), Status::Ok);
        } else if (way == Directional) {
            status = DirectionalScaler(bed.device).Scale(*target, *source, all, part, grey);
        } else {
            status = ConvertToRgb(*target, *source, all, part, {.matrix = &grey});
        }
        ASSERT_EQ(status, Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        for (uint32_t y = 0; y < 48; ++y) {
            const auto row = bed.Row(*target, 0, y);
            const uint32_t bytes = way == ByTaps ? 1 : 4;  // of a pixel
            for (uint32_t x = 0; x < 64; ++x) ASSERT_EQ(row[bytes * x], kInside) << x << ' ' << y;
            if (way == ByTaps) {
                ASSERT_EQ(std::ranges::count(bed.Row(*target, 1, y / 2).first(64), kInside), 64) << y;
            }
        }
    }
}

TEST(DirectionalScaler, EnlargesVideoTwofoldToRgb) {
    const CscMatrix grey(ColorConversion::Bt601ToStudioRgb, {.saturation = 0});
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip141}) {
        PictureBed bed(chip);
        DirectionalScaler scaler(bed.device);
        const OwnedSurface source = bed.MakeNv12(128, 64);
        const OwnedSurface target = bed.Make(300, 160, SurfaceFormat::XRGB8888);
        constexpr SurfaceRect kTo{10, 20, 266, 148};  // twice the source
        EXPECT_EQ(scaler.Scale(*target, *source, kTo, WholeRect(*source), grey), Status::Ok);
        for (const uint32_t x : {40u, 41u, 120u, 221u})
            for (const uint32_t y : {31u, 80u, 130u}) {
                // The target rectangle begins at (10, 20), so the centre of pixel x is x - 9.5 pixels inside.
                const float wanted = PictureBed::WaveAt(0, (static_cast<float>(x) - 9.5f) / 2 - 0.5f,
                                                        (static_cast<float>(y) - 19.5f) / 2 - 0.5f);
                for (const uint32_t byte : {0u, 1u, 2u})
                    EXPECT_NEAR(bed.At(*target, 0, 4 * x + byte, y), wanted, 2);
            }
        EXPECT_EQ(bed.At(*target, 0, 4 * 9, 80), 0) << "wrote left of the target rectangle";
        EXPECT_EQ(bed.At(*target, 0, 4 * 266, 80), 0) << "wrote right of the target rectangle";
    }
    // Newer GPUs have no such program.
    PictureBed bed(sim::kChip143);
    const OwnedSurface source = bed.MakeNv12(128, 64), target = bed.Make(256, 128, SurfaceFormat::XRGB8888);
    EXPECT_EQ(
        DirectionalScaler(bed.device).Scale(*target, *source, WholeRect(*target), WholeRect(*source), grey),
        Status::NotSupported);
}

/// The source has black lines below the part that is shown. They must not bleed in.
TEST(DirectionalScaler, EnlargesLumaAndChromaTwofold) {
    PictureBed bed(sim::kChip130);
    DirectionalScaler scaler(bed.device);
    const OwnedSurface source = bed.MakeNv12(128, 72), target = bed.Make(256, 128, SurfaceFormat::NV12);
    for (uint32_t y = 64; y < 72; ++y) std::ranges::fill(bed.Row(*source, 0, y), std::byte{});
    const SurfaceRect shown{0, 0, 128, 64};
    EXPECT_EQ(scaler.Scale(*target, *source, WholeRect(*target), shown, CscMatrix()), Status::Ok);
    constexpr float kLeastPsnr = 45, kLeastChromaPsnr = 40;  // in dB
    EXPECT_GT(bed.Quality(*target, shown), kLeastPsnr);
    EXPECT_GT(bed.Quality(*target, shown, /*plane=*/1), kLeastChromaPsnr);
    // Pixel (100, 124) shows the point (49.75, 61.75) of the source: (100 + 0.5) / 2 - 0.5.
    EXPECT_NEAR(bed.At(*target, 0, 100, 124), PictureBed::WaveAt(0, 49.75f, 61.75f), 2);

    // An odd number of lines, which is half of one in the source, must not shift the picture.
    const OwnedSurface cut = bed.Make(256, 127, SurfaceFormat::NV12);
    EXPECT_EQ(scaler.Scale(*cut, *source, WholeRect(*cut), {0, 0, 128, 63.5f}, CscMatrix()), Status::Ok);
    // Its last line, 126, shows line 62.75 of the source. At the edge, the result is less exact.
    EXPECT_NEAR(bed.At(*cut, 0, 100, 126), PictureBed::WaveAt(0, 49.75f, 62.75f), 4);
}

TEST(ScalingBlit, ScalesVideoAndRgbToRgbOnEveryGpu) {
    const CscMatrix grey(ColorConversion::Bt601ToStudioRgb, {.saturation = 0});
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(chip.family);
        PictureBed bed(chip);
        ScalingBlit scaler(bed.device);
        const OwnedSurface source = bed.MakeNv12(96, 64);
        // Enlarge a video by half. Without saturation, all components of RGB have the luma's value, which is
        // that of the wave.
        for (const auto filter : {ScalerFilter::None, ScalerFilter::Taps84}) {
            const OwnedSurface target = bed.Make(144, 96, SurfaceFormat::ARGB8888);
            EXPECT_EQ(
                scaler.ScaleToRgb(*target, *source, WholeRect(*target), WholeRect(*source), grey, filter),
                Status::Ok);
            for (const uint32_t x : {20u, 77u, 120u})
                EXPECT_NEAR(
                    bed.At(*target, 0, 4 * x + 1, 50),
                    PictureBed::WaveAt(0, (static_cast<float>(x) + 0.5f) / 1.5f - 0.5f, 50.5f / 1.5f - 0.5f),
                    2);
        }
        // Downscale RGB of a single colour.
        const OwnedSurface rgb = bed.Make(96, 64, SurfaceFormat::XRGB8888),
                           small = bed.Make(48, 32, SurfaceFormat::XRGB8888);
        for (uint32_t y = 0; y < 64; ++y) std::ranges::fill(bed.Row(*rgb, 0, y), std::byte{99});
        EXPECT_EQ(scaler.Scale(*small, *rgb, WholeRect(*small), WholeRect(*rgb)), Status::Ok);
        EXPECT_EQ(bed.At(*small, 0, 101, 20), 99);  // green of pixel 25
        // It can't convert RGB to video.
        EXPECT_EQ(scaler.Scale(*source, *rgb, WholeRect(*small), WholeRect(*rgb)), Status::Failed);
    }
}

/// YUY2 stores pixels in pairs, and the last pair of an odd width is half empty. That must not shift the
/// pixels before it.
TEST(ScalingBlit, UnpacksOddSizedYuy2WithoutShiftingPixels) {
    constexpr uint32_t kWidth = 63, kHeight = 33;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142}) {
        SCOPED_TRACE(chip.family);
        PictureBed bed(chip);
        const OwnedSurface packed = bed.Make(kWidth, kHeight, SurfaceFormat::YUY2),
                           planes = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
        const auto lumaAt = [](uint32_t x, uint32_t y) { return (x * 37 + y * 59) % 256; };
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x) {
                bed.Row(*packed, 0, y)[2 * x] = std::byte(lumaAt(x, y));
                bed.Row(*packed, 0, y)[2 * x + 1] = std::byte(y / 2 * 15);  // chroma
            }
        const SurfaceRect all = WholeRect(*packed);
        ASSERT_EQ(ConvertPackedToNv12(*FindPlane(*planes, 0), *FindPlane(*planes, 1), *FindPlane(*packed, 0),
                                      all, all),
                  Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x)
                ASSERT_EQ(std::to_integer<uint32_t>(bed.Row(*planes, 0, y)[x]), lumaAt(x, y))
                    << x << ", " << y;
        // Two lines of the packed video have the same chroma, so their mean has it, too.
        for (uint32_t y = 0; y < kHeight / 2; ++y)
            ASSERT_EQ(std::to_integer<uint32_t>(bed.Row(*planes, 1, y)[0]), y * 15) << "line " << y;
    }
}

}  // namespace
}  // namespace mmd::scaling_blit_test
