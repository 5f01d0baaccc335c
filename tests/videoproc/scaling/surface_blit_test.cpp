#include "videoproc/scaling/surface_blit.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <numbers>
#include <tuple>

#include "frontend/d3d11/dxx_device.h"
#include "gpu/picture_flags.h"
#include "videoproc/common/filter_weights.h"
#include "videoproc/passes/packed_video.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/blit_bed.h"
#include "videoproc/scaling/rgb_conversion.h"

namespace mmd::surface_blit_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

using enum SurfaceFormat;

constexpr uint32_t kWidth = BlitBed::kWidth, kHeight = BlitBed::kHeight;

TEST(SurfaceBlit, RgbSurvivesConversionToYuvAndBack) {
    constexpr std::array kColor{30, 60, 200, 255};  // blue, green, red, alpha
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip142, sim::kChip143})
        for (const auto& [width, height, format] : {std::tuple{kWidth, kHeight, NV12},
                                                    {1280u, 720u, NV12},
                                                    {kWidth, kHeight, P010},
                                                    {1280u, 720u, P010}}) {
            SCOPED_TRACE(testing::Message()
                         << chip.family << ", " << width << ", " << static_cast<uint32_t>(format));
            BlitBed bed(chip);
            const OwnedSurface rgb = bed.Make(width, height, ARGB8888),
                               video = bed.Make(width, height, format);
            for (uint32_t y = 0; y < height; ++y) {
                const auto row = bed.Row(*rgb, 0, y);
                for (size_t i = 0; i < row.size(); ++i) row[i] = std::byte(kColor[i % 4]);
            }
            ASSERT_EQ(BlitSurface(*video, *rgb), Status::Ok);
            ASSERT_EQ(BlitSurface(*rgb, *video), Status::Ok);
            const auto shown = bed.MiddleOf(*rgb);
            for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(shown[i], kColor[i], 3) << i;
        }
}

/// Four pixels of NV12 share a chroma sample, and the target rectangle may cover only some of them. The
/// sample then changes if the rectangle covers the last of the four.
TEST(SurfaceBlit, ConvertsRgbToNv12AtOddPositions) {
    constexpr int kOld = 7, kSide = 24;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip142, sim::kChip143}) {
        BlitBed bed(chip);
        const OwnedSurface rgb = bed.Make(kSide, kSide, XRGB8888);
        const auto greyAt = [](int x, int y) { return (x * 37 + y * 59) % 256; };
        for (int y = 0; y < kSide; ++y)
            for (int x = 0; x < 4 * kSide; ++x)
                bed.Row(*rgb, 0, static_cast<uint32_t>(y))[static_cast<size_t>(x)] =
                    std::byte(greyAt(x / 4, y));
        // Even and odd edges, and rectangles of a single column and a single line.
        for (const auto& [left, top, right, bottom] :
             {std::array{4, 6, 20, 16}, {5, 7, 20, 16}, {4, 6, 19, 15}, {3, 5, 4, 12}, {9, 8, 12, 9}}) {
            SCOPED_TRACE(testing::Message() << chip.family << ": " << left << ", " << top);
            const OwnedSurface video = bed.MakePlain(NV12, {kOld, kOld, kOld}, kSide, kSide);
            const auto whole = [](int value) { return static_cast<float>(value); };
            const SurfaceRect to{whole(left), whole(top), whole(right), whole(bottom)};
            // The source rectangle has the same size, and begins at (1, 2).
            ASSERT_EQ(BlitSurface(*video, *rgb, to, {1, 2, 1 + to.right - to.left, 2 + to.bottom - to.top}),
                      Status::Ok);
            const auto isInside = [&](int x, int y) {
                return x >= left && x < right && y >= top && y < bottom;
            };
            for (int y = 0; y < kSide; ++y)
                for (int x = 0; x < kSide; ++x) {
                    const auto column = static_cast<uint32_t>(x), row = static_cast<uint32_t>(y);
                    // Video has luma from 16 to 235.
                    const float luma = 16 + whole(greyAt(x - left + 1, y - top + 2)) * 219 / 255;
                    ASSERT_NEAR(bed.At(*video, 0, column, row), isInside(x, y) ? luma : whole(kOld), 1)
                        << x << ", " << y;
                    if (y % 2 != 0) continue;
                    // (x | 1, y | 1) is the last of the four pixels. The picture is grey: its chroma is 128.
                    ASSERT_NEAR(bed.At(*video, 1, column, row / 2), isInside(x | 1, y | 1) ? 128 : kOld, 1)
                        << x << ", " << y;
                }
        }
    }
}

/// The colours must depend neither on the bit depth nor on the shaders in use.
TEST(SurfaceBlit, ShowsEqualColorsForEightAndTenBitVideo) {
    constexpr int kLuma = 190, kGrey = 203;  // in full range, (190 - 16) * 255 / 219
    const auto fill = [](BlitBed& bed, VideoSurface& picture) {
        const bool isDeep = picture.GetFormat() == P010;
        for (size_t plane = 0; plane < 2; ++plane)
            for (uint32_t y = 0; y < kHeight >> plane; ++y) {
                const auto row = bed.Row(picture, plane, y);
                for (size_t i = 0; i < row.size(); ++i)
                    // Ten-bit samples have their upper eight bits in the second byte.
                    row[i] = std::byte(isDeep && i % 2 == 0 ? 0 : plane == 0 ? kLuma : 128);
            }
    };
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142, sim::kChip143})
        for (const SurfaceFormat format : {NV12, P010}) {
            SCOPED_TRACE(testing::Message() << chip.family << ", " << static_cast<int>(format));
            BlitBed bed(chip);
            const OwnedSurface source = bed.Make(kWidth, kHeight, format);
            fill(bed, *source);
            for (const ColorConversion conversion :
                 {ColorConversion::Bt601ToRgb, ColorConversion::Bt2020ToRgb}) {
                const CscMatrix matrix(conversion);
                const OwnedSurface rgb = bed.Make(2 * kWidth, kHeight, XRGB8888);
                const SurfaceRect all = WholeRect(*rgb), part = WholeRect(*source);
                for (const ScalerFilter filter : {ScalerFilter::None, ScalerFilter::Taps44}) {
                    ASSERT_EQ(ScalingBlit(bed.device).ScaleToRgb(*rgb, *source, all, part, matrix, filter),
                              Status::Ok);
                    // Blue, green and red of pixel 10.
                    for (const uint32_t byte : {40u, 41u, 42u}) EXPECT_EQ(bed.At(*rgb, 0, byte, 9), kGrey);
                }
                ASSERT_EQ(BlitSurface(*rgb, *source, part, part, {.matrix = &matrix}), Status::Ok);
                for (const uint32_t byte : {40u, 41u, 42u}) EXPECT_EQ(bed.At(*rgb, 0, byte, 9), kGrey);
            }
            // Enlarge the video to both bit depths.
            const OwnedSurface deep = bed.Make(2 * kWidth, kHeight, P010),
                               shallow = bed.Make(2 * kWidth, kHeight, NV12);
            ASSERT_EQ(BlitSurface(*deep, *source, {.fourTaps = true}), Status::Ok);
            EXPECT_EQ(bed.At(*deep, 0, 20, 9), 0);  // the lower byte of a ten-bit sample
            EXPECT_EQ(bed.At(*deep, 0, 21, 9), kLuma);
            ASSERT_EQ(BlitSurface(*shallow, *source, {.fourTaps = true}), Status::Ok);
            EXPECT_EQ(bed.At(*shallow, 0, 20, 9), kLuma);
        }
}

