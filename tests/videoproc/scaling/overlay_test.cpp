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

using enum SurfaceFormat;

constexpr uint32_t kWidth = 64, kHeight = 32;

/// One GPU draws, and the other needs compute kernels.
constexpr sim::Chip kBothWays[] = {sim::kChip130, sim::kChip143};

void Fill(PictureBed& bed, const VideoSurface& surface, const std::array<int, 4>& bytes, size_t plane = 0) {
    for (uint32_t y = 0; y < kHeight / (plane + 1); ++y) {
        const auto row = bed.Row(surface, plane, y);
        for (size_t x = 0; x < row.size(); ++x) row[x] = std::byte(bytes[x % 4]);
    }
}

TEST(SubstreamBlend, CoversPartsOfAVideo) {
    for (const sim::Chip& chip : kBothWays) {
        PictureBed bed(chip);
        const OwnedSurface over = bed.Make(kWidth, kHeight, AYUV8888);
        Fill(bed, *over, {200, 60, 240, 51});  // V, U, Y, and an alpha of a fifth
        const OwnedSurface video = bed.Make(kWidth, kHeight, NV12), packed = bed.Make(kWidth, kHeight, YUY2);
        Fill(bed, *video, {40, 40, 40, 40});
        Fill(bed, *video, {100, 100, 100, 100}, 1);
        Fill(bed, *packed, {40, 100, 40, 100});
        const SurfaceRect part{4, 2, 20, 10};
        EXPECT_EQ(BlendSubstream(*video, *over, part, {8, 6, 24, 14}), Status::Ok);
        EXPECT_EQ(BlendSubstream(*packed, *over, part, {8, 6, 24, 14}), Status::Ok);
        for (const uint32_t x : {8u, 23u}) EXPECT_EQ(bed.At(*video, 0, x, 13), 80);
        for (const uint32_t x : {7u, 24u}) EXPECT_EQ(bed.At(*video, 0, x, 13), 40);
        EXPECT_EQ(bed.At(*video, 0, 8, 14), 40);
        EXPECT_EQ(bed.At(*video, 1, 8, 3), 92);
        EXPECT_EQ(bed.At(*video, 1, 9, 3), 120);
        EXPECT_EQ(bed.At(*video, 1, 7, 3), 100);
        constexpr std::array kPixels{80, 92, 80, 120};
        for (uint32_t i = 0; i < 4; ++i) EXPECT_EQ(bed.At(*packed, 0, 16 + i, 6), kPixels[i]) << i;
        EXPECT_EQ(bed.At(*packed, 0, 15, 6), 100);
        EXPECT_EQ(BlendSubstream(*over, *over, part, {}), Status::Failed);
    }
}

/// No program can write this layout, but those for planes can write its components. Of two pixels with a
/// common chroma sample, the second one determines it.
TEST(SubstreamBlend, CoversAnyPixelsOfUyvy) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142}) {
        PictureBed bed(chip);
        const OwnedSurface over = bed.Make(kWidth, kHeight, AYUV8888),
                           video = bed.Make(kWidth, kHeight, UYVY);
        Fill(bed, *over, {200, 60, 240, 51});
        Fill(bed, *video, {100, 40, 100, 40});
        ASSERT_EQ(BlendSubstream(*video, *over, {4, 2, 18, 10}, {9, 6, 23, 14}), Status::Ok);
        const auto row = bed.Row(*video, 0, 6);
        bed.At(*video, 0, 0, 0);  // submits the draws
        for (uint32_t x = 0; x < kWidth; ++x) {
            SCOPED_TRACE(x);
            EXPECT_EQ(std::to_integer<int>(row[2 * x + 1]), x >= 9 && x < 23 ? 80 : 40);
            const bool isCovered = x / 2 * 2 + 1 >= 9 && x / 2 * 2 + 1 < 23;
            EXPECT_EQ(std::to_integer<int>(row[2 * x]), !isCovered ? 100 : x % 2 == 0 ? 92 : 120);
        }
    }
}

