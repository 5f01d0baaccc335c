#include <algorithm>
#include <array>
#include <gtest/gtest.h>

#include "videoproc/common/csc_matrix.h"
#include "videoproc/scaling/picture_bed.h"
#include "videoproc/scaling/rgb_conversion.h"
#include "videoproc/scaling/stereo_output.h"
#include "videoproc/scaling/substream_blend.h"

namespace mmd::overlay_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

using enum SurfaceFormat;

constexpr uint32_t kWidth = 64, kHeight = 32;

/// The first GPU draws, the second one has only compute kernels.
constexpr sim::Chip kDrawingAndComputingGpus[] = {sim::kChip130, sim::kChip143};

/// A translucent overlay of one colour, in AYUV's order of bytes.
constexpr int kOverlayV = 200, kOverlayU = 60, kOverlayY = 240, kFifth = 51;  // alpha: a fifth of 255
constexpr std::array kOverlay{kOverlayV, kOverlayU, kOverlayY, kFifth};
constexpr int kVideoY = 40, kVideoChroma = 100;
/// That overlay over this video: 4/5 of the video and 1/5 of the overlay.
constexpr int kBlendedY = 80, kBlendedU = 92, kBlendedV = 120;

/// Repeats the four bytes in all of a plane.
void Fill(PictureBed& bed, const VideoSurface& surface, const std::array<int, 4>& bytes, size_t plane = 0) {
    for (uint32_t y = 0; y < kHeight / (plane + 1); ++y) {
        const auto row = bed.Row(surface, plane, y);
        for (size_t x = 0; x < row.size(); ++x) row[x] = std::byte(bytes[x % 4]);
    }
}

TEST(AyuvOverlayBlend, BlendsTranslucentPixelsOntoTheTargetRectangle) {
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        PictureBed bed(chip);
        const OwnedSurface overlay = bed.Make(kWidth, kHeight, AYUV8888);
        Fill(bed, *overlay, kOverlay);
        const OwnedSurface video = bed.Make(kWidth, kHeight, NV12), packed = bed.Make(kWidth, kHeight, YUY2);
        Fill(bed, *video, {kVideoY, kVideoY, kVideoY, kVideoY});
        Fill(bed, *video, {kVideoChroma, kVideoChroma, kVideoChroma, kVideoChroma}, 1);
        Fill(bed, *packed, {kVideoY, kVideoChroma, kVideoY, kVideoChroma});
        // Blend a part of 16 x 8 pixels onto the columns 8 to 23 and the lines 6 to 13, without scaling it.
        const SurfaceRect part{4, 2, 20, 10};
        EXPECT_EQ(BlendSubstream(*video, *overlay, part, {8, 6, 24, 14}), Status::Ok);
        EXPECT_EQ(BlendSubstream(*packed, *overlay, part, {8, 6, 24, 14}), Status::Ok);
        // Luma inside the rectangle, beside it, and below it.
        for (const uint32_t x : {8u, 23u}) EXPECT_EQ(bed.At(*video, 0, x, 13), kBlendedY);
        for (const uint32_t x : {7u, 24u}) EXPECT_EQ(bed.At(*video, 0, x, 13), kVideoY);
        EXPECT_EQ(bed.At(*video, 0, 8, 14), kVideoY);
        // U and V inside, and V to the left of it. Chroma line 3 belongs to the lines 6 and 7.
        EXPECT_EQ(bed.At(*video, 1, 8, 3), kBlendedU);
        EXPECT_EQ(bed.At(*video, 1, 9, 3), kBlendedV);
        EXPECT_EQ(bed.At(*video, 1, 7, 3), kVideoChroma);
        // YUY2 has two bytes for each pixel, so the rectangle begins at byte 16.
        constexpr std::array kPixels{kBlendedY, kBlendedU, kBlendedY, kBlendedV};
        for (uint32_t i = 0; i < 4; ++i) EXPECT_EQ(bed.At(*packed, 0, 16 + i, 6), kPixels[i]) << i;
        EXPECT_EQ(bed.At(*packed, 0, 15, 6), kVideoChroma);
        // An AYUV target isn't a video.
        EXPECT_EQ(BlendSubstream(*overlay, *overlay, part, {}), Status::Failed);
    }
}

