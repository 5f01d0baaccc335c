#include <algorithm>
#include <array>
#include <gtest/gtest.h>

#include "videoproc/common/filter_weights.h"
#include "videoproc/passes/packed_video.h"
#include "videoproc/scaling/blit_bed.h"
#include "videoproc/scaling/rgb_conversion.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd::picture_part_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

using enum SurfaceFormat;

constexpr uint32_t kWidth = BlitBed::kWidth, kHeight = BlitBed::kHeight;

/// The source rectangle has one colour, and the pixels around it have another. The result must be the
/// same as if the whole source had the first colour.
TEST(SurfaceBlit, ReadsOnlyTheSourceRectangleInEveryFormat) {
    constexpr std::array kInside{90, 140, 100}, kOutside{200, 60, 220};  // Y, U, V
    constexpr uint32_t kEnd = 20;  // right and lower edge of the source rectangle
    struct Case {
        SurfaceFormat from, to;
        bool fourTaps = false;
        bool needsDraw = false;  ///< newer GPUs leave it to the host
        uint32_t begin = 8;      ///< left and upper edge of the source rectangle
    };
    constexpr Case kCases[] = {
        {NV12, NV12},
        {NV12, NV12, /*fourTaps=*/true},
        {NV12, XRGB8888},
        {NV12, YUY2},
        {NV12, AYUV8888},
        {NV12, YV12, /*fourTaps=*/false, /*needsDraw=*/true},
        {YUY2, XRGB8888},
        {YUY2, AYUV8888},
        {UYVY, XRGB8888, /*fourTaps=*/false, /*needsDraw=*/true},
        {UYVY, AYUV8888, /*fourTaps=*/false, /*needsDraw=*/true},
        {YV12, XRGB8888, /*fourTaps=*/false, /*needsDraw=*/true},
        {YV12, AYUV8888, /*fourTaps=*/false, /*needsDraw=*/true},
        {XRGB8888, XRGB8888},
        {XRGB8888, XRGB8888, /*fourTaps=*/true},
        {XRGB8888, NV12},
        // This conversion only knows where the source rectangle ends, so that begins at the picture's edge.
        {YUY2, NV12, /*fourTaps=*/false, /*needsDraw=*/false, /*begin=*/0},
    };
    const auto bytesOf = [](SurfaceFormat format, size_t plane) {  // of two pixels in a row
        return format == YUY2 || format == UYVY ? 4u
               : format == YV12 && plane != 0   ? 1u
               : format == XRGB8888             ? 8u
                                                : 2u;
    };
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142, sim::kChip143})
        for (const auto& [from, to, fourTaps, needsDraw, begin] : kCases) {
            if (needsDraw && chip.family >= kFirstKernelOnlyFamily) continue;
            SCOPED_TRACE(testing::Message()
                         << chip.family << ", " << GetSurfaceFormatName(from) << " to "
                         << GetSurfaceFormatName(to) << (fourTaps ? " with four taps" : ""));
            BlitBed bed(chip);
            const OwnedSurface source = bed.MakePlain(from, kOutside), plain = bed.MakePlain(from, kInside);
            // Copy the inner colour into the source rectangle.
            for (size_t plane = 0; FindPlane(*source, plane); ++plane)
                for (uint32_t y = begin; y < kEnd; ++y) {
                    const uint32_t row = plane == 0 ? y : y / 2, pair = bytesOf(from, plane);
                    std::ranges::copy(bed.Row(*plain, plane, row).first((kEnd - begin) / 2 * pair),
                                      &bed.Row(*source, plane, row)[begin / 2 * pair]);
                }
            const auto first = static_cast<float>(begin);
            const SurfaceRect part{first, first, kEnd, kEnd};
            // The whole target, a rectangle that begins between pixels with a common chroma sample, and both
            // of these without scaling.
            for (const SurfaceRect& place : {SurfaceRect{0, 0, kWidth, kHeight},
                                             {1, 1, 49, 25},
                                             {2, 2, 2 + kEnd - first, 2 + kEnd - first},
                                             {1, 1, 1 + kEnd - first, 1 + kEnd - first}}) {
                // The first target shows the picture of two colours, the second one that of a single colour.
                std::array<OwnedSurface, 2> targets;
                for (OwnedSurface& target : targets) {
                    target = bed.MakePlain(to, {1, 1, 1});
                    VideoSurface& picture = target == targets[0] ? *source : *plain;
                    ASSERT_EQ(from == YUY2 && to == NV12
                                  ? ConvertPackedToNv12(*FindPlane(*target, 0), *FindPlane(*target, 1),
                                                        *FindPlane(picture, 0), place, part)
                                  : BlitSurface(*target, picture, place, part, {.fourTaps = fourTaps}),
                              Status::Ok);
                }
                bed.device.MainWriter()->SubmitCommitted();
                for (size_t plane = 0; FindPlane(*targets[0], plane); ++plane)
                    for (uint32_t y = 0; y < kHeight >> (plane != 0); ++y) {
                        const auto row = [&](const OwnedSurface& target) {
                            return bed.Row(*target, plane, y).first(kWidth / 2 * bytesOf(to, plane));
                        };
                        ASSERT_TRUE(std::ranges::equal(row(targets[0]), row(targets[1])))
                            << "at " << place.left << ", plane " << plane << ", line " << y;
                    }
                ASSERT_NE(bed.At(*targets[0], 0, 8, 8), 1) << "nothing was drawn";
            }
        }
}