/// Values may be rounded either way, but equally for all three components. One pixel in a thousand may
/// differ.
TEST(SurfaceBlit, GreyVideoStaysGreyWhenScaledToRgb) {
    // The number of pixels whose components differ.
    const auto countColored = [](BlitBed& bed, const VideoSurface& rgb) {
        uint32_t colored = 0;
        for (uint32_t y = 0; y < rgb.GetHeight(); ++y)
            for (uint32_t x = 0; x < rgb.GetWidth(); ++x) {
                const auto at = [&](uint32_t part) { return bed.At(rgb, 0, 4 * x + part, y); };
                colored += at(0) != at(1) || at(1) != at(2);
            }
        return colored;
    };
    using enum ColorConversion;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143}) {
        BlitBed bed(chip);
        const OwnedSurface video = bed.MakePlain(NV12, {0, 128, 128});
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x)
                bed.Row(*video, 0, y)[x] = std::byte(30 + (x * 37 + y * 59) % 190);
        for (const ColorConversion conversion : {FullBt601ToRgb, Bt601ToRgb, FullBt709ToRgb, Bt709ToRgb})
            for (const uint32_t width : {3 * kWidth / 2, 2 * kWidth}) {
                const OwnedSurface rgb = bed.Make(width, 2 * kHeight, XRGB8888);
                const CscMatrix matrix(conversion);
                ASSERT_EQ(BlitSurface(*rgb, *video, {.matrix = &matrix}), Status::Ok);
                const uint32_t pixels = width * 2 * kHeight;
                EXPECT_LE(countColored(bed, *rgb), pixels / 1000)
                    << chip.family << ", " << static_cast<int>(conversion) << ", " << width;
            }
    }
}

/// U grows to the right. If it is sited at the left pixels instead of in the middle, each pixel gets a larger
/// U, by the growth over half a pixel.
TEST(SurfaceBlit, ShiftsChromaByItsSitingWhenConvertingToRgb) {
    constexpr uint32_t kStep = 6;                // how much U grows from one chroma sample to the next
    constexpr double kBlue = 2.017 * kStep / 2;  // how much blue grows from one pixel to the next (BT.601)
    std::array<int, 3> blues{};                  // of the first GPU, by scale; all must show the same blue
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142, sim::kChip143})
        for (const uint32_t scale : {1u, 2u}) {
            SCOPED_TRACE(testing::Message() << chip.family << ", " << scale);
            BlitBed bed(chip);
            const OwnedSurface video = bed.MakePlain(NV12, {100, 0, 128}),
                               rgb = bed.Make(scale * kWidth, scale * kHeight, XRGB8888);
            for (uint32_t y = 0; y < kHeight / 2; ++y)
                for (uint32_t x = 0; x < kWidth / 2; ++x)
                    bed.Row(*video, 1, y)[2 * x] = std::byte(80 + kStep * (x % 16));
            OwnedSurface weights;
            ASSERT_EQ(WriteCubicWeights(bed.device, weights), Status::Ok);
            const auto blueOf = [&](ChromaSiting siting) {
                video->SetChromaSiting(siting);
                EXPECT_EQ(ConvertToRgb(*rgb, *video, WholeRect(*rgb), WholeRect(*video),
                                       {.fourTaps = scale != 1, .weights = weights.get()}),
                          Status::Ok);
                return bed.At(*rgb, 0, 4 * scale * 15, scale * 10);  // where pixel (15, 10) is shown
            };
            const int blue = blueOf(ChromaSiting::Middle);
            EXPECT_NEAR(blueOf(ChromaSiting::Left) - blue, kBlue / 2, 1);
            if (blues[scale] == 0) blues[scale] = blue;
            EXPECT_NEAR(blue, blues[scale], 1);
        }
}

/// Most shaders read chroma as if it were sited in the centre of its pixels. An error of half a pixel would
/// change colours by up to 13.
TEST(SurfaceBlit, DoesNotShiftLeftSitedChromaWhenScalingToRgb) {
    using enum ScalerFilter;
    constexpr float kWave = 24, kMost = 50;  // length of the wave that U has, in pixels, and its amplitude
    constexpr float kGrey = 1.164f * (100 - 16), kBlue = 2.017f;  // by BT.601: RGB of luma 100, blue by U
    const auto waveAt = [](float x) { return kMost * std::sin(2 * std::numbers::pi_v<float> * x / kWave); };
    const CscMatrix matrix(ColorConversion::Bt601ToRgb);
    const auto check = [&](BlitBed& bed, VideoSurface& video, uint32_t width, ScalerFilter filter) {
        const OwnedSurface rgb = bed.Make(width, kHeight, XRGB8888);
        const SurfaceRect to = WholeRect(*rgb), from = WholeRect(video);
        OwnedSurface weights;
        ASSERT_EQ(WriteCubicWeights(bed.device, weights), Status::Ok);
        const BlitOptions options{.fourTaps = width != kWidth, .weights = weights.get(), .matrix = &matrix};
        ASSERT_EQ(filter == None
                      ? ConvertToRgb(*rgb, video, to, from, options)
                      : PolyphaseScaler(bed.device).ScaleToRgb(*rgb, video, to, from, filter, matrix),
                  Status::Ok);
        const float step = static_cast<float>(kWidth) / static_cast<float>(width);
        // Blue has to follow the wave at the point of the source that each pixel shows.
        for (uint32_t x = 4; x < width - 4; ++x) {
            const float place = (static_cast<float>(x) + 0.5f) * step - 0.5f;
            constexpr float kMostError = 9;
            ASSERT_NEAR(bed.At(*rgb, 0, 4 * x, 9), kGrey + kBlue * waveAt(place), kMostError) << x;
        }
    };
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const auto& [format, bytes] : {std::pair{NV12, 1u}, {P010, 2u}}) {
            BlitBed bed(chip);
            const OwnedSurface video = bed.Make(kWidth, kHeight, format);
            for (uint32_t y = 0; y < kHeight; ++y)
                for (uint32_t x = 0; x < kWidth; ++x) {
                    const float color = 128 + (x % 2 == 0 ? waveAt(static_cast<float>(x)) : 0);
                    // Ten-bit samples have their upper eight bits in the second byte.
                    bed.Row(*video, 0, y)[bytes * (x + 1) - 1] = std::byte{100};
                    bed.Row(*video, 1, y / 2)[bytes * (x + 1) - 1] = std::byte(std::lround(color));
                }
            video->SetChromaSiting(ChromaSiting::Left);
            for (const uint32_t width : {kWidth, kWidth * 3 / 2, kWidth / 2})
                for (const ScalerFilter filter : {None, Taps22, Taps44, Taps88, Adaptive}) {
                    SCOPED_TRACE(testing::Message() << chip.family << ", " << bytes << " bytes, " << width
                                                    << ", " << static_cast<uint32_t>(filter));
                    check(bed, *video, width, filter);
                }
        }
}