/// No shader can write UYVY, so luma and chroma are written separately, as if they were planes. Of two pixels
/// with a common chroma sample, the second one determines it.
TEST(AyuvOverlayBlend, CoversUyvyVideoFromOddToOddPixels) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142}) {
        PictureBed bed(chip);
        const OwnedSurface overlay = bed.Make(kWidth, kHeight, AYUV8888),
                           video = bed.Make(kWidth, kHeight, UYVY);
        Fill(bed, *overlay, kOverlay);
        Fill(bed, *video, {kVideoChroma, kVideoY, kVideoChroma, kVideoY});
        // Covers the columns 9 to 22 of the video.
        ASSERT_EQ(BlendSubstream(*video, *overlay, {4, 2, 18, 10}, {9, 6, 23, 14}), Status::Ok);
        const auto row = bed.Row(*video, 0, 6);
        bed.At(*video, 0, 0, 0);  // submits the draws
        // Luma changes in the columns 9 to 22, chroma if the second pixel of a pair is one of these.
        for (uint32_t x = 0; x < kWidth; ++x) {
            SCOPED_TRACE(x);
            EXPECT_EQ(std::to_integer<int>(row[2 * x + 1]), x >= 9 && x < 23 ? kBlendedY : kVideoY);
            const bool isCovered = x / 2 * 2 + 1 >= 9 && x / 2 * 2 + 1 < 23;
            EXPECT_EQ(std::to_integer<int>(row[2 * x]), !isCovered   ? kVideoChroma
                                                        : x % 2 == 0 ? kBlendedU
                                                                     : kBlendedV);
        }
    }
}

/// Other layers are next to the source rectangle in the same surface, and must not bleed in.
TEST(AyuvOverlayBlend, IgnoresPixelsLeftOfTheSourceRectangle) {
    constexpr uint32_t kBegin = 9;  // first column that the layer covers
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip142})
        for (const SurfaceFormat format : {YUY2, UYVY}) {
            PictureBed bed(chip);
            const OwnedSurface overlay = bed.Make(kWidth, kHeight, AYUV8888),
                               video = bed.Make(kWidth, kHeight, format);
            // The layer is opaque. The five columns left of its source rectangle are filled with 255.
            Fill(bed, *overlay, {kOverlayV, kOverlayU, kOverlayY, 255});
            for (uint32_t y = 0; y < kHeight; ++y)
                std::ranges::fill(bed.Row(*overlay, 0, y).first(size_t{4} * 5), std::byte{255});
            Fill(bed, *video, {kVideoChroma, kVideoChroma, kVideoChroma, kVideoChroma});
            ASSERT_EQ(BlendSubstream(*video, *overlay, {5, 2, 19, 10}, {kBegin, 6, 23, 14}), Status::Ok);
            // The rectangle begins with the second pixel of a pair. That pixel determines the pair's chroma,
            // and the first one keeps its luma. Offsets in bytes: of the first covered pixel pair in its row,
            // and of U in a pair.
            const uint32_t pair = kBegin / 2 * 4, u = format == UYVY ? 0 : 1;
            EXPECT_EQ(bed.At(*video, 0, pair + u, 6), kOverlayU) << chip.family;
            EXPECT_EQ(bed.At(*video, 0, pair + u + 2, 6), kOverlayV) << chip.family;
            EXPECT_EQ(bed.At(*video, 0, pair + 1 - u, 6), kVideoChroma) << chip.family;
        }
}