/// Other layers are next to the source rectangle in the same surface, and must not bleed in.
TEST(SubstreamBlend, BeginsWithTheTextsOwnColorAtAnyPixel) {
    constexpr uint32_t kBegin = 9;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip142})
        for (const SurfaceFormat format : {YUY2, UYVY}) {
            PictureBed bed(chip);
            const OwnedSurface over = bed.Make(kWidth, kHeight, AYUV8888),
                               video = bed.Make(kWidth, kHeight, format);
            Fill(bed, *over, {200, 60, 240, 255});
            for (uint32_t y = 0; y < kHeight; ++y)
                std::ranges::fill(bed.Row(*over, 0, y).first(size_t{4} * 5), std::byte{255});
            Fill(bed, *video, {100, 100, 100, 100});
            ASSERT_EQ(BlendSubstream(*video, *over, {5, 2, 19, 10}, {kBegin, 6, 23, 14}), Status::Ok);
            const uint32_t pair = kBegin / 2 * 4, u = format == UYVY ? 0 : 1;
            EXPECT_EQ(bed.At(*video, 0, pair + u, 6), 60) << chip.family;
            EXPECT_EQ(bed.At(*video, 0, pair + u + 2, 6), 200) << chip.family;
            EXPECT_EQ(bed.At(*video, 0, pair + 1 - u, 6), 100) << chip.family;
        }
}

/// The last pair of an odd width has only one pixel. That must not stretch the layer.
TEST(SubstreamBlend, KeepsEachPixelInPlaceOnOddVideos) {
    constexpr uint32_t kOdd = 31;
    for (const sim::Chip& chip : kBothWays)
        for (const SurfaceFormat format : {NV12, YUY2}) {
            PictureBed bed(chip);
            const OwnedSurface over = bed.Make(kOdd, kHeight, AYUV8888),
                               video = bed.Make(kOdd, kHeight, format);
            const auto lumaAt = [](uint32_t x) { return int(x * 53 % 200); };
            for (uint32_t x = 0; x < kOdd; ++x)
                std::ranges::copy(
                    std::array{std::byte{128}, std::byte{128}, std::byte(lumaAt(x)), std::byte{255}},
                    &bed.Row(*over, 0, 9)[4 * x]);
            ASSERT_EQ(BlendSubstream(*video, *over, WholeRect(*over), WholeRect(*video)), Status::Ok);
            for (uint32_t x = 0; x < kOdd; ++x)
                EXPECT_EQ(bed.At(*video, 0, format == YUY2 ? 2 * x : x, 9), lumaAt(x))
                    << chip.family << ' ' << x;
        }
}

/// The chroma of the last column comes from the layer's last visible pixel, not from a cropped one.
TEST(SubstreamBlend, ShowsNothingOfWhatIsCutOffOnOddVideos) {
    constexpr uint32_t kOdd = 31;
    for (const sim::Chip& chip : kBothWays) {
        PictureBed bed(chip);
        const OwnedSurface over = bed.Make(kWidth, kHeight, AYUV8888), video = bed.Make(kOdd, kHeight, YUY2);
        Fill(bed, *over, {90, 90, 90, 255});
        for (uint32_t x = kOdd; x < kWidth; ++x) bed.Row(*over, 0, 9)[4 * x + 1] = std::byte{240};
        const SurfaceRect all = WholeRect(*video);
        ASSERT_EQ(BlendSubstream(*video, *over, all, all), Status::Ok);
        for (const uint32_t x : {28u, 30u}) EXPECT_EQ(bed.At(*video, 0, 2 * x + 1, 9), 90) << chip.family;
    }
}