/// YUY2 has chroma for each line, NV12 for every two lines: of the frame, or of the same field if it is
/// interlaced. Each NV12 sample must be the mean of the YUY2 lines around its position.
TEST(SurfaceBlit, DoesNotShiftChromaWhenUnpackingYuy2ToNv12) {
    constexpr uint32_t kStep = 6;
    struct Part {
        PlaneRole role;        ///< the frame or a field
        FrameLines lines;      ///< which lines of the frame that has
        uint32_t first, step;  ///< which chroma lines of the frame it has
    };
    constexpr Part kParts[] = {{PlaneRole::Frame, FrameLines::All, 0, 1},
                               {PlaneRole::TopField, FrameLines::Even, 0, 2},
                               {PlaneRole::BottomField, FrameLines::Odd, 1, 2}};
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142, sim::kChip143})
        for (const auto& [role, lines, first, step] : kParts) {
            BlitBed bed(chip);
            const OwnedSurface packed = bed.MakePlain(YUY2, {100, 0, 128}),
                               planes = bed.MakePlain(NV12, {0, 0, 0});
            for (uint32_t y = 0; y < kHeight; ++y)
                for (uint32_t x = 0; x < kWidth / 2; ++x)
                    bed.Row(*packed, 0, y)[4 * x + 1] = std::byte(kStep * y);
            const SurfaceView& to = *planes->GetPlane(role);
            const HwSurface &luma = *to.GetPlaneResource(0), &chroma = *to.GetPlaneResource(1);
            const SurfaceRect all{0, 0, static_cast<float>(luma.width), static_cast<float>(luma.height)};
            ASSERT_EQ(ConvertPackedToNv12(luma, chroma, *packed->GetPlane(role)->GetPlaneResource(0), all,
                                          all, lines),
                      Status::Ok);
            // U of a YUY2 line is kStep times the line's number. An NV12 sample of a frame lies between the
            // lines 2 * y and 2 * y + 1. Those of a field must have the chroma of the same point.
            for (uint32_t y = first + 2; y < kHeight / 2 - 2; y += step)
                EXPECT_NEAR(bed.At(*planes, 1, 20, y), kStep * (2 * y + 0.5), 1)
                    << chip.family << ", " << static_cast<uint32_t>(lines) << ", line " << y;
        }
}

/// Converts a picture of a single colour, unscaled and at twice its width, and compares four bytes of each
/// plane.
TEST(SurfaceBlit, ConvertsBetweenAllFormatsOnEveryGpu) {
    constexpr std::array<int, 3> kColor{120, 90, 200};
    const auto& [y, u, v] = kColor;
    // The same colour in RGB.
    const auto rgb = CscMatrix(ColorConversion::Bt601ToRgb).ConvertPacked(0xFF000000u | y << 16 | u << 8 | v);
    const std::array blueFirst{static_cast<int>(rgb & 255), static_cast<int>(rgb >> 8 & 255),
                               static_cast<int>(rgb >> 16 & 255), 255};
    struct Case {
        SurfaceFormat from, to;
        std::array<int, 4> first;     ///< bytes of the first plane
        std::array<int, 4> second{};  ///< and of the second one; zeros: there is none
        bool needsDraw = false;       ///< newer GPUs leave it to the host
    };
    const Case cases[] = {
        {NV12, XRGB8888, blueFirst},
        {YUY2, ARGB8888, blueFirst},
        {UYVY, XRGB8888, blueFirst, {}, /*needsDraw=*/true},
        {YV12, XRGB8888, blueFirst, {}, /*needsDraw=*/true},
        {NV12, YUY2, {y, u, y, v}},
        {NV12, UYVY, {u, y, v, y}, {}, /*needsDraw=*/true},
        {YUY2, UYVY, {u, y, v, y}, {}, /*needsDraw=*/true},
        {NV12, YV12, {y, y, y, y}, {v, v, v, v}, /*needsDraw=*/true},
        {NV12, AYUV8888, {v, u, y, 255}},
        {YUY2, AYUV8888, {v, u, y, 255}},
        {UYVY, AYUV8888, {v, u, y, 255}, {}, /*needsDraw=*/true},
        {YV12, AYUV8888, {v, u, y, 255}, {}, /*needsDraw=*/true},
        {NV12, NV12, {y, y, y, y}, {u, v, u, v}},
        {ARGB8888, NV12, {119, 119, 119, 119}, {128, 128, 128, 128}},  // from a grey of 120 in full range
    };
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        BlitBed bed(chip);
        for (const auto& [from, to, first, second, needsDraw] : cases) {
            if (needsDraw && chip.family >= kFirstKernelOnlyFamily) continue;
            SCOPED_TRACE(testing::Message() << chip.family << ": " << static_cast<uint32_t>(from) << " to "
                                            << static_cast<uint32_t>(to));
            const OwnedSurface source = bed.MakePlain(from, kColor);
            for (const uint32_t width : {kWidth, 2 * kWidth}) {
                const OwnedSurface target = bed.Make(width, width / 2, to);
                EXPECT_EQ(BlitSurface(*target, *source), Status::Ok);
                const auto got = bed.MiddleOf(*target);
                for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(got[i], first[i], 1);
                if (second != std::array<int, 4>{}) {
                    EXPECT_EQ(bed.MiddleOf(*target, /*plane=*/1), second);
                }
            }
        }
    }
}