/// The last pair of an odd width has only one pixel. That must not stretch the layer.
TEST(AyuvOverlayBlend, DoesNotShiftPixelsOnVideosOfOddWidth) {
    constexpr uint32_t kOdd = 31;
    for (const sim::Chip& chip : kDrawingAndComputingGpus)
        for (const SurfaceFormat format : {NV12, YUY2}) {
            PictureBed bed(chip);
            const OwnedSurface overlay = bed.Make(kOdd, kHeight, AYUV8888),
                               video = bed.Make(kOdd, kHeight, format);
            const auto lumaAt = [](uint32_t x) { return int(x * 53 % 200); };
            // A line of the layer is opaque, and has another luma in each pixel.
            for (uint32_t x = 0; x < kOdd; ++x)
                std::ranges::copy(
                    std::array{std::byte{128}, std::byte{128}, std::byte(lumaAt(x)), std::byte{255}},
                    &bed.Row(*overlay, 0, 9)[4 * x]);
            ASSERT_EQ(BlendSubstream(*video, *overlay, WholeRect(*overlay), WholeRect(*video)), Status::Ok);
            for (uint32_t x = 0; x < kOdd; ++x)
                EXPECT_EQ(bed.At(*video, 0, format == YUY2 ? 2 * x : x, 9), lumaAt(x))
                    << chip.family << ' ' << x;
        }
}

/// The chroma of the last column comes from the layer's last visible pixel, not from a cropped one.
TEST(AyuvOverlayBlend, TakesNoChromaFromCroppedPixelsAtOddWidths) {
    constexpr uint32_t kOdd = 31;
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        PictureBed bed(chip);
        const OwnedSurface overlay = bed.Make(kWidth, kHeight, AYUV8888),
                           video = bed.Make(kOdd, kHeight, YUY2);
        Fill(bed, *overlay, {90, 90, 90, 255});
        // The overlay is wider than the video. Its cropped pixels have another U.
        for (uint32_t x = kOdd; x < kWidth; ++x) bed.Row(*overlay, 0, 9)[4 * x + 1] = std::byte{240};
        const SurfaceRect all = WholeRect(*video);
        ASSERT_EQ(BlendSubstream(*video, *overlay, all, all), Status::Ok);
        // Compare U of the last two pixel pairs.
        for (const uint32_t x : {28u, 30u}) EXPECT_EQ(bed.At(*video, 0, 2 * x + 1, 9), 90) << chip.family;
    }
}

/// Unlike `BlendSubstream`, it writes the video and the overlay to another surface.
TEST(AyuvOverlayStage, CopiesAFrameAndBlendsAnOverlayOntoIt) {
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        SCOPED_TRACE(chip.family);
        PictureBed bed(chip);
        const OwnedSurface overlay = bed.Make(kWidth, kHeight, AYUV8888);
        Fill(bed, *overlay, kOverlay);
        const OwnedSurface frame = bed.Make(kWidth, kHeight, NV12), target = bed.Make(kWidth, kHeight, NV12);
        Fill(bed, *frame, {kVideoY, kVideoY, kVideoY, kVideoY});
        Fill(bed, *frame, {kVideoChroma, kVideoChroma, kVideoChroma, kVideoChroma}, 1);
        const SurfaceRect all = WholeRect(*frame), part{4, 2, 20, 10};
        const BlendLayer picture{*frame, all, all};
        EXPECT_EQ((AyuvOverlayStage{picture, {*overlay, part, {8, 6, 24, 14}}}.Run(*target)), Status::Ok);
        EXPECT_EQ(bed.At(*target, 0, 8, 13), kBlendedY);
        EXPECT_EQ(bed.At(*target, 1, 9, 3), kBlendedV);
        EXPECT_EQ(bed.At(*target, 0, 24, 13), kVideoY);

        // Compute kernels can't scale the overlay.
        const bool isDrawn = chip.family < kFirstKernelOnlyFamily;
        const AyuvOverlayStage larger{picture, {*overlay, part, {8, 6, 40, 22}}};
        EXPECT_EQ(larger.Run(*target), isDrawn ? Status::Ok : Status::NotSupported);
        EXPECT_EQ(bed.At(*target, 0, 39, 21), isDrawn ? kBlendedY : kVideoY);
        // The overlay has to be AYUV.
        EXPECT_EQ((AyuvOverlayStage{picture, picture}.Run(*target)), Status::Failed);
    }
}