TEST(AyuvOverlayStage, ShowsAFrameUnderAText) {
    for (const sim::Chip& chip : kBothWays) {
        SCOPED_TRACE(chip.family);
        PictureBed bed(chip);
        const OwnedSurface over = bed.Make(kWidth, kHeight, AYUV8888);
        Fill(bed, *over, {200, 60, 240, 51});
        const OwnedSurface frame = bed.Make(kWidth, kHeight, NV12), target = bed.Make(kWidth, kHeight, NV12);
        Fill(bed, *frame, {40, 40, 40, 40});
        Fill(bed, *frame, {100, 100, 100, 100}, 1);
        const SurfaceRect all = WholeRect(*frame), part{4, 2, 20, 10};
        const BlendLayer picture{*frame, all, all};
        EXPECT_EQ((AyuvOverlayStage{picture, {*over, part, {8, 6, 24, 14}}}.Run(*target)), Status::Ok);
        EXPECT_EQ(bed.At(*target, 0, 8, 13), 80);
        EXPECT_EQ(bed.At(*target, 1, 9, 3), 120);
        EXPECT_EQ(bed.At(*target, 0, 24, 13), 40);

        const bool isDrawn = chip.family < 143;
        const AyuvOverlayStage larger{picture, {*over, part, {8, 6, 40, 22}}};
        EXPECT_EQ(larger.Run(*target), isDrawn ? Status::Ok : Status::NotSupported);
        EXPECT_EQ(bed.At(*target, 0, 39, 21), isDrawn ? 80 : 40);
        EXPECT_EQ((AyuvOverlayStage{picture, picture}.Run(*target)), Status::Failed);
    }
}

TEST(SubstreamBlend, DrawsVideoBorderAndOverlayAtOnce) {
    const CscMatrix matrix(ColorConversion::Bt601ToStudioRgb);
    for (const sim::Chip& chip : kBothWays) {
        SCOPED_TRACE(chip.family);
        PictureBed bed(chip);
        const OwnedSurface target = bed.Make(kWidth, kHeight, XRGB8888);
        const OwnedSurface video = bed.Make(kWidth, kHeight, NV12),
                           over = bed.Make(kWidth, kHeight, AYUV8888);
        Fill(bed, *video, {50, 50, 50, 50});
        Fill(bed, *video, {128, 128, 128, 128}, 1);
        Fill(bed, *over, {128, 128, 150, 128});
        const SurfaceRect all{0, 0, kWidth, kHeight};
        EXPECT_EQ(BlendToRgb(*target, all, {*video, all, {8, 0, 56, 32}},
                             {*over, {0, 0, 8, 8}, {32, 8, 64, 24}}, 0xFF6E8090, matrix),
                  Status::Ok);
        const auto pixel = [&](uint32_t x, uint32_t y) {
            return std::array{bed.At(*target, 0, 4 * x, y), bed.At(*target, 0, 4 * x + 1, y),
                              bed.At(*target, 0, 4 * x + 2, y)};
        };
        const auto expectNear = [&](const std::array<int, 3>& got, const std::array<int, 3>& wanted) {
            for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(got[i], wanted[i], 1);
        };
        expectNear(pixel(4, 16), {110, 99, 132});
        expectNear(pixel(20, 16), {50, 50, 50});
        expectNear(pixel(40, 16), {100, 100, 100});
        expectNear(pixel(60, 16), {130, 124, 141});
        expectNear(pixel(40, 4), {50, 50, 50});
    }
}

TEST(SubstreamBlend, ColorsDontMoveWhenAnOverlayAppears) {
    constexpr uint32_t kSize = 96;
    PictureBed bed(sim::kChip130);
    const OwnedSurface video = bed.MakeNv12(kSize, kSize), over = bed.Make(kSize, kSize, AYUV8888);
    const OwnedSurface alone = bed.Make(kSize, kSize, XRGB8888), blended = bed.Make(kSize, kSize, XRGB8888);
    const SurfaceRect all = WholeRect(*alone), odd{0, 0, 79, 77};
    const CscMatrix matrix(*video);
    EXPECT_EQ(ConvertToRgb(*alone, *video, all, odd, {.matrix = &matrix}), Status::Ok);
    EXPECT_EQ(BlendToRgb(*blended, all, {*video, odd, all}, {*over, all, all}, 0, matrix), Status::Ok);
    for (uint32_t x = 4; x < 4 * 90; x += 4)
        for (uint32_t i = 0; i < 3; ++i)
            EXPECT_NEAR(bed.At(*blended, 0, x + i, 85), bed.At(*alone, 0, x + i, 85), 3) << x;
}