TEST(SurfaceBlit, ScalesNv12AccuratelyWithTwoAndFourTaps) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        BlitBed bed(chip);
        const OwnedSurface source = bed.MakeNv12(192, 128);
        // Half the size, unscaled, one and a half times the size, and an uneven ratio.
        for (const auto& [width, height] : {std::pair{96u, 64u}, {192u, 128u}, {288u, 192u}, {138u, 90u}})
            for (const bool fourTaps : {false, true}) {
                SCOPED_TRACE(testing::Message() << chip.family << ' ' << width << ' ' << fourTaps);
                const OwnedSurface target = bed.Make(width, height, NV12);
                EXPECT_EQ(BlitSurface(*target, *source, {.fourTaps = fourTaps}), Status::Ok);
                // In dB. Rounding to eight bits alone leaves 59.
                constexpr float kLeastPsnr = 42, kLeastPsnrUnscaled = 58;
                EXPECT_GT(bed.Quality(*target, WholeRect(*source)),
                          width == 192 ? kLeastPsnrUnscaled : kLeastPsnr);
                EXPECT_GT(bed.Quality(*target, WholeRect(*source), /*plane=*/1), kLeastPsnr);
            }
    }
}

/// Without memory for tables of weights, the filters built into the GPU's samplers scale. These are sharper
/// than the usual bilinear filter.
TEST(SurfaceBlit, ScalesAccuratelyIfWeightTablesCannotBeAllocated) {
    const CscMatrix grey(ColorConversion::Bt601ToStudioRgb, {.saturation = 0});
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip142}) {
        SCOPED_TRACE(chip.family);
        BlitBed bed(chip);
        const OwnedSurface video = bed.MakeNv12(96, 64), rgb = bed.Make(96, 64, ARGB8888),
                           large = bed.Make(192, 128, ARGB8888), largeVideo = bed.Make(192, 128, NV12);
        const SurfaceRect all = WholeRect(*video), to = WholeRect(*large);
        // The largest difference between the picture, which is enlarged twofold, and the exact one.
        const auto errorOf = [&](const VideoSurface& picture) {
            float most = 0;
            for (uint32_t y = 10; y < 118; y += 9)
                for (uint32_t x = 10; x < 182; x += 7) {
                    const float wanted = PictureBed::WaveAt(0, (static_cast<float>(x) + 0.5f) / 2 - 0.5f,
                                                            (static_cast<float>(y) + 0.5f) / 2 - 0.5f);
                    const uint32_t byte = picture.GetFormat() == NV12 ? x : 4 * x + 1;
                    most =
                        std::max(most, std::fabs(static_cast<float>(bed.At(picture, 0, byte, y)) - wanted));
                }
            return most;
        };
        // From a video to RGB: first with the bilinear filter, then with four taps.
        EXPECT_EQ(ConvertToRgb(*large, *video, to, all, {.matrix = &grey, .gamma = 1}), Status::Ok);
        const float plain = errorOf(*large);
        EXPECT_EQ(ConvertToRgb(*large, *video, to, all, {.fourTaps = true, .matrix = &grey, .gamma = 1}),
                  Status::Ok);
        EXPECT_NE(errorOf(*large), plain);
        EXPECT_LT(errorOf(*large), 2);
        // From plane to plane, as when the surface for weights can't be created.
        bed.bed.faults.Fail(sim::Callback::CreateResource);
        EXPECT_EQ(ScalingBlit(bed.device).Scale(*largeVideo, *video, to, all), Status::Ok);
        EXPECT_LT(errorOf(*largeVideo), 2);
        // From RGB to RGB, whose alpha fades out at the edges.
        EXPECT_EQ(ConvertToRgb(*rgb, *video, all, all, {.matrix = &grey, .gamma = 1}), Status::Ok);
        bed.bed.faults.Fail(sim::Callback::CreateResource);
        EXPECT_EQ(ScalingBlit(bed.device).Scale(*large, *rgb, to, all), Status::Ok);
        EXPECT_LT(errorOf(*large), 2);
        constexpr uint32_t kAlpha = 3;  // offset in a pixel
        EXPECT_EQ(bed.At(*large, 0, 4 * 90 + kAlpha, 60), 255);
        EXPECT_LT(bed.At(*large, 0, kAlpha, 60), 240);  // the first pixel of a row
    }
}

/// Overlays ask for the video's own scaling filter, or else for four taps. Videos that are marked as
/// bypassed, as no feature may touch them, get neither, but the bilinear filter.
TEST(SurfaceBlit, ScalesBypassedVideosBilinearly) {
    // With this setting, `ScalingBlit` doesn't replace filters that it can't use by one with four taps.
    PictureBed bed({.chip = sim::kChip110, .settings = {{"VForceFilter4", "0"}}});
    const OwnedSurface video = bed.MakeNv12(96, 64);
    const auto shownWith = [&](const BlitOptions& options) {
        const OwnedSurface target = bed.Make(192, 128, XRGB8888);
        EXPECT_EQ(BlitSurface(*target, *video, options), Status::Ok);
        return bed.BytesOf(*target, /*plane=*/0);
    };
    // The video's own filter; with `filtersUnscaled`, it is also used for pictures that keep their size.
    ScalingBlit scaler(bed.device);
    const VideoScaler videoScaler{scaler, {.filtersUnscaled = true}};
    const BlitOptions overlay{.fourTaps = true, .videoScaler = &videoScaler};
    // Enlarge the video without options, which is bilinear, and with those of an overlay. Then mark it as
    // bypassed, and enlarge it once more.
    const std::vector<std::byte> bilinear = shownWith({});
    EXPECT_NE(shownWith(overlay), bilinear);
    PictureRecordOf(*video)[kBypassedByte] = std::byte{1};
    EXPECT_EQ(shownWith(overlay), bilinear);
}

