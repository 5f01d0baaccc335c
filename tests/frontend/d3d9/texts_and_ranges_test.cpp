// Graphics layers over videos, and videos with full or studio range.

#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <vector>

#include "frontend/d3d9/processor_player.h"

namespace mmd::texts_and_ranges_test {
namespace {

using namespace processor_player;

// The player shows videos of 64 x 32 pixels (`kWidth`, `kHeight`) in a window of 128 x 96. `MakeVideo` takes
// the luma of each line, and U and V, which are 128 for grey. `Show` returns 0 if the frame was drawn.
// `kWindow` is the whole window, and `kAll` its upper left part of the video's size, in which the video isn't
// scaled.

constexpr int32_t kOne = 65536;           // unit of the colour controls
constexpr uint32_t kFullRange = 1 << 12;  // a bit of a sample's format

/// A layer that is opaque white on the left, and invisible on the right.
sim::SurfaceHandle MakeText(Player& player) {
    const sim::SurfaceHandle text =
        player.dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = kAyuv});
    constexpr std::array kWhite{128, 128, 235, 255};  // V, U, Y and alpha
    for (uint32_t y = 0; y < kHeight; ++y)
        for (uint32_t x = 0; x < 4 * kWidth; ++x)
            player.dx9.View(text).Row(0, y)[x] = std::byte(x < 2 * kWidth ? kWhite[x % 4] : 0);
    return text;
}

/// A byte of a row in a plane of the window.
int ByteAt(Player& player, size_t plane, uint32_t x, uint32_t y) {
    return std::to_integer<int>(player.dx9.View(player.window).Row(plane, y)[x]);
}

/// The colours of invisible pixels must not bleed into the edges of the letters.
TEST(SubtitlesOverVideo, HaveNoColorFringesAtAnyScale) {
    constexpr int kFilm = 180;
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const uint32_t format : {kXrgb, sim::kNv12, kYuy2})
            for (const HostRect& place :
                 {HostRect{0, 0, 128, 64}, {0, 0, 90, 50}, {0, 0, 64, 32}, {0, 0, 13, 8}, {0, 0, 7, 5}}) {
                SCOPED_TRACE(testing::Message() << chip.family << ' ' << format << ' ' << place.right);
                Player player(chip, processor::kProgressive, format);
                player.Add(player.MakeVideo([](uint32_t) { return kFilm; }), kWindow);
                player.Add(MakeText(player), place, HostSampleFormat::Overlay);
                ASSERT_EQ(player.Show(), 0u);
                // Looks at a row that crosses the text.
                const auto y = uint32_t(place.bottom / 3);
                const uint32_t step = format == kXrgb ? 4 : format == kYuy2 ? 2 : 1;  // bytes of a pixel
                // In RGB, luma 180 is 191. From the text at the left to the video at the right, the
                // brightness may only fall.
                const int film = format == kXrgb ? 191 : kFilm, text = format == kXrgb ? 255 : 235;
                int last = text;
                for (uint32_t x = 0; x < 128; ++x) {
                    const int luma = ByteAt(player, 0, step * x, y);
                    EXPECT_LE(luma, last + 1) << x;
                    EXPECT_GE(luma, film - 1) << x;
                    last = luma;
                    // Chroma is neutral everywhere. RGB has none, and YUY2 has it in every second byte.
                    const int chroma = format == sim::kNv12 ? ByteAt(player, 1, x, y / 2)
                                       : format == kYuy2    ? ByteAt(player, 0, 2 * x + 1, y)
                                                            : 128;
                    EXPECT_NEAR(chroma, 128, 1) << x;
                }
                EXPECT_NEAR(last, film, 1);
            }
}

/// A layer's programs are used for the first time while the GPU is busy or hangs. The library mustn't wait
/// for it.
TEST(SubtitlesOverVideo, AppearWithoutWaitingForABusyGpu) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const uint32_t format : {kXrgb, sim::kNv12, kYuy2}) {
            SCOPED_TRACE(testing::Message() << chip.family << ' ' << format);
            Player player(chip, processor::kProgressive, format);
            player.Add(player.MakeVideo([](uint32_t) { return 126; }), kWindow);
            ASSERT_EQ(player.Show(), 0u);
            // The GPU stands still. Calls that wait for it time out and are counted.
            player.bed.gpu.Hold();
            player.bed.faults.GiveUpWaiting(true);
            ASSERT_EQ(player.Show(), 0u);
            player.Add(MakeText(player), kAll, HostSampleFormat::Overlay);
            for (int i = 0; i < 5; ++i) EXPECT_EQ(player.Show(), 0u);
            EXPECT_EQ(player.bed.faults.WaitsInVain(), 0u);
            player.bed.faults.GiveUpWaiting(false);
            player.bed.gpu.Release();
            EXPECT_GE(ByteAt(player, /*plane=*/0, 8, 8), 234) << "the white text, once the GPU works again";
        }
}