/// In an odd width, the last chroma sample is at the edge, a quarter of the way from the last pixel to the
/// one before.
TEST(SubstreamBlend, LastColumnsKeepTheirColors) {
    constexpr uint32_t kOdd = 33;
    for (const sim::Chip& chip : kBothWays) {
        PictureBed bed(chip);
        const OwnedSurface video = bed.Make(kOdd, kHeight, NV12), over = bed.Make(kOdd, kHeight, AYUV8888),
                           target = bed.Make(kOdd, kHeight, XRGB8888);
        Fill(bed, *video, {100, 100, 100, 100});
        Fill(bed, *video, {128, 128, 128, 128}, 1);
        for (uint32_t y = 0; y < kHeight / 2; ++y) bed.Row(*video, 1, y)[kOdd - 1] = std::byte{168};
        const SurfaceRect all = WholeRect(*video);
        const CscMatrix matrix(ColorConversion::Bt601ToStudioRgb);
        EXPECT_EQ(BlendToRgb(*target, all, {*video, all, all}, {*over, all, all}, 0, matrix), Status::Ok);
        EXPECT_NEAR(bed.At(*target, 0, 4 * (kOdd - 1), 16), 100 + 1.73 * 30, 3) << chip.family;
    }
}

TEST(StereoOutput, MixesViews) {
    constexpr uint32_t kLeft = 40, kRight = 90;
    for (const sim::Chip& chip : kBothWays) {
        PictureBed bed(chip);
        const OwnedSurface left = bed.Make(kWidth, kHeight, XRGB8888),
                           right = bed.Make(kWidth, kHeight, XRGB8888);
        const OwnedSurface target = bed.Make(kWidth, kHeight, XRGB8888);
        Fill(bed, *left, {kLeft, kLeft, kLeft, 255});
        Fill(bed, *right, {kRight, kRight, kRight, 255});
        bed.Row(*right, 0, 5)[4 * 9] = std::byte{7};
        const StereoPicture picture{*target, *left, *right, {0, 0, 32, 16}, {}, {2, 1}};
        const auto blueAt = [&](uint32_t x, uint32_t y) {
            return static_cast<uint32_t>(bed.At(*target, 0, 4 * x, y));
        };
        const auto expect = [&](uint32_t x, uint32_t y, bool isFirst) {
            EXPECT_EQ(blueAt(x, y), isFirst ? kLeft : kRight) << x << ' ' << y << " on " << chip.family;
        };
        for (const ViewLayout layout : {ViewLayout::Checkerboard, ViewLayout::Rows, ViewLayout::Columns}) {
            EXPECT_EQ(InterleaveViews(picture, layout), Status::Ok);
            expect(4, 4, true);
            expect(5, 4, layout == ViewLayout::Rows);
            expect(4, 5, layout == ViewLayout::Columns);
            expect(5, 5, layout == ViewLayout::Checkerboard);
        }
        EXPECT_EQ(blueAt(40, 4), 0);
        EXPECT_EQ(MakeAnaglyph(picture), Status::Ok);
        EXPECT_EQ(blueAt(4, 4), kRight);
        EXPECT_EQ(blueAt(7, 4), 7);  // each view has an offset of its own
        EXPECT_EQ(static_cast<uint32_t>(bed.At(*target, 0, 4 * 4 + 2, 4)), kLeft);
        const OwnedSurface other = bed.Make(kWidth, kHeight / 2, XRGB8888);
        EXPECT_EQ(MakeAnaglyph({*target, *left, *other, {0, 0, 32, 16}}), Status::Failed);
    }
}

}  // namespace
}  // namespace mmd::overlay_test