TEST(SurfaceBlit, EnlargesVideoToAyuvWithFourTaps) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip125}) {
        BlitBed bed(chip);
        const OwnedSurface video = bed.MakeNv12(96, 64), planes = bed.Make(96, 64, YV12),
                           target = bed.Make(192, 128, AYUV8888);
        for (uint32_t y = 0; y < 64; ++y)
            std::ranges::copy(bed.Row(*video, 0, y).first(96), bed.Row(*planes, 0, y).begin());
        for (VideoSurface* const source : {planes.get(), video.get()}) {
            // For the second picture, the surface with the filter's weights can't be created. Then the GPU's
            // sampler filters with four taps of its own, which must be nearly as good.
            if (source == video.get()) bed.bed.faults.Fail(sim::Callback::CreateResource);
            FormatConverter converter(bed.device);
            EXPECT_EQ(converter.Convert(*target, *source, WholeRect(*target), WholeRect(*video)), Status::Ok);
            for (uint32_t x = 20; x < 170; x += 13) {
                // Luma is the third byte of AYUV. Line 50 shows line 24.75 of the video: (50 + 0.5) / 2 -
                // 0.5.
                const float wanted = PictureBed::WaveAt(0, (static_cast<float>(x) + 0.5f) / 2 - 0.5f, 24.75f);
                EXPECT_NEAR(bed.At(*target, 0, 4 * x + 2, 50), wanted, 1.5f);
            }
        }
    }
}

TEST(SurfaceBlit, ConvertsBetweenEightAndTenBitVideo) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip143}) {
        BlitBed bed(chip);
        const OwnedSurface source = bed.MakePlain(NV12, {235, 90, 200});
        const OwnedSurface deep = bed.Make(kWidth, kHeight, P010), back = bed.Make(kWidth, kHeight, NV12);
        EXPECT_EQ(BlitSurface(*deep, *source), Status::Ok);
        // Ten-bit samples have their upper eight bits in the second byte.
        EXPECT_EQ(bed.MiddleOf(*deep), (std::array{0, 235, 0, 235}));
        EXPECT_EQ(BlitSurface(*back, *deep), Status::Ok);
        EXPECT_EQ(bed.MiddleOf(*back), (std::array{235, 235, 235, 235}));
        EXPECT_EQ(bed.MiddleOf(*back, /*plane=*/1), (std::array{90, 200, 90, 200}));
        // A ten-bit picture of half the width has as many bytes in a row as the eight-bit one, but is still
        // scaled.
        const OwnedSurface half = bed.Make(kWidth / 2, kHeight, P010),
                           whole = bed.Make(kWidth, kHeight, NV12);
        EXPECT_EQ(BlitSurface(*half, *source), Status::Ok);
        EXPECT_EQ(bed.MiddleOf(*half), (std::array{0, 235, 0, 235}));
        EXPECT_EQ(BlitSurface(*whole, *half), Status::Ok);
        EXPECT_EQ(bed.MiddleOf(*whole), (std::array{235, 235, 235, 235}));
        EXPECT_EQ(bed.MiddleOf(*whole, /*plane=*/1), (std::array{90, 200, 90, 200}));
        // An odd target rectangle also gets chroma in its last column and line.
        const OwnedSurface odd = bed.MakePlain(NV12, {0, 0, 0});
        EXPECT_EQ(BlitSurface(*odd, *deep, {1, 3, 28, 22}, {0, 0, 27, 19}), Status::Ok);
        EXPECT_EQ(bed.At(*odd, 1, 26, 5), 90) << "last column";
        EXPECT_EQ(bed.At(*odd, 1, 10, 10), 90) << "last line";
    }
}

/// The ten-bit video is made of the eight-bit one, so both must become the same picture.
TEST(SurfaceBlit, ConvertsTenBitVideoLikeEightBitVideo) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip142, sim::kChip143, sim::kChip146}) {
        BlitBed bed(chip);
        const OwnedSurface source = bed.MakeNv12(96, 64), deep = bed.Make(96, 64, P010);
        ASSERT_EQ(BlitSurface(*deep, *source), Status::Ok);
        for (const auto& [format, rotation] :
             {std::pair{YUY2, 0u}, {YUY2, 180u}, {AYUV8888, 0u}, {YV12, 0u}}) {
            // Newer GPUs have no program for these.
            if (chip.family >= kFirstKernelOnlyFamily && (format == YV12 || rotation != 0)) continue;
            SCOPED_TRACE(testing::Message()
                         << chip.family << ": " << static_cast<uint32_t>(format) << ", " << rotation);
            const OwnedSurface wanted = bed.Make(128, 80, format), got = bed.Make(128, 80, format);
            const SurfaceRect to{8, 4, 120, 76}, from{16, 8, 80, 56};  // scales by 1.75 and 1.5
            ASSERT_EQ(BlitSurface(*wanted, *source, to, from, {.rotation = rotation}), Status::Ok);
            ASSERT_EQ(BlitSurface(*got, *deep, to, from, {.rotation = rotation}), Status::Ok);
            EXPECT_NE(bed.At(*got, 0, 60, 40), 0);
            for (uint32_t y = 0; y < 80; ++y)
                ASSERT_TRUE(std::ranges::equal(bed.Row(*got, 0, y), bed.Row(*wanted, 0, y))) << y;
        }
    }
}

TEST(SurfaceBlit, FillsRectanglesInEachFormat) {
    struct Case {
        SurfaceFormat format;
        std::array<int, 4> first;     ///< bytes of the first plane
        std::array<int, 4> second{};  ///< and of the second one; zeros: there is none
    };
    constexpr Case kCases[] = {
        {XRGB8888, {0x30, 0x20, 0x10, 0x80}}, {YUY2, {0x10, 0x20, 0x10, 0x30}},
        {UYVY, {0x20, 0x10, 0x30, 0x10}},     {NV12, {0x10, 0x10, 0x10, 0x10}, {0x20, 0x30, 0x20, 0x30}},
        {X8, {0x10, 0x10, 0x10, 0x10}},       {YV12, {0x10, 0x10, 0x10, 0x10}, {0x30, 0x30, 0x30, 0x30}},
    };
    constexpr uint32_t kFill = 0x80102030;  // alpha, then Y, U, V or red, green, blue
    BlitBed bed(sim::kChip130);
    for (const auto& [format, first, second] : kCases) {
        const OwnedSurface surface = bed.Make(kWidth, kHeight, format);
        EXPECT_EQ(FillByDrawing(*surface, {0, 8, kWidth, 24}, kFill), Status::Ok);
        EXPECT_EQ(bed.MiddleOf(*surface), first) << static_cast<uint32_t>(format);
        EXPECT_EQ(bed.At(*surface, 0, 16, 7), 0) << "filled above the rectangle";
        EXPECT_EQ(bed.At(*surface, 0, 16, 24), 0) << "filled below the rectangle";
        if (second != std::array<int, 4>{}) {
            EXPECT_EQ(bed.MiddleOf(*surface, /*plane=*/1), second);
        }
    }
    // It can't fill ten-bit video.
    EXPECT_EQ(FillByDrawing(*bed.Make(kWidth, kHeight, P010), {0, 0, 8, 8}, 0), Status::Failed);
}