/// In an odd size, only half of the last chroma sample belongs to the picture. Without its last column and
/// line, a picture must still look the same.
TEST(SurfaceBlit, DoesNotShiftChromaWhenConvertingOddSizesToRgb) {
    constexpr uint32_t kEvenWidth = 92, kEvenHeight = 48, kEdge = 4;  // near the edge, pictures may differ
    BlitBed bed(sim::kChip143);
    const OwnedSurface fromEvenSize = bed.Make(kEvenWidth, kEvenHeight, XRGB8888),
                       fromOddSize = bed.Make(kEvenWidth, kEvenHeight, XRGB8888);
    for (const auto& [target, odd] : {std::pair{fromEvenSize.get(), 0u}, {fromOddSize.get(), 1u}}) {
        const OwnedSurface video = bed.MakeNv12(kEvenWidth - odd, kEvenHeight - odd);
        ASSERT_EQ(BlitSurface(*target, *video, WholeRect(*video), WholeRect(*video)), Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
    }
    for (uint32_t y = 0; y < kEvenHeight - kEdge; ++y)
        for (uint32_t i = 0; i < 4 * (kEvenWidth - kEdge); ++i)
            ASSERT_NEAR(std::to_integer<int>(bed.Row(*fromEvenSize, 0, y)[i]),
                        std::to_integer<int>(bed.Row(*fromOddSize, 0, y)[i]), 1)
                << i << ' ' << y;
}

/// The size of the chroma plane is rounded up, which must not stretch chroma.
TEST(SurfaceBlit, DoesNotShiftChromaWhenEnlargingOddSizes) {
    constexpr uint32_t kOddWidth = 91, kOddHeight = 47, kEdge = 8, kScale = 2;
    const CscMatrix asIs = CscMatrix::KeepingYuv();
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142, sim::kChip143})
        for (const SurfaceFormat format : {XRGB8888, AYUV8888, YUY2}) {
            SCOPED_TRACE(testing::Message() << chip.family << ", " << GetSurfaceFormatName(format));
            BlitBed bed(chip);
            const OwnedSurface video = bed.MakeNv12(kOddWidth, kOddHeight),
                               target = bed.Make(kScale * kOddWidth, kScale * kOddHeight, format);
            const SurfaceRect to = WholeRect(*target), from = WholeRect(*video);
            ASSERT_EQ(format == XRGB8888
                          ? ConvertToRgb(*target, *video, to, from, {.matrix = &asIs, .gamma = 1})
                          : BlitSurface(*target, *video, to, from),
                      Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            const uint32_t shares = format == YUY2 ? 2 : 1;  // pixels that share a chroma sample
            for (uint32_t y = kEdge; y < kScale * kOddHeight - kEdge; ++y)
                for (uint32_t x = kEdge; x < kScale * kOddWidth - kEdge; x += shares) {
                    // Check U: the second byte of AYUV, of a pixel pair in YUY2, and of RGB, whose green it
                    // is with this matrix. Pairs have the chroma of their left pixel.
                    const float column = static_cast<float>(x) + 0.5f;
                    const float line = static_cast<float>(y) + 0.5f;
                    ASSERT_NEAR(std::to_integer<int>(bed.Row(*target, 0, y)[4 * (x / shares) + 1]),
                                PictureBed::WaveAt(1, column / kScale - 0.5f, line / kScale - 0.5f), 3)
                        << x << ' ' << y;
                }
        }
}