TEST(SubtitlesOverVideo, FailInUnsupportedFormats) {
    constexpr uint32_t kArgb = 21;  // Direct3D 9's number of the format
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const uint32_t format : {kXrgb, kArgb}) {
            Player player(chip);
            player.Add(player.MakeVideo([](uint32_t) { return 126; }), kWindow);
            player.Add(player.dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = format}), kAll,
                       HostSampleFormat::Overlay);
            EXPECT_NE(player.Show(), 0u) << chip.family << ' ' << format;
        }
}

/// Contrast multiplies the distance from black, which is 16 in studio range and 0 in full range. The upper
/// half of the picture is black, the lower half lies 50 above that.
TEST(VideoColorRange, KeepsTheBlackLevelAtAnyContrast) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const int32_t contrast : {kOne * 7 / 10, kOne * 7 / 5}) {
            SCOPED_TRACE(testing::Message() << chip.family << ' ' << contrast);
            // RGB in studio range, which settings choose.
            Player limited(chip, processor::kProgressive, kXrgb,
                           {{"DynamicRange", "1"}, {"CmMode_ColorRange", "1"}});
            limited.Add(limited.MakeVideo([](uint32_t line) { return line < 16 ? 16 : 66; }), kWindow);
            limited.blit.colors = {0, contrast, 0, kOne};  // brightness, contrast, hue and saturation
            ASSERT_EQ(limited.Show(), 0u);
            ExpectNear(limited.At(50, 10), {16, 16, 16});
            const int grey = 16 + 50 * contrast / kOne;
            ExpectNear(limited.At(50, 90), {grey, grey, grey});

            // YUV in full range, as the video has it.
            Player planes(chip, processor::kProgressive, sim::kNv12);
            planes.Add(planes.MakeVideo([](uint32_t line) { return line < 16 ? 0 : 50; }), kWindow);
            planes.samples[0].format |= kFullRange;
            planes.blit.colors = limited.blit.colors;
            ASSERT_EQ(planes.Show(), 0u);
            EXPECT_NEAR(ByteAt(planes, 0, 50, 10), 0, 1);
            EXPECT_NEAR(ByteAt(planes, 0, 50, 90), 50 * contrast / kOne, 1);
        }
}

/// Shadows and highlights of full-range videos, from 0 to 255, survive the improvements.
TEST(VideoColorRange, KeepsFullRangeBlackAndWhiteWithSharpeningAndGamma) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(chip.family);
        // Three bands of 11 lines, which the window shows around the rows 10, 48 and 90.
        const auto show = [&](Player& player) {
            player.Add(player.MakeVideo([](uint32_t line) {
                return std::array{0, 74, 255}[line / 11];
            }),
                       kWindow);
            player.samples[0].format |= kFullRange;
            ASSERT_EQ(player.Show(), 0u);
        };
        constexpr std::pair kSharpens{"CmMode_DetailEnhance", "8"};  // after scaling
        Player sharp(chip, processor::kProgressive, kXrgb, {kSharpens});
        show(sharp);
        ExpectNear(sharp.At(50, 10), {0, 0, 0}, 3);
        ExpectNear(sharp.At(50, 90), {255, 255, 255}, 3);

        if (chip.family >= 143) continue;  // no programs for sharpening, and for gamma on YUV outputs
        EXPECT_GT(sharp.At(50, 36)[0], 80) << "next to black, sharpening brightens the grey of 74";
        Player dark(chip, processor::kProgressive, sim::kNv12,
                    {{"StaticGamma_ENABLE", "1"}, {"StaticGamma", "220"}, {"CmMode_StaticGamma", "1"}});
        show(dark);
        EXPECT_NEAR(ByteAt(dark, 0, 50, 10), 0, 2);
        EXPECT_NEAR(ByteAt(dark, 0, 50, 48), 255 * std::pow(74 / 255.0, 1 / 2.2), 2) << "a gamma of 2.2";
        EXPECT_NEAR(ByteAt(dark, 0, 50, 90), 255, 2);
    }
}