/// Compute kernels would run for a very long time if they processed a million pixels outside the target.
TEST(SurfaceBlit, ClipsHugeRectanglesToTheTargetSurface) {
    constexpr float kFar = 1 << 20;
    BlitBed bed(sim::kChip143);
    for (const auto& [from, to] :
         {std::pair{XRGB8888, XRGB8888}, {NV12, NV12}, {NV12, XRGB8888}, {XRGB8888, NV12}, {NV12, YUY2}}) {
        SCOPED_TRACE(testing::Message() << static_cast<int>(from) << " to " << static_cast<int>(to));
        const OwnedSurface source = bed.Make(kWidth, kHeight, from);
        for (uint32_t y = 0; y < kHeight; ++y) {
            const auto row = bed.Row(*source, 0, y);
            for (size_t i = 0; i < row.size(); ++i) row[i] = std::byte(i / 2 + 3 * y);
        }
        const OwnedSurface usual = bed.Make(kWidth, kHeight, to), endless = bed.Make(kWidth, kHeight, to);
        // Both blits scale by two and have the origin at the same pixel, so the target must look the same.
        ASSERT_EQ(BlitSurface(*usual, *source, WholeRect(*usual), {0, 0, kWidth / 2, kHeight / 2}),
                  Status::Ok);
        ASSERT_EQ(BlitSurface(*endless, *source, {-kFar, -kFar, kFar, kFar},
                              {-kFar / 2, -kFar / 2, kFar / 2, kFar / 2}),
                  Status::Ok);
        // A target rectangle that ends at the left edge draws nothing.
        ASSERT_EQ(BlitSurface(*endless, *source, {-kFar, 0, 0, kFar}, WholeRect(*source)), Status::Ok);
        for (uint32_t y = 0; y < kHeight; ++y)
            EXPECT_TRUE(std::ranges::equal(bed.Row(*endless, 0, y), bed.Row(*usual, 0, y))) << y;
    }
}

TEST(SurfaceBlit, WeavesTwoFieldsIntoAFrame) {
    BlitBed bed(sim::kChip135);
    const OwnedSurface frame = bed.Make(kWidth, kHeight, NV12);
    const OwnedSurface top = bed.MakePlain(NV12, {40, 50, 60}, kWidth, kHeight / 2);
    const OwnedSurface bottom = bed.MakePlain(NV12, {70, 80, 90}, kWidth, kHeight / 2);
    bed.Row(*bottom, 0, 5)[9] = std::byte{1};  // marks a pixel of line 5
    const SurfaceRect all = WholeRect(*frame);
    const auto view = [](const OwnedSurface& surface) -> SurfaceView& {
        return *surface->GetPlane(PlaneRole::Frame);
    };
    EXPECT_EQ(WeaveFields(view(frame), view(top), view(bottom), all, all), Status::Ok);
    // Even lines come from the top field, odd ones from the bottom field.
    EXPECT_EQ(bed.At(*frame, 0, 9, 10), 40);
    EXPECT_EQ(bed.At(*frame, 0, 9, 11), 1);  // line 5 of the bottom field
    EXPECT_EQ(bed.At(*frame, 0, 10, 31), 70);
    EXPECT_EQ(bed.At(*frame, 1, 8, 6), 50);
    EXPECT_EQ(bed.At(*frame, 1, 8, 7), 80);
    // It can't scale.
    EXPECT_EQ(WeaveFields(view(frame), view(top), view(bottom), all, {0, 0, 8, 8}), Status::Failed);
}

TEST(SurfaceBlit, ScalesFramesThatAreStoredAsSeparateFields) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143}) {
        PictureBed bed(chip);
        // `NV12Stacked` has one field below the other.
        const OwnedSurface frame = bed.MakeNv12(96, 64), fields = bed.Make(96, 64, NV12Stacked),
                           target = bed.Make(144, 96, NV12);
        ASSERT_EQ(BlitSurface(*fields, *frame), Status::Ok);
        ASSERT_EQ(BlitSurface(*target, *fields, {.fourTaps = true}), Status::Ok) << chip.family;
        constexpr float kLeastPsnr = 40, kLeastChromaPsnr = 34;  // in dB
        EXPECT_GT(bed.Quality(*target, WholeRect(*frame)), kLeastPsnr) << chip.family;
        EXPECT_GT(bed.Quality(*target, WholeRect(*frame), /*plane=*/1), kLeastChromaPsnr) << chip.family;
    }
}

/// The host could scale these formats only by dropping and repeating pixels. Pictures without alpha become
/// opaque.
TEST(SurfaceBlit, ScalesRgbAndPackedVideoWithoutDroppingPixels) {
    constexpr uint32_t kSize = 96;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const auto& [from, to] :
             {std::pair{ARGB8888, XRGB8888}, {XRGB8888, ARGB8888}, {YUY2, YUY2}, {UYVY, UYVY}}) {
            SCOPED_TRACE(testing::Message() << GetSurfaceFormatName(from) << " on " << chip.family);
            PictureBed bed(chip);
            const OwnedSurface picture = bed.Make(kSize, kSize, from);
            // Bytes of a pixel, and the offset of luma, or blue, in it.
            const uint32_t bytes = IsPacked(from) ? 2 : 4, luma = from == UYVY ? 1 : 0;
            for (uint32_t y = 0; y < kSize; ++y)
                for (uint32_t x = 0; x < kSize; ++x)
                    bed.Row(*picture, 0, y)[bytes * x + luma] =
                        PictureBed::Sample(0, static_cast<float>(x), static_cast<float>(y));
            for (const uint32_t size : {64u, 160u}) {
                const OwnedSurface target = bed.Make(size, size, to);
                ASSERT_EQ(BlitSurface(*target, *picture, {.fourTaps = true}), Status::Ok);
                // Each pixel must have the wave's value at the point of the source that it shows.
                const float step = static_cast<float>(kSize) / static_cast<float>(size);
                for (uint32_t place = 8; place < size - 8; ++place) {
                    const auto sourceOf = [&](uint32_t pixel) {
                        return (static_cast<float>(pixel) + 0.5f) * step - 0.5f;
                    };
                    EXPECT_NEAR(bed.At(*target, 0, bytes * place + luma, size / 2),
                                PictureBed::WaveAt(0, sourceOf(place), sourceOf(size / 2)), 3);
                }
                if (to == ARGB8888) {
                    EXPECT_EQ(bed.At(*target, 0, 4 * 20 + 3, 20), 255) << "alpha";
                }
            }
        }
}