/// Interlaced videos are converted to a packed format before they are scaled.
TEST(SurfaceBlit, DoesNotShiftChromaWhenScalingPackedVideo) {
    constexpr uint32_t kSourceWidth = 96, kLines = 48, kEdge = 8;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142, sim::kChip143, sim::kChip146})
        for (const SurfaceFormat format : {YUY2, UYVY})
            for (const uint32_t width :
                 {kSourceWidth * 2 / 3, kSourceWidth / 2, kSourceWidth * 3 / 2, 2 * kSourceWidth}) {
                SCOPED_TRACE(testing::Message()
                             << chip.family << ", " << GetSurfaceFormatName(format) << ", " << width);
                BlitBed bed(chip);
                const OwnedSurface video = bed.Make(kSourceWidth, kLines, format),
                                   target = bed.Make(width, kLines, format);
                const uint32_t u = format == YUY2 ? 1 : 0;  // offset of U in a pixel pair
                for (uint32_t y = 0; y < kLines; ++y)
                    for (uint32_t x = 0; x < kSourceWidth; x += 2)
                        bed.Row(*video, 0, y)[2 * x + u] =
                            PictureBed::Sample(1, static_cast<float>(x), static_cast<float>(y));
                ASSERT_EQ(BlitSurface(*target, *video), Status::Ok);
                // U is sampled at the left pixel of each pair.
                const float step = static_cast<float>(kSourceWidth) / static_cast<float>(width);
                for (uint32_t x = kEdge; x < width - kEdge; x += 2)
                    ASSERT_NEAR(bed.At(*target, 0, 2 * x + u, 20),
                                PictureBed::WaveAt(1, (static_cast<float>(x) + 0.5f) * step - 0.5f, 20), 4)
                        << x;
            }
}

/// Each plane must be filled up to its last column and line, also in pictures of one pixel.
TEST(SurfaceBlit, WritesTheLastColumnAndLineOfOddSizes) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142, sim::kChip143})
        for (const SurfaceFormat format : {NV12, YV12})
            for (const auto& [width, height] : {std::pair{63u, 37u}, {1u, 37u}, {63u, 1u}, {1u, 1u}}) {
                if (format == YV12 && chip.family == sim::kChip143.family) continue;  // left to the host
                SCOPED_TRACE(testing::Message() << chip.family << ", " << width << " x " << height);
                BlitBed bed(chip);
                const OwnedSurface source = bed.MakePlain(NV12, {90, 90, 90}),
                                   target = bed.Make(width, height, format);
                // Copy a part of a source of one colour, and then scale all of it. Every byte must be
                // written.
                for (const bool isScaled : {false, true}) {
                    const SurfaceRect to = WholeRect(*target);
                    std::ranges::fill(bed.Look(*target).bytes, std::byte{0});
                    ASSERT_EQ(BlitSurface(*target, *source, to, isScaled ? WholeRect(*source) : to,
                                          {.fourTaps = isScaled}),
                              Status::Ok);
                    bed.device.MainWriter()->SubmitCommitted();
                    for (size_t plane = 0; FindPlane(*target, plane); ++plane)
                        for (uint32_t y = 0; y < (plane == 0 ? height : (height + 1) / 2); ++y) {
                            const auto row = bed.Row(*target, plane, y);
                            ASSERT_EQ(std::ranges::count(row, std::byte{90}), std::ssize(row))
                                << (isScaled ? "scaled, plane " : "copied, plane ") << plane << ", line "
                                << y;
                        }
                }
            }
}