/// In 4:2:0 outputs four pixels share a chroma sample. At odd positions some of them belong to the video.
/// With left siting, the pixel before the pair contributes, too.
TEST(SubtitlesOverVideo, BlendChromaWithTheVideoAtOddPositionsOnNv12) {
    constexpr int kSide = 5;                // size of the subtitle
    constexpr int kFilm = 128, kText = 60;  // U of the video and of the subtitle
    constexpr HostRect kPart{0, 0, kSide, kSide};
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const auto& [left, top] : {std::pair{20, 10}, {21, 11}, {22, 13}, {59, 27}}) {
            SCOPED_TRACE(testing::Message() << chip.family << " at " << left << ", " << top);
            Player player(chip, processor::kProgressive, sim::kNv12);
            const sim::SurfaceHandle text =
                player.dx9.CreateSurface({.width = 16, .height = 16, .format = kAyuv});
            for (uint32_t y = 0; y < 16; ++y)
                for (uint32_t x = 0; x < 16; ++x) {
                    const auto pixel = player.dx9.View(text).Row(0, y).subspan(4 * x);
                    // V, U, Y and alpha.
                    for (const auto& [byte, value] : {std::pair{0, 200}, {1, kText}, {2, 180}, {3, 255}})
                        pixel[size_t(byte)] = std::byte(value);
                }
            player.Add(player.MakeVideo([](uint32_t) { return 100; }), kAll);
            player.Add(text, {left, top, left + kSide, top + kSide}, HostSampleFormat::Overlay);
            player.samples.back().source = kPart;
            ASSERT_EQ(player.Show(), 0u);
            // Each chroma sample is a mean of eight: two lines, and with left siting the columns 2x - 1 to 2x
            // + 1, of which 2x counts twice. Counts those that the subtitle covers.
            const auto overlap = [](int pixel, int first) {  // of two pixels with those from `first` on
                return std::max(std::min(pixel + 2, first + kSide) - std::max(pixel, first), 0);
            };
            for (int y = 4; y < 16; ++y)
                for (int x = 8; x < 32; ++x) {
                    const int across = overlap(2 * x - 1, left) + overlap(2 * x, left),
                              down = overlap(2 * y, top);
                    const auto code = player.dx9.View(player.window).Row(1, uint32_t(y))[2 * size_t(x)];
                    EXPECT_NEAR(std::to_integer<int>(code), kFilm + across * down * (kText - kFilm) / 8, 1)
                        << x << ", " << y;
                }
        }
}

/// A layer of 16 x 16 pixels in one colour, with a U of 60 and a V of 180.
sim::SurfaceHandle MakeBox(Player& player, int luma, int alpha = 255) {
    const sim::SurfaceHandle box = player.dx9.CreateSurface({.width = 16, .height = 16, .format = kAyuv});
    for (uint32_t y = 0; y < 16; ++y)
        for (uint32_t x = 0; x < 64; ++x)
            player.dx9.View(box).Row(0, y)[x] = std::byte(std::array{180, 60, luma, alpha}[x % 4]);
    return box;
}

/// Adds the whole layer above all samples so far.
void AddText(Player& player, sim::SurfaceHandle text, const HostRect& place) {
    player.Add(text, place, HostSampleFormat::Overlay);
    player.samples.back().source = {0, 0, 16, 16};
}

TEST(SubtitlesOverVideo, KeepTheirColorsOnAyuvTargets) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(chip.family);
        Player player(chip, processor::kProgressive, kAyuv);
        player.Add(player.MakeVideo([](uint32_t) { return 100; }), kAll);
        AddText(player, MakeBox(player, /*luma=*/200), {8, 8, 24, 24});
        ASSERT_EQ(player.Show(), 0u);
        // `At` returns the third, second and first byte of a pixel, which are Y, U and V here.
        ExpectNear(player.At(16, 16), {200, 60, 180});
        ExpectNear(player.At(40, 16), {100, 128, 128});
    }
}