/// The last pixel of an odd width has a chroma sample of its own.
TEST(SurfaceBlit, ScaledPackedVideoHasChromaInItsLastOddColumn) {
    constexpr uint32_t kColumns = 41, kRows = 30,
                       kLast = 56;  // size of the source; last column of the target
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143, sim::kChip146})
        for (const SurfaceFormat format : {YUY2, UYVY}) {
            BlitBed bed(chip);
            const OwnedSurface picture = bed.Make(kColumns, kRows, format),
                               target = bed.Make(kLast + 1, 2 * kRows, format);
            for (uint32_t y = 0; y < kRows; ++y) std::ranges::fill(bed.Row(*picture, 0, y), std::byte{180});
            ASSERT_EQ(BlitSurface(*target, *picture, {.fourTaps = true}), Status::Ok);
            for (uint32_t byte = 0; byte < 2; ++byte)
                EXPECT_NEAR(bed.At(*target, 0, 2 * kLast + byte, 20), 180, 1)
                    << GetSurfaceFormatName(format) << " on " << chip.family;
        }
}

/// A picture may be downscaled strongly in height and hardly in width, for example at a window's edge. Its
/// columns stay sharp.
TEST(SurfaceBlit, KeepsColumnsSharpWhenMainlyTheHeightShrinks) {
    constexpr uint32_t kColumns = 60, kRows = 40;  // of the target
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143, sim::kChip146}) {
        BlitBed bed(chip);
        const OwnedSurface picture = bed.Make(64, 5 * kRows, XRGB8888),
                           target = bed.Make(kColumns, kRows, XRGB8888);
        for (uint32_t y = 0; y < 5 * kRows; ++y)
            for (uint32_t x = 0; x < 64; ++x)
                bed.Row(*picture, 0, y)[4 * x] = std::byte(x % 4 < 2 ? 60 : 200);
        // Vertical stripes of two dark and two bright columns, shown in nearly their own width and a fifth of
        // the height.
        const SurfaceRect part{0, 0, kColumns + 0.7f, 5 * kRows};
        ASSERT_EQ(BlitSurface(*target, *picture, WholeRect(*target), part, {.fourTaps = true}), Status::Ok);
        for (uint32_t x = 4; x + 8 < kColumns; x += 4) {
            const auto at = [&](uint32_t column) { return bed.At(*target, 0, 4 * (x + column), 20); };
            const auto [least, most] = std::minmax({at(0), at(1), at(2), at(3)});
            constexpr int kLeastContrast = 45;  // of 200 - 60 in the source
            EXPECT_GT(most - least, kLeastContrast) << x << " on " << chip.family;
        }
    }
}

/// The ratio may be slightly less than 2:1 if an edge crops the picture. Sampling between two pixels would
/// then miss every second line.
TEST(SurfaceBlit, KeepsThinLinesAtRatiosJustBelowTwo) {
    constexpr uint32_t kColumns = 100;  // of the target; the source has twice as many
    constexpr int kLight = 200;         // of the only bright column
    BlitBed bed(sim::kChip143);
    const OwnedSurface target = bed.Make(kColumns, 2, XRGB8888);
    // Each new column is sampled a little further left than between its two old ones. Near the right edge,
    // that adds up to half a pixel, so the bright column is moved there.
    for (uint32_t line = 2 * kColumns - 10; line < 2 * kColumns - 4; ++line) {
        // A black picture with one bright column, whose light must be spread over the target's columns.
        const OwnedSurface picture = bed.MakePlain(XRGB8888, {}, 2 * kColumns, 4);
        for (uint32_t y = 0; y < 4; ++y) bed.Row(*picture, 0, y)[4 * line] = std::byte{kLight};
        // The last half column is cropped, so the ratio is 1.995.
        ASSERT_EQ(ShrinkPixels(*target->MainPlane(), *picture->MainPlane(), WholeRect(*target),
                               {0, 0, 2 * kColumns - 0.5f, 4}),
                  Status::Ok);
        int light = 0;
        for (uint32_t x = 0; x < kColumns; ++x) light += bed.At(*target, 0, 4 * x, 0);
        // Each new column covers two old ones, so half of the column's value is left in all.
        EXPECT_NEAR(light, kLight / 2, 20) << line;
    }
}

/// `PictureReader` has downscaled the picture to its intermediate surface. Drawing it must not downscale it
/// again, because that would overwrite the same surface while it is read.
TEST(SurfaceBlit, DoesNotDownscaleAPictureTwice) {
    constexpr uint32_t kSide = 32;
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip143}) {
        BlitBed bed(chip);
        const OwnedSurface video = bed.MakePlain(NV12, {16, 128, 128}, 4 * kSide, 4 * kSide),
                           window = bed.Make(kSide, kSide, XRGB8888);
        for (uint32_t y = 0; y < 4 * kSide; ++y)
            std::ranges::fill(bed.Row(*video, 0, y).subspan(2 * kSide, 2 * kSide), std::byte{235});
        const SurfaceRect to = WholeRect(*window);
        const ReadPicture read = bed.device.Get<BlitResources>()->reader.Read(
            *video, WholeRect(*video), to, {.writesFullChroma = true, .readsOneSurface = true});
        ASSERT_TRUE(read.isSmaller);  // the reader has downscaled the picture
        // The left half is black, the right half white.
        ASSERT_EQ(BlitRead(*window, read, to), Status::Ok);
        for (const uint32_t x : {4u, 12u, 20u, 28u})
            EXPECT_NEAR(bed.At(*window, 0, 4 * x, kSide / 2), x < kSide / 2 ? 0 : 255, 2) << chip.family;
    }
}

TEST(SurfaceBlit, ConvertsTheLastPixelOfOddWidthsToYuy2) {
    constexpr uint32_t kOdd = 33;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        BlitBed bed(chip);
        const OwnedSurface source = bed.MakePlain(NV12, {40, 50, 60}, kOdd, 16),
                           target = bed.Make(kOdd, 16, YUY2);
        EXPECT_EQ(BlitSurface(*target, *source), Status::Ok);
        // The last pixel pair has its Y, U and V in the bytes 64, 65 and 67.
        const std::array last{bed.At(*target, 0, 64, 3), bed.At(*target, 0, 65, 3),
                              bed.At(*target, 0, 67, 3)};
        EXPECT_EQ(last, (std::array{40, 50, 60})) << chip.family;
    }
}