/// Copies a rectangle of NV12 to the planar YV12 and the packed YUY2, upright and rotated by 180 degrees.
/// Each pixel of the target rectangle must have the luma of its source pixel. A chroma sample must change if
/// the last one of its pixels is in the target rectangle: of two pixels in YUY2, of four in YV12.
TEST(SurfaceBlit, ConvertsAndRotatesNv12AtOddPositions) {
    constexpr int kOld = 7, kU = 90, kV = 200, kSide = 30;
    constexpr int kLeft = 3, kTop = 4, kRight = 21, kBottom = 18;  // the target rectangle
    constexpr int kRightwards = 3, kDownwards = 4;                 // from it to the source rectangle
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142, sim::kChip143})
        for (const auto& [format, rotation] : {std::pair{YV12, 0u}, {YUY2, 0u}, {YV12, 180u}, {YUY2, 180u}}) {
            // This GPU has no program for planar targets and rotation.
            if (chip.family == 143 && (format != YUY2 || rotation != 0)) continue;
            SCOPED_TRACE(testing::Message()
                         << chip.family << (format == YV12 ? " planes " : " packed ") << rotation);
            BlitBed bed(chip);
            const OwnedSurface video = bed.MakePlain(NV12, {0, kU, kV}, kSide, kSide),
                               target = bed.MakePlain(format, {kOld, kOld, kOld}, kSide, kSide);
            for (uint32_t y = 0; y < kSide; ++y)
                for (uint32_t x = 0; x < kSide; ++x)
                    bed.Row(*video, 0, y)[x] = std::byte((x * 37 + y * 59) % 256);
            ASSERT_EQ(BlitSurface(*target, *video, {kLeft, kTop, kRight, kBottom},
                                  {kLeft + kRightwards, kTop + kDownwards, kRight + kRightwards,
                                   kBottom + kDownwards},
                                  {.rotation = rotation}),
                      Status::Ok);
            const auto isInside = [](uint32_t x, uint32_t y) {
                return x >= kLeft && x < kRight && y >= kTop && y < kBottom;
            };
            // YUY2 has U and V in its first plane, YV12 has V in the second and U in the third.
            const bool isPacked = format == YUY2;
            const auto lumaAt = [&](uint32_t x, uint32_t y) {
                return bed.At(*target, 0, isPacked ? 2 * x : x, y);
            };
            const auto uAt = [&](uint32_t x, uint32_t y) {
                return isPacked ? bed.At(*target, 0, x / 2 * 4 + 1, y) : bed.At(*target, 2, x / 2, y / 2);
            };
            const auto vAt = [&](uint32_t x, uint32_t y) {
                return isPacked ? bed.At(*target, 0, x / 2 * 4 + 3, y) : bed.At(*target, 1, x / 2, y / 2);
            };
            for (uint32_t y = 0; y < kSide; ++y)
                for (uint32_t x = 0; x < kSide; ++x) {
                    SCOPED_TRACE(testing::Message() << x << ", " << y);
                    // Rotated pictures begin with the last pixel of the source rectangle.
                    const uint32_t fromX = kRightwards + (rotation == 0 ? x : kLeft + kRight - 1 - x),
                                   fromY = kDownwards + (rotation == 0 ? y : kTop + kBottom - 1 - y);
                    ASSERT_EQ(lumaAt(x, y), isInside(x, y) ? bed.At(*video, 0, fromX, fromY) : kOld);
                    // (x | 1, y | 1) is the last of the pixels with this chroma sample.
                    const bool hasNewChroma = isInside(x | 1, isPacked ? y : y | 1);
                    ASSERT_EQ(uAt(x, y), hasNewChroma ? kU : kOld);
                    ASSERT_EQ(vAt(x, y), hasNewChroma ? kV : kOld);
                }
        }
}

/// The memory outside the source rectangle is black. The enlarged picture must not get darker towards its
/// edges.
TEST(SurfaceBlit, EnlargingReadsNothingOutsideTheSourceRectangle) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        if (chip.family >= kFirstKernelOnlyFamily) continue;
        SCOPED_TRACE(chip.family);
        BlitBed bed(chip);
        const OwnedSurface source = bed.MakePlain(NV12, {120, 90, 200});
        const SurfaceRect shown{0, 0, 48, 20};
        // Clear the pixels to its right, and all lines below it.
        for (uint32_t plane = 0; plane < 2; ++plane)
            for (uint32_t y = 0; y < source->GetHeight() >> plane; ++y)
                std::ranges::fill(bed.Row(*source, plane, y).subspan(y < 20u >> plane ? 48 : 0), std::byte{});
        const OwnedSurface target = bed.Make(96, 40, XRGB8888);
        EXPECT_EQ(BlitSurface(*target, *source, WholeRect(*target), shown), Status::Ok);
        // The last pixel of a line, and one of the last line, must have the colour of the first one.
        for (uint32_t i = 0; i < 3; ++i) {
            EXPECT_EQ(bed.At(*target, 0, 4 * 95 + i, 5), bed.At(*target, 0, i, 5));
            EXPECT_EQ(bed.At(*target, 0, i, 39), bed.At(*target, 0, i, 5));
        }
    }
}