/// Each subtitle may add two passes, or four if it is scaled, and all together five more.
TEST(SubtitlesOverVideo, NeedAtMostAFewGpuPassesEach) {
    // Number of subtitles, their size on the window (16 is unscaled), and the most passes that they may add.
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const uint32_t format : {sim::kNv12, sim::kP010})
            for (const auto& [texts, size, most] :
                 {std::array{1, 16, 7}, {5, 16, 15}, {15, 16, 35}, {15, 20, 65}}) {
                Player player(chip, processor::kProgressive, format);
                // Repeated pictures need less work than new ones, so the video must continue.
                const auto showNext = [&] {
                    HostVideoSample& film = player.samples[0];
                    player.blit.targetTime = film.startTime = film.endTime;
                    film.endTime += 400;
                    EXPECT_EQ(player.Show(), 0u);
                };
                // Counts the GPU's passes for a frame, after one that may prepare something.
                const auto count = [&] {
                    int passes = 0;
                    showNext();
                    player.bed.gpu.Watch([&](const sim::ProgramStart&) { ++passes; });
                    showNext();
                    player.bed.gpu.Watch({});
                    return passes;
                };
                player.Add(player.MakeVideo([](uint32_t) { return 100; }), kAll);
                const int film = count();
                for (int i = 0; i < texts; ++i) {
                    const int left = 3 + i % 5 * 21, top = 5 + i / 5 * 30;
                    AddText(player, MakeBox(player, /*luma=*/200), {left, top, left + size, top + size});
                }
                EXPECT_LE(count() - film, most)
                    << chip.family << ' ' << format << ' ' << texts << " of " << size;
            }
}

/// Layers that overlap others take another way to the target than those that don't. All must be blended in
/// their order.
TEST(SubtitlesOverVideo, AreBlendedInOrderWhereTheyOverlap) {
    std::minstd_rand random(7);
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        Player player(chip, processor::kProgressive, sim::kNv12);
        player.Add(player.MakeVideo([](uint32_t) { return 20; }), kWindow);
        // Adds 15 layers at random positions, and blends the same into `wanted`, the luma of the window.
        std::vector<double> wanted(size_t{128} * 96, 20);
        for (int luma = 40; luma < 190; luma += 10) {
            const int left = int(random() % 112), top = int(random() % 80);
            constexpr int kTwoFifths = 102;  // of 255
            AddText(player, MakeBox(player, luma, kTwoFifths), {left, top, left + 16, top + 16});
            for (int y = top; y < top + 16; ++y)
                for (int x = left; x < left + 16; ++x) {
                    double& code = wanted[size_t(128 * y + x)];
                    code += (luma - code) * 2 / 5;
                }
        }
        ASSERT_EQ(player.Show(), 0u);
        for (uint32_t y = 0; y < 96; ++y)
            for (uint32_t x = 0; x < 128; ++x)
                ASSERT_NEAR(ByteAt(player, 0, x, y), wanted[size_t{128} * y + x], 1.5)
                    << chip.family << " at " << x << ", " << y;
    }
}

/// Pixels next to a layer stay unchanged, also if the video is scaled: its filter must be the same with a
/// layer and without.
TEST(SubtitlesOverVideo, DoNotChangePixelsOutsideTheirRectangle) {
    constexpr uint32_t kAbove = 70;  // rows that are compared; the layer begins at row 78
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const uint32_t format : {sim::kNv12, kYuy2}) {
            Player player(chip, processor::kProgressive, format);
            player.Add(player.MakeVideo([](uint32_t line) { return 20 + int(line * 53 % 200); }), kWindow);
            // Shows the video first without and then with a layer.
            std::array<std::vector<std::byte>, 2> films;
            for (std::vector<std::byte>& film : films) {
                ASSERT_EQ(player.Show(), 0u);
                for (uint32_t y = 0; y < kAbove; ++y) {
                    const auto row = player.dx9.View(player.window).Row(0, y);
                    film.insert(film.end(), row.begin(), row.end());
                }
                player.Add(MakeBox(player, /*luma=*/200), {90, 78, 106, 94}, HostSampleFormat::Overlay);
            }
            EXPECT_TRUE(films[0] == films[1]) << chip.family << ' ' << format;
        }
}

/// Nor may a layer soften the finest chroma of the video. Intermediate results may be rounded.
TEST(SubtitlesOverVideo, DoNotBlurTheChromaOfTheVideo) {
    constexpr int kRounded = 2;
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(chip.family);
        Player player(chip);
        const sim::SurfaceHandle film = player.MakeVideo([](uint32_t) { return 120; });
        for (uint32_t y = 0; y < kHeight / 2; ++y)
            for (uint32_t x = 0; x < kWidth; ++x)
                player.dx9.View(film).Row(1, y)[x] = std::byte(x / 4 % 2 == 0 ? 100 : 150);
        player.Add(film, kAll);
        // Shows the video first without and then with a layer, which lies elsewhere.
        std::array<std::vector<Color>, 2> seen;
        for (std::vector<Color>& colors : seen) {
            ASSERT_EQ(player.Show(), 0u);
            for (uint32_t x = 0; x < kWidth; ++x) colors.push_back(player.At(x, kHeight / 2));
            AddText(player, MakeBox(player, /*luma=*/200), {90, 78, 106, 94});
        }
        for (uint32_t x = 0; x < kWidth; ++x) ExpectNear(seen[1][x], seen[0][x], kRounded);
    }
}