TEST(SurfaceBlit, LetsTheHostCopyFormatsThatNoShaderReads) {
    BlitBed bed(sim::kChip146);
    const OwnedSurface source = bed.Make(kWidth, kHeight, X8), target = bed.Make(kWidth, kHeight, X8);
    std::ranges::fill(bed.Row(*source, 0, 3), std::byte{77});
    EXPECT_EQ(BlitSurface(*target, *source), Status::Ok);
    EXPECT_EQ(bed.At(*target, 0, 9, 3), 77);
    EXPECT_EQ(BlitSurface(*target, *source, {.rotation = 90}), Status::Failed);
    // X8 is plain bytes, which a conversion would take for colours.
    const OwnedSurface picture = bed.Make(kWidth, kHeight, XRGB8888);
    EXPECT_NE(BlitSurface(*picture, *source), Status::Ok);
    EXPECT_NE(BlitSurface(*source, *picture), Status::Ok);
}

TEST(SurfaceBlit, RefusesToWeaveTenBitFieldsIntoAnEightBitFrame) {
    BlitBed bed(sim::kChip110);
    const OwnedSurface deep = bed.Make(kWidth, kHeight, P010),
                       frame = bed.MakePlain(NV12, {40, 50, 60}, kWidth, kHeight);
    const SurfaceRect all = WholeRect(*frame);
    EXPECT_NE(WeaveFields(*frame->GetPlane(PlaneRole::Frame), *deep->GetPlane(PlaneRole::TopField),
                          *deep->GetPlane(PlaneRole::BottomField), all, all),
              Status::Ok);
    EXPECT_EQ(bed.MiddleOf(*frame)[0], 40);
}

TEST(SurfaceBlit, FailsInsteadOfIgnoringAnUnsupportedRotation) {
    BlitBed bed(sim::kChip130);
    const OwnedSurface fields = bed.Make(kWidth, kHeight, NV12Stacked), frame = bed.MakeNv12(kWidth, kHeight);
    const OwnedSurface target = bed.Make(kWidth, kHeight, NV12);
    for (const OwnedSurface* const source : {&fields, &frame})
        EXPECT_EQ(BlitSurface(*target, **source, {.usesVpScalePass = true, .rotation = 180}), Status::Failed);
}

/// The picture would be rotated in each field separately.
TEST(SurfaceBlit, RefusesRotationOntoTargetsWithSeparateFields) {
    // With this setting, the surface can store its fields one after the other.
    PictureBed bed({.chip = sim::kChip135, .settings = {{"HWWim_OverrideTiling", "2"}}});
    const OwnedSurface frame = bed.MakeNv12(kWidth, kHeight), target = bed.Make(kWidth, kHeight, NV12Stacked);
    ASSERT_EQ(target->GetFormat(), NV12Stacked);
    for (const uint32_t rotation : {90u, 180u})
        EXPECT_EQ(BlitSurface(*target, *frame, {.rotation = rotation}), Status::Failed);
}

/// Without an intermediate surface or a table of weights, the picture would alias. If just one allocation
/// fails, it must look as it does otherwise.
TEST(SurfaceBlit, DownscalesEquallyWellIfOneAllocationFails) {
    constexpr int kBufferAndTables = 4;  // surfaces that the library allocates for this
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143}) {
        std::vector<std::byte> expected;
        for (int refused = -1; refused < kBufferAndTables; ++refused) {  // at first, none is refused
            BlitBed bed(chip);
            const OwnedSurface source = bed.Make(320, 240, NV12), target = bed.Make(32, 24, YUY2);
            for (uint32_t y = 0; y < 240; ++y)
                for (uint32_t x = 0; x < 320; ++x)
                    bed.Row(*source, 0, y)[x] = std::byte((7 * x * x + 3 * y * y) % 200 + 20);
            if (refused >= 0)
                bed.bed.faults.Fail(sim::Callback::CreateResource, /*times=*/1, /*after=*/refused);
            ASSERT_EQ(BlitSurface(*target, *source, {.fourTaps = true}), Status::Ok);
            const std::vector<std::byte> shown = bed.BytesOf(*target, /*plane=*/0);
            if (refused < 0) expected = shown;
            EXPECT_EQ(shown, expected) << "GPU family " << chip.family << ", failed allocation " << refused;
        }
    }
}

/// A single shader writes both planes. The flush covers a surface's size, and Direct3D 11 hosts report only
/// the number of luma rows for it.
TEST(SurfaceBlit, FlushesTheWholeChromaPlaneAfterUnpackingYuy2) {
    sim::Testbed bed({.chip = sim::kChip130});
    GpuDevice& device = *bed.OpenDx11().Library();
    OwnedSurface packed, planes;
    for (const auto& [surface, format] : {std::pair{&packed, YUY2}, {&planes, NV12}})
        ASSERT_EQ(CreateSurface(device, *surface, 64, 32, format, PictureRequest(/*isProtected=*/false)),
                  Status::Ok);
    const HwSurface &luma = *FindPlane(*planes, 0), &chroma = *FindPlane(*planes, 1);
    const SurfaceRect all = WholeRect(*planes);
    ASSERT_EQ(ConvertPackedToNv12(luma, chroma, *packed->MainPlane(), all, all), Status::Ok);
    device.MainWriter()->SubmitCommitted();

    // Find the commands that flush caches from luma's address on. They have their size and address, in units
    // of 256 bytes, in the third and fourth dword.
    constexpr uint32_t kSync = 0xC0034300, kComputeBit = 2, kUnit = 256;
    uint32_t end = 0;  // of the flushed memory
    for (const sim::SentWork& work : bed.journal.submissions)
        for (size_t i = 0; i + 3 < work.dwords.size(); ++i)
            if ((work.dwords[i] & ~kComputeBit) == kSync &&
                work.dwords[i + 3] == luma.GetGpuAddress() / kUnit)
                end = std::max(end, work.dwords[i + 2] + work.dwords[i + 3]);
    EXPECT_GE(end, (chroma.GetGpuAddress() + chroma.GetSizeBytes()) / kUnit);
}

}  // namespace
}  // namespace mmd::surface_blit_test