/// The source has an edge between two chroma values, which must stay where it is.
TEST(SurfaceBlit, DoesNotShiftChromaForOddSourceRectangles) {
    constexpr uint32_t kSize = 96;
    constexpr float kShown = 79;  // width and height of the source rectangle
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip141})
        for (const bool fourTaps : {false, true}) {
            BlitBed bed(chip);
            const OwnedSurface source = bed.MakePlain(NV12, {128, 128, 128}, kSize, kSize);
            for (uint32_t y = 0; y < kSize / 2; ++y)
                for (uint32_t x = 0; x < kSize / 2; ++x)
                    bed.Row(*source, 1, y)[2 * x] = std::byte(x < 36 ? 90 : 166);  // U
            const OwnedSurface target = bed.Make(2 * kSize, 2 * kSize, XRGB8888);
            const SurfaceRect to{0, 0, 2 * kShown, 2 * kShown};
            EXPECT_EQ(BlitSurface(*target, *source, to, {0, 0, kShown, kShown}, {.fourTaps = fourTaps}),
                      Status::Ok);
            // The edge is between the pixels 71 and 72, and between 143 and 144 in twice the size. Blue must
            // be symmetric around it, so these two have the same mean as a pixel far to the left and one far
            // to the right of it.
            const auto blueAt = [&](uint32_t x) { return bed.At(*target, 0, 4 * x, 150); };
            EXPECT_NEAR(blueAt(143) + blueAt(144), blueAt(120) + blueAt(157), 6) << chip.family << fourTaps;
        }
}

TEST(SurfaceBlit, CopiesUnscaledRectanglesBitExactly) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip141, sim::kChip146}) {
        BlitBed bed(chip);
        for (const SurfaceFormat format : {NV12, XRGB8888}) {
            const OwnedSurface picture =
                format == NV12 ? bed.MakeNv12(kWidth, kHeight) : bed.Make(kWidth, kHeight, format);
            for (uint32_t y = 0; y < kHeight; ++y)
                for (size_t x = 0; x < bed.Row(*picture, 0, y).size(); ++x)
                    bed.Row(*picture, 0, y)[x] = std::byte(x * 7 + y * 31);
            // Copy 16 x 8 pixels from (16, 10) to (`left`, 4). With the first one, whole dwords can be
            // copied.
            for (const float left : {8.0f, 6.0f}) {
                const OwnedSurface target = bed.Make(kWidth, kHeight, format);
                EXPECT_EQ(BlitSurface(*target, *picture, {left, 4, left + 16, 12}, {16, 10, 32, 18}),
                          Status::Ok);
                const uint32_t bytes = format == NV12 ? 1 : 4;
                const auto shift = static_cast<uint32_t>(left);
                // The rectangle's pixels are copied, and those around it stay black.
                for (const uint32_t x : {0u, 1u, 15u})
                    EXPECT_EQ(bed.At(*target, 0, (shift + x) * bytes, 4),
                              bed.At(*picture, 0, (16 + x) * bytes, 10));
                EXPECT_EQ(bed.At(*target, 0, (shift - 1) * bytes, 4), 0);
                EXPECT_EQ(bed.At(*target, 0, (shift + 16) * bytes, 4), 0);
                EXPECT_EQ(bed.At(*target, 0, shift * bytes, 12), 0);
            }
        }
    }
}

/// A column at an even position contains the centre of no chroma sample, so only luma is written, to
/// column 6.
TEST(SurfaceBlit, DownscalesTenBitVideoToASingleColumn) {
    PictureBed bed(sim::kChip143);
    const OwnedSurface picture = bed.Make(64, 32, SurfaceFormat::P010),
                       target = bed.Make(32, 32, SurfaceFormat::NV12);
    for (uint32_t y = 0; y < 32; ++y) std::ranges::fill(bed.Row(*picture, 0, y), std::byte{150});
    EXPECT_EQ(BlitSurface(*target, *picture, {6, 8, 7, 20}, WholeRect(*picture)), Status::Ok);
    EXPECT_NEAR(bed.At(*target, 0, 6, 12), 150, 1);
    EXPECT_EQ(bed.At(*target, 0, 7, 12), 0);
}

/// Rectangles of 11 bytes can't be copied in whole dwords, and take another way.
TEST(SurfaceBlit, CopiesChromaBetweenRectanglesAtOddLines) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip141, sim::kChip146})
        for (const SurfaceFormat format : {NV12, P010})
            for (const float width : {11.0f, 16.0f}) {
                SCOPED_TRACE(testing::Message() << chip.family << ", " << width);
                BlitBed bed(chip);
                const OwnedSurface source = bed.Make(kWidth, kHeight, format),
                                   target = bed.Make(kWidth, kHeight, format);
                for (uint32_t y = 0; y < kHeight / 2; ++y)
                    std::ranges::fill(bed.Row(*source, 1, y), std::byte(y * 10));
                EXPECT_EQ(BlitSurface(*target, *source, {8, 9, 8 + width, 21}, {8, 5, 8 + width, 17}),
                          Status::Ok);
                // The picture moves down by four lines, which are two lines of chroma.
                for (const uint32_t y : {4u, 6u, 9u}) EXPECT_EQ(bed.At(*target, 1, 17, y), (y - 2) * 10);
            }
}