/// Fine chroma also stays unchanged under the invisible parts of a layer.
TEST(SubtitlesOverVideo, DoNotChangeChromaUnderTransparentPixels) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const uint32_t format : {sim::kNv12, kYuy2})
            for (const int side : {16, 32}) {
                if (format == kYuy2 && side != 16) continue;  // on YUY2, scaled layers soften the chroma
                SCOPED_TRACE(testing::Message() << chip.family << ", format " << format << ", side " << side);
                Player player(chip, processor::kProgressive, format);
                const sim::SurfaceHandle film = player.MakeVideo([](uint32_t) { return 120; });
                for (uint32_t y = 0; y < kHeight / 2; ++y)
                    for (uint32_t x = 0; x < kWidth; ++x)
                        player.dx9.View(film).Row(1, y)[x] = std::byte(x / 2 % 2 == 0 ? 100 : 150);
                player.Add(film, kAll);
                // Row 12 of the window, first without a layer, and then under one with an alpha of 0.
                std::array<std::vector<int>, 2> seen;
                for (std::vector<int>& codes : seen) {
                    ASSERT_EQ(player.Show(), 0u);
                    for (const size_t plane : {0, 1}) {
                        if (plane == 1 && format == kYuy2) break;
                        for (const std::byte code :
                             player.dx9.View(player.window).Row(plane, 12).first(kWidth))
                            codes.push_back(std::to_integer<int>(code));
                    }
                    AddText(player, MakeBox(player, /*luma=*/200, /*alpha=*/0), {8, 8, 8 + side, 8 + side});
                }
                for (size_t i = 0; i < seen[0].size(); ++i) EXPECT_NEAR(seen[1][i], seen[0][i], 1) << i;
            }
}

/// Two overlapping layers cover the same pixel of each pair, and share the pair's chroma with the video.
TEST(SubtitlesOverVideo, BlendSharedChromaOfYuy2UnderOverlappingSubtitles) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(chip.family);
        Player player(chip, processor::kProgressive, kYuy2);
        player.Add(player.MakeVideo([](uint32_t) { return 120; }), kAll);
        // In both layers, every second pixel is transparent.
        for (int i = 0; i < 2; ++i) {
            const sim::SurfaceHandle text = MakeBox(player, /*luma=*/200);
            for (uint32_t y = 0; y < 16; ++y)
                for (uint32_t x = 1; x < 16; x += 2)
                    player.dx9.View(text).Row(0, y)[4 * x + 3] = std::byte{0};
            AddText(player, text, {8, 8, 24, 24});
        }
        ASSERT_EQ(player.Show(), 0u);
        // The pair's U is the mean of both. If the second layer took half of it again, it would be 77, which
        // the tolerance tells from that.
        constexpr int kFilm = 128, kText = 60;  // U, which is the byte after a pair's first luma
        constexpr int kTolerance = 8;
        EXPECT_NEAR(ByteAt(player, 0, 2 * 16 + 1, 16), (kFilm + kText) / 2, kTolerance);
    }
}

/// Where a layer covers one pixel of a pair, the video contributes half of the pair's chroma.
TEST(SubtitlesOverVideo, BlendSharedChromaOfYuy2AtOddEdges) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(chip.family);
        Player player(chip, processor::kProgressive, kYuy2);
        player.Add(player.MakeVideo([](uint32_t) { return 120; }), kAll);
        AddText(player, MakeBox(player, /*luma=*/200), {9, 8, 25, 24});
        ASSERT_EQ(player.Show(), 0u);
        constexpr int kFilm = 128, kText = 60;  // U, which is the byte after a pair's first luma
        // The subtitle covers the pixels 9 to 24, so the pairs at 8 and 24 are only covered by half. The
        // tolerance is far from the U of either alone.
        constexpr int kTolerance = 8;
        for (const uint32_t x : {8, 24})
            EXPECT_NEAR(ByteAt(player, 0, 2 * x + 1, 16), (kFilm + kText) / 2, kTolerance) << x;
    }
}