TEST(AyuvOverlayBlend, CombinesBorderVideoAndOverlayInRgb) {
    const CscMatrix matrix(ColorConversion::Bt601ToStudioRgb);
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        SCOPED_TRACE(chip.family);
        PictureBed bed(chip);
        const OwnedSurface target = bed.Make(kWidth, kHeight, XRGB8888);
        const OwnedSurface video = bed.Make(kWidth, kHeight, NV12),
                           overlay = bed.Make(kWidth, kHeight, AYUV8888);
        Fill(bed, *video, {50, 50, 50, 50});
        Fill(bed, *video, {128, 128, 128, 128}, 1);
        Fill(bed, *overlay, {128, 128, 150, 128});  // a grey of 150, half transparent
        const SurfaceRect all{0, 0, kWidth, kHeight};
        // The video covers the columns 8 to 55, the overlay the columns 32 to 63 and the lines 8 to 23. The
        // rest is border, whose colour is given as AYUV: Y 110 (0x6E), U 128 and V 144 (0x90). Against a grey
        // of 110, that is 22 more red and 11 less green.
        EXPECT_EQ(BlendToRgb(*target, all, {*video, all, {8, 0, 56, 32}},
                             {*overlay, {0, 0, 8, 8}, {32, 8, 64, 24}}, 0xFF6E8090, matrix),
                  Status::Ok);
        // Blue, green and red.
        const auto pixel = [&](uint32_t x, uint32_t y) {
            return std::array{bed.At(*target, 0, 4 * x, y), bed.At(*target, 0, 4 * x + 1, y),
                              bed.At(*target, 0, 4 * x + 2, y)};
        };
        const auto expectNear = [&](const std::array<int, 3>& got, const std::array<int, 3>& wanted) {
            for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(got[i], wanted[i], 1);
        };
        expectNear(pixel(4, 16), {110, 99, 132});    // border
        expectNear(pixel(20, 16), {50, 50, 50});     // video
        expectNear(pixel(40, 16), {100, 100, 100});  // overlay over video
        expectNear(pixel(60, 16), {130, 124, 141});  // overlay over border
        expectNear(pixel(40, 4), {50, 50, 50});      // video above the overlay
    }
}

/// A video with an overlay is drawn by another program than one without. The overlay is fully transparent, so
/// both must look the same.
TEST(AyuvOverlayBlend, DoesNotShiftTheVideosChromaInRgb) {
    constexpr uint32_t kSize = 96;
    PictureBed bed(sim::kChip130);
    const OwnedSurface video = bed.MakeNv12(kSize, kSize), overlay = bed.Make(kSize, kSize, AYUV8888);
    const OwnedSurface alone = bed.Make(kSize, kSize, XRGB8888), blended = bed.Make(kSize, kSize, XRGB8888);
    const SurfaceRect all = WholeRect(*alone), odd{0, 0, 79, 77};
    const CscMatrix matrix(*video);
    // Enlarge an odd source rectangle to the whole target, without and with the overlay.
    EXPECT_EQ(ConvertToRgb(*alone, *video, all, odd, {.matrix = &matrix}), Status::Ok);
    EXPECT_EQ(BlendToRgb(*blended, all, {*video, odd, all}, {*overlay, all, all}, 0, matrix), Status::Ok);
    for (uint32_t x = 4; x < 4 * 90; x += 4)
        for (uint32_t i = 0; i < 3; ++i)
            EXPECT_NEAR(bed.At(*blended, 0, x + i, 85), bed.At(*alone, 0, x + i, 85), 3) << x;
}