TEST(SurfaceBlit, CopiesAllChromaOfOddSizedRectangles) {
    constexpr uint32_t kSize = 128, kPixels = 101;  // of the surfaces, and of the copied rectangle
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip141, sim::kChip146})
        for (const uint32_t place : {8u, 9u}) {
            SCOPED_TRACE(testing::Message() << chip.family << " at " << place);
            BlitBed bed(chip);
            const OwnedSurface source = bed.MakeNv12(kSize, kSize), target = bed.Make(kSize, kSize, NV12);
            // Samples alternate between 20 and 220, so any filter would change them.
            for (uint32_t y = 0; y < kSize / 2; ++y)
                for (uint32_t x = 0; x < kSize; ++x)
                    bed.Row(*source, 1, y)[x] = std::byte(20 + x / 2 % 2 * 200);
            const auto at = [](uint32_t left) {
                const auto edge = static_cast<float>(left);
                return SurfaceRect{edge, edge, edge + kPixels, edge + kPixels};
            };
            EXPECT_EQ(BlitSurface(*target, *source, at(place), at(place + 8)), Status::Ok);
            // The picture moves by 8 pixels, which are four chroma samples of two bytes.
            const uint32_t first = place / 2, last = (place + kPixels) / 2 - 1;  // chroma samples
            for (uint32_t i = 2 * first; i < 2 * last + 2; ++i)
                EXPECT_EQ(bed.At(*target, 1, i, last), bed.At(*source, 1, i + 8, last + 4)) << i;
        }
}

TEST(SurfaceBlit, FillsPackedVideoFromOddPixels) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142})
        for (const SurfaceFormat format : {YUY2, UYVY}) {
            BlitBed bed(chip);
            const OwnedSurface video = bed.MakePlain(format, {7, 7, 7});
            constexpr uint32_t kFill = 0x00102030;  // Y, U, V
            ASSERT_EQ(FillByDrawing(*video, {5, 2, 9, 4}, kFill), Status::Ok);
            // Pixel 4 keeps its luma. Pixels 8 and 9 share a chroma sample, which comes from the second one.
            // These are the bytes of the pixels 4 to 9, from byte 8 on, in YUY2's order. UYVY swaps
            // neighbours.
            constexpr std::array kPacked{7, 0x20, 0x10, 0x30, 0x10, 0x20, 0x10, 0x30, 0x10, 7, 7, 7};
            for (uint32_t i = 0; i < kPacked.size(); ++i) {
                const uint32_t byte = 8 + (format == YUY2 ? i : i ^ 1);
                EXPECT_EQ(bed.At(*video, 0, byte, 3), kPacked[i]) << i;
            }
            EXPECT_EQ(bed.At(*video, 0, 14, 4), 7);  // below the rectangle
        }
}

/// Applications may keep many small pictures in one surface (an atlas), and show them in turn for each frame.
TEST(SurfaceBlit, AllocatesNoSurfacesWhenSourceRectanglesRepeat) {
    for (const SurfaceFormat format : {XRGB8888, NV12, YUY2}) {
        BlitBed bed(sim::kChip142);
        const OwnedSurface atlas = bed.MakePlain(format, {}), target = bed.Make(kWidth, kHeight, XRGB8888);
        const auto showAll = [&] {
            for (const SurfaceRect& part : {SurfaceRect{1, 1, 31, 11}, {33, 3, 45, 27}, {5, 17, 20, 30}})
                ASSERT_EQ(BlitSurface(*target, *atlas, WholeRect(*target), part), Status::Ok);
        };
        // Surfaces for cropped pictures may be created in the first rounds, but not later.
        showAll();
        showAll();
        const size_t begin = bed.bed.journal.calls.size();
        showAll();
        EXPECT_EQ(bed.bed.journal.Count(sim::Callback::CreateResource, begin), 0u)
            << GetSurfaceFormatName(format);
    }
}

}  // namespace
}  // namespace mmd::picture_part_test