/// Red stays red in RGB formats with either byte order, at the edges of the video and under layers.
TEST(RgbTargets, ShowRedAsRedInEachByteOrder) {
    constexpr uint32_t kTenBitsWithRedFirst = 31;
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const uint32_t format : {kTenBitsWithRedFirst, sim::kRgb2101010, sim::kAbgr8888})
            for (const HostRect& place : {kAll, HostRect{-32, 0, 96, 64}, HostRect{-64, -32, 192, 96}}) {
                SCOPED_TRACE(testing::Message()
                             << chip.family << ", format " << format << ", from " << place.left);
                Player player(chip, processor::kProgressive, format);
                // Fails unless a pixel has nearly full red, and at most this share of blue. Red and blue are
                // the lowest and the highest bits of a pixel, or the reverse.
                const auto expectRed = [&](uint32_t x, double mostBlue) {
                    uint32_t word = 0;
                    std::memcpy(&word, &player.dx9.View(player.window).Row(0, 16)[4 * x], sizeof word);
                    const uint32_t bits = format == sim::kAbgr8888 ? 8 : 10, most = (1u << bits) - 1;
                    const double first = double(word & most) / most,
                                 last = double(word >> 2 * bits & most) / most;
                    EXPECT_GT(format == sim::kRgb2101010 ? last : first, 0.97) << x;
                    EXPECT_LT(format == sim::kRgb2101010 ? first : last, mostBlue) << x;
                };
                // Y 81, U 90 and V 240 are red in BT.601. The layer is a light red with some blue.
                player.Add(player.MakeVideo([](uint32_t) { return 81; }, 90, 240), place);
                ASSERT_EQ(player.Show(), 0u);
                expectRed(40, 0.02);
                AddText(player, MakeBox(player, /*luma=*/200), {8, 8, 24, 24});
                ASSERT_EQ(player.Show(), 0u);
                expectRed(40, 0.02);  // next to the layer
                expectRed(16, 0.4);   // in it
            }
}

TEST(SubtitlesOverVideo, LeaveArgbTargetsOpaque) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        Player player(chip, processor::kProgressive, sim::kArgb8888);
        player.blit.background[3] = 0;  // the alpha of the bars above and below the video
        player.Add(player.MakeVideo([](uint32_t) { return 100; }), {0, 16, 128, 80});
        AddText(player, MakeBox(player, /*luma=*/200, /*alpha=*/128), {30, 5, 46, 21});
        ASSERT_EQ(player.Show(), 0u);
        for (const uint32_t x : {20u, 40u})     // next to the layer and under it
            for (const uint32_t y : {8u, 20u})  // in the upper bar and in the video
                EXPECT_EQ(ByteAt(player, 0, 4 * x + 3, y), 255) << chip.family << ": " << x << ", " << y;
    }
}

/// While memory is missing, the layers are shown, perhaps with their chroma slightly shifted, or the call
/// fails. After that they must be shown.
TEST(SubtitlesOverVideo, AppearAgainAfterAFailedGpuAllocation) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146})
        for (int nth = 1; nth < 20; ++nth) {
            SCOPED_TRACE(testing::Message() << chip.family << ", allocation " << nth);
            Player player(chip, processor::kProgressive, sim::kP010);
            player.Add(player.MakeVideo([](uint32_t) { return 100; }), kWindow);
            for (const int left : {21, 60}) {
                AddText(player, MakeBox(player, /*luma=*/200), {left, 11, left + 16, 27});
            }
            // Checks Y and U of both layers. On P010, the second byte of a value has its highest bits.
            const auto expectTexts = [&] {
                for (const uint32_t left : {21u, 60u}) {
                    EXPECT_NEAR(ByteAt(player, 0, 2 * left + 1, 20), 200, 1);
                    // Two pixels share a U and a V, which have two bytes each. Looks inside of the layer.
                    const uint32_t pair = (left + 5) / 2;
                    EXPECT_NEAR(ByteAt(player, 1, 4 * pair + 1, 10), 60, 1);
                }
            };
            player.bed.faults.FailAllocation(nth);
            if (player.Show() == 0) expectTexts();
            player.bed.faults.FailAllocation(1 << 20);  // so many aren't made
            ASSERT_EQ(player.Show(), 0u);
            expectTexts();
        }
}

}  // namespace
}  // namespace mmd::texts_and_ranges_test