/// In an odd width, the last chroma sample is at the edge, a quarter of the way from the last pixel to the
/// one before.
TEST(AyuvOverlayBlend, ShowsTheVideosLastChromaSampleAtOddWidths) {
    constexpr uint32_t kOdd = 33;
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        PictureBed bed(chip);
        const OwnedSurface video = bed.Make(kOdd, kHeight, NV12), overlay = bed.Make(kOdd, kHeight, AYUV8888),
                           target = bed.Make(kOdd, kHeight, XRGB8888);
        Fill(bed, *video, {100, 100, 100, 100});
        Fill(bed, *video, {128, 128, 128, 128}, 1);
        for (uint32_t y = 0; y < kHeight / 2; ++y) bed.Row(*video, 1, y)[kOdd - 1] = std::byte{168};
        const SurfaceRect all = WholeRect(*video);
        const CscMatrix matrix(ColorConversion::Bt601ToStudioRgb);
        EXPECT_EQ(BlendToRgb(*target, all, {*video, all, all}, {*overlay, all, all}, 0, matrix), Status::Ok);
        // The last U is 168 instead of 128. 30 of these 40 are left in the last pixel, at 1.73 for blue
        // (BT.601).
        EXPECT_NEAR(bed.At(*target, 0, 4 * (kOdd - 1), 16), 100 + 1.73 * 30, 3) << chip.family;
    }
}

TEST(StereoOutput, InterleavesBothViewsAndMakesAnaglyphs) {
    constexpr uint32_t kLeft = 40, kRight = 90;
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        PictureBed bed(chip);
        const OwnedSurface left = bed.Make(kWidth, kHeight, XRGB8888),
                           right = bed.Make(kWidth, kHeight, XRGB8888);
        const OwnedSurface target = bed.Make(kWidth, kHeight, XRGB8888);
        Fill(bed, *left, {kLeft, kLeft, kLeft, 255});
        Fill(bed, *right, {kRight, kRight, kRight, 255});
        // The right view begins at (2, 1) of its surface, so its pixel (9, 5) is shown at (7, 4).
        bed.Row(*right, 0, 5)[4 * 9] = std::byte{7};
        const StereoPicture picture{
            *target, *left, *right, {0, 0, 32, 16}, /*leftStart=*/{}, /*rightStart=*/{2, 1}};
        const auto blueAt = [&](uint32_t x, uint32_t y) {
            return static_cast<uint32_t>(bed.At(*target, 0, 4 * x, y));
        };
        const auto expectView = [&](uint32_t x, uint32_t y, bool isFirst) {
            EXPECT_EQ(blueAt(x, y), isFirst ? kLeft : kRight) << x << ' ' << y << " on " << chip.family;
        };
        // Pixel (4, 4) shows the left view. So does the next one in its row if whole rows alternate, the next
        // in its column if whole columns do, and the diagonal one on a checkerboard.
        for (const ViewLayout layout : {ViewLayout::Checkerboard, ViewLayout::Rows, ViewLayout::Columns}) {
            EXPECT_EQ(InterleaveViews(picture, layout), Status::Ok);
            expectView(4, 4, true);
            expectView(5, 4, layout == ViewLayout::Rows);
            expectView(4, 5, layout == ViewLayout::Columns);
            expectView(5, 5, layout == ViewLayout::Checkerboard);
        }
        EXPECT_EQ(blueAt(40, 4), 0) << "wrote outside the target rectangle";

        // An anaglyph has red from the left view, green and blue from the right one.
        EXPECT_EQ(MakeAnaglyph(picture), Status::Ok);
        EXPECT_EQ(blueAt(4, 4), kRight);
        EXPECT_EQ(blueAt(7, 4), 7);  // the right view is read from (2, 1) on
        EXPECT_EQ(static_cast<uint32_t>(bed.At(*target, 0, 4 * 4 + 2, 4)), kLeft);
        // Views of different sizes don't fit.
        const OwnedSurface other = bed.Make(kWidth, kHeight / 2, XRGB8888);
        EXPECT_EQ(MakeAnaglyph({*target, *left, *other, {0, 0, 32, 16}}), Status::Failed);
    }
}

}  // namespace
}  // namespace mmd::overlay_test
