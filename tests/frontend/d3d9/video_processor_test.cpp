// Video processors, as Direct3D 9 applications use them.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <span>
#include <utility>
#include <vector>

#include "frontend/d3d9/processor_player.h"
#include "module/device_base.h"
#include "platform/clock.h"
#include "support/driver_clocks.h"
#include "support/failing_heap.h"
#include "support/families.h"

namespace mmd::video_processor_test {
namespace {

using namespace processor_player;

// The player shows videos of 64 x 32 pixels (`kWidth`, `kHeight`) in a window of 128 x 96. `MakeVideo` takes
// the luma of each line, and U and V, which are 128 for grey. `Show` returns 0 if the frame was drawn. Times
// are in units of 100 ns. `kWindow` is the whole window, and `kAll` its upper left part of the video's size,
// in which the video isn't scaled.

/// Unit of the colour controls, which are brightness, contrast, hue and saturation.
constexpr int32_t kOne = 65536;

/// Grey video with a luma of 60 and 200, as the window shows it in RGB: (luma - 16) * 255 / 219.
constexpr Color kShown60{51, 51, 51}, kShown200{214, 214, 214};

/// Luma of a picture whose even lines, the upper field, are dark, while the lower field is bright.
int LumaOfFields(uint32_t line) { return line % 2 == 0 ? 60 : 200; }

TEST(VideoProcessor, ConvertsYuvToRgbOnEachGpuFamily) {
    // Y 120, U 90, V 200, converted with the matrix of BT.601.
    constexpr Color kPicture{236, 77, 44};
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const HostRect& place : {kWindow, {32, 32, 96, 64}, {16, 0, 112, 96}}) {
            SCOPED_TRACE(testing::Message() << chip.family << ' ' << place.left);
            Player player(chip);
            player.Add(player.MakeVideo([](uint32_t) { return 120; }, 90, 200), place);
            ASSERT_EQ(player.Show(), 0u);
            // The picture fills its rectangle, from the centre of the window to the first pixel.
            ExpectNear(player.At(64, 48), kPicture);
            ExpectNear(player.At(static_cast<uint32_t>(place.left), static_cast<uint32_t>(place.top)),
                       kPicture);
            ExpectNear(player.At(0, 95), place.left == 0 ? kPicture : Color{});  // letterbox bars are black
            ExpectNear(player.At(127, 0), place.left == 0 ? kPicture : Color{});
        }
}

/// The sample's format gives the chroma siting; without it, chroma is sited at the left pixel. The video's
/// colours are linear gradients, so the colour at each point is known. An invisible layer changes nothing.
TEST(VideoProcessor, UpsamplesChromaWithTheSitingOfTheVideo) {
    // Flags of the format for the siting of chroma. Without `kHasSiting`, it is sited at the left.
    constexpr uint32_t kHasSiting = 0x100, kAtTop = 0x200, kAtLeft = 0x400;
    struct Place {
        uint32_t format;
        double right, below;  ///< position of the chroma sample, from the corner of its four pixels
    };
    constexpr Place kPlaces[] = {{0, 0.5, 1},
                                 {kHasSiting, 1, 1},
                                 {kHasSiting | kAtLeft, 0.5, 1},
                                 {kHasSiting | kAtLeft | kAtTop, 0.5, 0.5}};
    constexpr uint32_t kEdge = 8;  // pixels at the edges, where filters have no neighbours, aren't compared
    const auto valueAt = [](double pixel) { return 80 + 1.37 * pixel; };
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const auto& [format, right, below] : kPlaces)
            for (const uint32_t scale : {1u, 2u})
                for (const bool hasText : {false, true}) {
                    Player player(chip);
                    const sim::SurfaceHandle video = player.MakeVideo([](uint32_t) { return 126; });
                    // U rises from left to right, V from top to bottom.
                    for (uint32_t y = 0; y < kHeight / 2; ++y)
                        for (uint32_t x = 0; x < kWidth / 2; ++x) {
                            const auto pair = player.dx9.View(video).Row(1, y).subspan(2 * x, 2);
                            pair[0] = std::byte(std::lround(valueAt(2 * x + right)));
                            pair[1] = std::byte(std::lround(valueAt(2 * y + below)));
                        }
                    const HostRect place{0, 0, int32_t(kWidth * scale), int32_t(kHeight * scale)};
                    player.Add(video, place);
                    player.samples[0].format |= format;
                    if (hasText)
                        player.Add(
                            player.dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = kAyuv}),
                            place, HostSampleFormat::Overlay);
                    ASSERT_EQ(player.Show(), 0u);
                    // Converts what is shown back to chroma (BT.601), and adds up the differences. A siting
                    // that is off by half a pixel would give a mean difference of 0.7.
                    double blue = 0, red = 0, count = 0;
                    for (uint32_t y = kEdge; y < kHeight * scale - kEdge; ++y)
                        for (uint32_t x = kEdge; x < kWidth * scale - kEdge; ++x, ++count) {
                            constexpr double kLuma = 1.164 * (126 - 16);
                            const Color shown = player.At(x, y);
                            blue += 128 + (shown[2] - kLuma) / 2.017 - valueAt((x + 0.5) / scale);
                            red += 128 + (shown[0] - kLuma) / 1.596 - valueAt((y + 0.5) / scale);
                        }
                    for (const double off : {blue, red})
                        EXPECT_NEAR(off / count, 0, 0.4) << chip.family << ": " << format << ", " << scale
                                                         << (hasText ? " under a text" : "");
                }
}

/// Applications that set no background get black, not the green of zeros in YUV.
TEST(VideoProcessor, FillsBarsBlackUnlessABackgroundColorIsSet) {
    Player player(sim::kChip130);
    player.Add(player.MakeVideo([](uint32_t) { return 120; }), {32, 32, 96, 64});
    player.blit.background = {};
    ASSERT_EQ(player.Show(), 0u);
    ExpectNear(player.At(0, 0), {0, 0, 0});
    player.blit.background = {0xF0F0, 0x5A5A, 0x5151, 0xFFFF};  // red in BT.601
    ASSERT_EQ(player.Show(), 0u);
    ExpectNear(player.At(0, 0), {255, 0, 0}, 2);
}

/// Bars have the 16-bit background colour that the application sets, with 0xFFFF as 255.
TEST(VideoProcessor, FillsBarsOfNv12TargetsWithTheBackgroundColor) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip146}) {
        Player player(chip, processor::kProgressive, sim::kNv12);
        player.Add(player.MakeVideo([](uint32_t) { return 120; }), {32, 32, 96, 64});
        player.blit.background = {0x8000, 0x8000, 0x1000, 0xFFFF};  // V, U, Y and alpha
        ASSERT_EQ(player.Show(), 0u);
        // Luma is 0x1000 * 255 / 65,535, rounded down, and chroma the same for 0x8000.
        EXPECT_EQ(player.dx9.View(player.window).Row(0, 4)[4], std::byte{15}) << chip.family;
        for (const size_t x : {4, 5})
            EXPECT_EQ(player.dx9.View(player.window).Row(1, 2)[x], std::byte{127}) << chip.family;
    }
}

/// Bars are opaque, so that nothing behind the window shows through.
TEST(VideoProcessor, FillsBarsOfArgbTargetsOpaque) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip146}) {
        Player player(chip, processor::kProgressive, sim::kArgb8888);
        player.Add(player.MakeVideo([](uint32_t) { return 120; }), {32, 32, 96, 64});
        player.blit.background = {0x8000, 0x8000, 0x1000};  // V, U and Y; an alpha of 0
        ASSERT_EQ(player.Show(), 0u);
        // Alpha is the last byte of a pixel. The first of these is in a bar, the second one in the video.
        for (const uint32_t x : {0u, 64u})
            EXPECT_EQ(player.dx9.View(player.window).Row(0, 48)[4 * x + 3], std::byte{255}) << x;
    }
}

TEST(VideoProcessor, AllocatesNoHeapMemoryPerFrame) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        Player player(chip);
        player.Add(player.MakeVideo([](uint32_t) { return 120; }), kWindow);
        player.Add(player.dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = kAyuv}),
                   {32, 60, 96, 92}, HostSampleFormat::Overlay);
        // Plays on: each call shows the next picture of the video, with its subtitle.
        const auto show = [&] {
            player.blit.targetTime = player.samples[0].endTime;
            for (HostVideoSample& sample : player.samples) {
                sample.startTime = player.blit.targetTime;
                sample.endTime += 400;
            }
            EXPECT_EQ(player.Show(), 0u);
        };
        // Caches and pools may grow during the first 20 frames.
        EXPECT_EQ(CountAllocationsAfterWarmUp(show, /*first=*/20), 0u) << chip.family;
    }
}

TEST(VideoProcessor, AppliesBrightnessContrastAndSaturation) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        Player player(chip);
        player.Add(player.MakeVideo([](uint32_t) { return 100; }, 90, 200), kWindow);
        // Without saturation the colour becomes grey. A luma of 100 is raised by 10, which is 109 in RGB.
        player.blit.colors = {10 * kOne, kOne, 0, 0};
        ASSERT_EQ(player.Show(), 0u);
        ExpectNear(player.At(50, 50), {109, 109, 109});
        // Half the contrast: 84 above black become 42, which is 49 in RGB.
        player.blit.colors = {0, kOne / 2, 0, 0};
        ASSERT_EQ(player.Show(), 0u);
        ExpectNear(player.At(50, 50), {49, 49, 49});
    }
}

/// The window is red. It is scaled to half its size, onto its own centre, and gets black bars.
TEST(VideoProcessor, ScalesATargetIntoItself) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        Player player(chip);
        sim::Fill(player.dx9.View(player.window), kWindow, 0xFF0000);
        player.Add(player.window, {32, 24, 96, 72});
        player.samples[0].source = kWindow;
        ASSERT_EQ(player.Show(), 0u);
        ExpectNear(player.At(64, 48), {255, 0, 0});
        ExpectNear(player.At(8, 8), {0, 0, 0});
    }
}

TEST(VideoProcessor, BlendsSubtitlesOverVideo) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const size_t count : {1u, 2u}) {
            SCOPED_TRACE(testing::Message() << chip.family << ' ' << count);
            Player player(chip);
            player.Add(player.MakeVideo([](uint32_t) { return 126; }), kWindow);
            // The layer is opaque white on its left half, and transparent on the right.
            const sim::SurfaceHandle text =
                player.dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = kAyuv});
            for (uint32_t y = 0; y < kHeight; ++y) {
                const auto row = player.dx9.View(text).Row(0, y);
                constexpr std::array kWhite{128, 128, 235, 255};  // V, U, Y and alpha
                for (size_t x = 0; x < row.size() / 2; ++x) row[x] = std::byte(kWhite[x % 4]);
            }
            for (size_t i = 0; i < count; ++i) player.Add(text, {32, 60, 96, 92}, HostSampleFormat::Overlay);
            ASSERT_EQ(player.Show(), 0u);
            ExpectNear(player.At(40, 70), {255, 255, 255});
            ExpectNear(player.At(80, 70), {128, 128, 128});  // the layer is transparent there
            ExpectNear(player.At(20, 20), {128, 128, 128});  // next to the layer

            // Frames that can't be shown.
            player.samples.erase(player.samples.begin());
            EXPECT_NE(player.Show(), 0u);  // layers need a video
            player.samples.clear();
            for (const HostSampleFormat fields : {HostSampleFormat::Progressive, HostSampleFormat::Overlay})
                player.Add(player.MakeVideo([](uint32_t) { return 126; }), kWindow, fields);
            EXPECT_NE(player.Show(), 0u);  // a video format can't be a layer
        }
}

/// In studio range, black is 16 and white 235, also in RGB. A gamma of 2.2 brightens a luma of 80 to 141:
/// 16 + 219 * (64 / 219) ^ (1 / 2.2).
TEST(VideoProcessor, OutputsStudioRangeRgbWithGammaCorrection) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip135, sim::kChip146})
        for (const bool hasText : {false, true}) {
            SCOPED_TRACE(testing::Message() << chip.family << ' ' << hasText);
            Player player(chip, processor::kProgressive, kXrgb,
                          {{"DynamicRange", "1"},        // studio range
                           {"CmMode_ColorRange", "1"},   // `CmMode_...`: the feature runs on any GPU
                           {"StaticGamma_ENABLE", "1"},  // the user wants gamma correction
                           {"StaticGamma", "220"},       // with a gamma of 2.2
                           {"CmMode_StaticGamma", "1"}});
            // Three bands, each of 11 lines, and maybe an invisible layer above them.
            player.Add(player.MakeVideo([](uint32_t line) {
                return std::array{16, 80, 235}[line / 11];
            }),
                       {32, 32, 96, 64});
            const sim::SurfaceHandle text =
                player.dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = kAyuv});
            if (hasText) player.Add(text, {32, 32, 96, 64}, HostSampleFormat::Overlay);
            ASSERT_EQ(player.Show(), 0u);
            ExpectNear(player.At(0, 0), {16, 16, 16});  // next to the video
            ExpectNear(player.At(64, 36), {16, 16, 16});
            ExpectNear(player.At(64, 48), {141, 141, 141});
            ExpectNear(player.At(64, 60), {235, 235, 235});
            if (!hasText) continue;
            // RGB pictures keep their own range, also under a layer.
            player.samples[0].resource =
                player.dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = kXrgb}).resource;
            ASSERT_EQ(player.Show(), 0u);
            ExpectNear(player.At(64, 48), {0, 0, 0});
        }
}

TEST(VideoProcessor, BleedsNothingFromOutsideTheSourceRectangleOfSubtitles) {
    // The source rectangle is white, all around it is black.
    constexpr HostRect kPart{9, 7, 25, 21}, kPlace{30, 20, 90, 80};
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        Player player(chip);
        player.Add(player.MakeVideo([](uint32_t) { return 126; }), kWindow);
        const sim::SurfaceHandle text =
            player.dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = kAyuv});
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x) {
                const bool isShown = x >= 9 && x < 25 && y >= 7 && y < 21;
                const std::array bytes{128, 128, isShown ? 235 : 16, 255};  // V, U, Y and alpha
                for (size_t i = 0; i < 4; ++i)
                    player.dx9.View(text).Row(0, y)[4 * x + i] = std::byte(bytes[i]);
            }
        player.Add(text, kPlace, HostSampleFormat::Overlay);
        player.samples.back().source = kPart;
        ASSERT_EQ(player.Show(), 0u);
        // All four corners of the scaled layer, which ends before 90 and 80, must be white.
        for (const uint32_t x : {30u, 89u})
            for (const uint32_t y : {20u, 79u}) {
                SCOPED_TRACE(testing::Message() << chip.family << ": " << x << ", " << y);
                ExpectNear(player.At(x, y), {255, 255, 255});
            }
    }
}

/// Two pixels of a packed format share a 32-bit value, so the ends of a rectangle may lie within one.
TEST(VideoProcessor, DrawsYuy2AndUyvyAtOddPositionsAndWidths) {
    constexpr int kOld = 7;        // of all bytes of the window, before the video is drawn
    constexpr int kSource = 3;     // first column of the video that is shown
    constexpr int kBrighter = 10;  // by which the colour controls raise luma
    struct Case {
        uint32_t format;  ///< of video and window
        int left, width;  ///< position and size of the video in the window
        bool adjusts;     ///< with colour controls
    };
    std::vector<Case> cases;
    for (const uint32_t format : {kYuy2, sim::kUyvy})
        for (const int left : {20, 21})
            for (const int width : {36, 37})
                for (const bool adjusts : {false, true}) cases.push_back({format, left, width, adjusts});
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const auto& [format, left, width, adjusts] : cases) {
            SCOPED_TRACE(testing::Message()
                         << chip.family << ' ' << format << ": " << left << ", " << width << adjusts);
            const size_t luma = format == kYuy2 ? 0 : 1;  // in each pair of bytes
            Player player(chip, processor::kProgressive, format);
            const sim::SurfaceHandle video =
                player.dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = format});
            for (uint32_t y = 0; y < kHeight; ++y)
                for (uint32_t x = 0; x < kWidth; ++x) {
                    player.dx9.View(video).Row(0, y)[2 * x + luma] = std::byte(60 + 2 * x);
                    player.dx9.View(video).Row(0, y)[2 * x + 1 - luma] = std::byte{128};
                }
            std::ranges::fill(player.dx9.View(player.window).bytes, std::byte{kOld});
            player.blit.target = {left, 10, left + width, 42};
            player.Add(video, player.blit.target);
            player.samples[0].source = {kSource, 0, kSource + width, kHeight};
            if (adjusts) player.blit.colors = {kBrighter * kOne, kOne, 0, kOne};
            ASSERT_EQ(player.Show(), 0u);
            const auto row = player.dx9.View(player.window).Row(0, 20);
            for (int x = left - 2; x < left + width + 2; ++x) {
                // Luma rises by 2 from pixel to pixel. Next to the video, the window stays as it was.
                const int shown = 60 + 2 * (x - left + kSource) + (adjusts ? kBrighter : 0);
                const bool isBeside = x < left || x >= left + width;
                EXPECT_NEAR(std::to_integer<int>(row[2 * static_cast<size_t>(x) + luma]),
                            isBeside ? kOld : shown, 1)
                    << x;
            }
        }
}

/// If the user has switched deinterlacing off, both fields are shown woven. The settings choose method 0,
/// which is none, and don't let the library choose another one.
TEST(VideoProcessor, WeavesFieldsIfDeinterlacingIsOff) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143}) {
        Player player(chip, processor::kWithNeighbours, kXrgb,
                      {{"DI_METHOD", "0"}, {"DeintAutoDetect_DEF", "0"}, {"DeintMethod_DEF", "0"}});
        player.Add(player.MakeVideo(LumaOfFields), kAll, HostSampleFormat::EvenFieldFirst);
        ASSERT_EQ(player.Show(), 0u);
        ExpectNear(player.At(20, 10), kShown60);
        ExpectNear(player.At(20, 11), kShown200);
    }
}

TEST(VideoProcessor, WeavesFieldsOfStaticScenes) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        Player player(chip, processor::kWithNeighbours);
        const auto video = player.MakeVideo(LumaOfFields);
        // The picture before, the one that is due, and the next one are equal, so nothing moves.
        for (int64_t i = 0; i < 3; ++i) {
            player.Add(video, kAll, HostSampleFormat::EvenFieldFirst);
            player.samples.back().startTime = 400 * i;
            player.samples.back().endTime = 400 * (i + 1);
        }
        player.blit.targetTime = 400;
        ASSERT_EQ(player.Show(), 0u);
        ExpectNear(player.At(20, 10), kShown60);
        ExpectNear(player.At(20, 11), kShown200);
    }
}

TEST(VideoProcessor, ShowsFieldsInTheOrderOfTheSampleFormat) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        Player player(chip, processor::kBob);
        const auto video = player.MakeVideo(LumaOfFields);
        // The second field is due after half of the picture's time of 400. Each field fills all lines with
        // its own luma. If the order is unknown, the odd field counts as the first one.
        constexpr Color kEven = kShown60, kOdd = kShown200;
        for (const auto& [format, time, wanted] : {std::tuple{HostSampleFormat::EvenFieldFirst, 0, kEven},
                                                   {HostSampleFormat::EvenFieldFirst, 200, kOdd},
                                                   {HostSampleFormat::OddFieldFirst, 0, kOdd},
                                                   {HostSampleFormat::OddFieldFirst, 200, kEven},
                                                   {HostSampleFormat::Unknown, 0, kOdd}}) {
            SCOPED_TRACE(testing::Message() << chip.family << ' ' << static_cast<int>(format) << ' ' << time);
            player.samples.clear();
            player.Add(video, kWindow, format);
            player.blit.targetTime = time;
            ASSERT_EQ(player.Show(), 0u);
            for (const uint32_t line : {0u, 31u, 50u, 95u}) ExpectNear(player.At(9, line), wanted);
        }
    }
}

/// Pictures with a single field have half the lines of a frame. Lines must not move from one field to the
/// next.
TEST(VideoProcessor, ShowsSeparateFieldsWithoutVerticalJitter) {
    const auto lumaOf = [](uint32_t line) { return int(40 + 2 * line); };  // of the frame
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        Player player(chip, processor::kBob);
        // Each field is stretched to the height of a frame, in which luma must rise evenly, both at the start
        // of the picture's time and in the middle of it.
        for (const uint32_t field : {0u, 1u}) {
            const auto video = player.MakeVideo([&](uint32_t line) { return lumaOf(2 * line + field); });
            for (const int64_t time : {0, 200}) {
                player.samples.clear();
                player.Add(video, {0, 0, kWidth, 2 * kHeight},
                           field == 0 ? HostSampleFormat::EvenField : HostSampleFormat::OddField);
                player.blit.targetTime = time;
                ASSERT_EQ(player.Show(), 0u);
                for (uint32_t line = 2; line < 2 * kHeight - 2; ++line)
                    EXPECT_NEAR(player.At(20, line)[0], (lumaOf(line) - 16) * 255 / 219.0, 2)
                        << chip.family << ", field " << field << ", line " << line;
            }
        }
    }
}

/// Plays a video of interlaced and progressive pictures with a processor of this kind. With the picture that
/// is due, the application passes `past` earlier and `future` later ones. Fails unless each picture, or each
/// of its two fields, is shown at its time.
void ExpectEachFieldAtItsTime(const sim::Chip& chip, const Guid& kind, uint32_t past, uint32_t future) {
    constexpr uint32_t kPictures = 18;
    constexpr int64_t kTime = 400;                      // duration of a picture
    constexpr int64_t kSeek = 1'000'000;                // start time after a seek ahead
    constexpr uint32_t kFields = 0b101110011101110111;  // a bit for each picture: 1 if it is interlaced
    const auto hasFields = [](uint32_t picture) { return (kFields >> picture & 1) != 0; };
    // Each field of each picture has a luma of its own, by which it is recognised.
    const auto lumaOf = [](uint32_t picture, uint32_t field) { return int(20 + 12 * picture + 6 * field); };
    Player player(chip, kind);
    std::vector<sim::SurfaceHandle> videos;
    for (uint32_t i = 0; i < kPictures; ++i)
        videos.push_back(
            player.MakeVideo([&](uint32_t line) { return lumaOf(i, hasFields(i) ? line % 2 : 0); }));
    // Plays the video three times; between them, the player seeks ahead and back.
    for (const int64_t start : {int64_t{0}, kSeek, kSeek / 2})
        for (uint32_t due = 0; due < kPictures; ++due) {
            // Passes the picture that is due, with its neighbours as far as they exist.
            player.samples.clear();
            const uint32_t last = std::min(due + future, kPictures - 1);
            for (uint32_t i = due - std::min(due, past); i <= last; ++i) {
                player.Add(videos[i], kAll,
                           hasFields(i) ? HostSampleFormat::EvenFieldFirst : HostSampleFormat::Progressive);
                player.samples.back().startTime = start + i * kTime;
                player.samples.back().endTime = start + (i + 1) * kTime;
            }
            // Shows the picture, or first its even and then its odd field.
            for (uint32_t field = 0; field <= uint32_t{hasFields(due)}; ++field) {
                player.blit.targetTime = start + due * kTime + field * kTime / 2;
                ASSERT_EQ(player.Show(), 0u);
                // Looks at a line of the field itself, as deinterlacers may fill the others from its
                // neighbours.
                const uint32_t line = 10 + field;
                EXPECT_NEAR(player.At(30, line)[0], (lumaOf(due, field) - 16) * 255 / 219, 3)
                    << "picture " << due << ", field " << field;
            }
        }
}

/// If the application passes the neighbouring pictures that a processor asks for, each picture is seen once
/// and in time, also where the video changes between interlaced and progressive, and after a seek. The same
/// holds for applications that never have the next picture.
TEST(VideoProcessor, ShowsEachFieldAtItsTimeWithEachDeinterlacer) {
    constexpr HostVideoDescription kVideo{
        .extendedFormat = static_cast<uint32_t>(HostSampleFormat::EvenFieldFirst), .format = sim::kNv12};
    for (const sim::Chip& chip : ChipsForWholeVideos()) {
        // Queries which processors the GPU has for such a video.
        std::array<Guid, 6> kinds{};
        uint32_t count = 0;
        sim::Testbed bed({.chip = chip});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        const auto ask = [&](HostCapsQuery type, const void* info, auto& answer) {
            EXPECT_EQ(dx9.GetCaps({.type = type, .info = info, .data = &answer, .dataSize = sizeof(answer)}),
                      0u);
        };
        ask(HostCapsQuery::ProcessorGuidCount, &kVideo, count);
        ask(HostCapsQuery::ProcessorGuids, &kVideo, kinds);
        for (uint32_t i = 0; i < count; ++i) {
            SCOPED_TRACE(testing::Message() << chip.family << ", processor " << i << " of " << count);
            HostProcessorCaps caps;
            const HostExtensionRequest question{.guid = &kinds[i], .video = kVideo, .targetFormat = kXrgb};
            ask(HostCapsQuery::ProcessorCaps, &question, caps);
            {
                SCOPED_TRACE("with the neighbours that it asks for");
                ASSERT_NO_FATAL_FAILURE(
                    ExpectEachFieldAtItsTime(chip, kinds[i], caps.pastSamples, caps.futureSamples));
            }
            SCOPED_TRACE("with two earlier pictures only");
            ASSERT_NO_FATAL_FAILURE(ExpectEachFieldAtItsTime(chip, kinds[i], /*past=*/2, /*future=*/0));
        }
    }
}

/// The two fields have different chroma. As interlaced, the picture shows its first field, and as progressive
/// the mean of both, since NV12 has a line of chroma for two lines of the picture.
TEST(VideoProcessor, SwitchesBetweenInterlacedAndProgressiveOnPausedYuy2) {
    constexpr std::array kColors{90, 170};  // all bytes of even and odd lines
    Player player(sim::kChip130, processor::kBob, sim::kNv12);
    const sim::SurfaceHandle video =
        player.dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = kYuy2});
    for (uint32_t y = 0; y < kHeight; ++y)
        std::ranges::fill(player.dx9.View(video).Row(0, y), std::byte(kColors[y % 2]));
    for (const auto& [format, color] : {std::pair{HostSampleFormat::EvenFieldFirst, 90},
                                        {HostSampleFormat::Progressive, 130},
                                        {HostSampleFormat::EvenFieldFirst, 90}}) {
        player.samples.clear();
        player.Add(video, kWindow, format);
        player.samples[0].startTime = player.blit.targetTime = 400;
        player.samples[0].endTime = 800;
        ASSERT_EQ(player.Show(), 0u);
        EXPECT_NEAR(std::to_integer<int>(player.dx9.View(player.window).Row(1, 20)[20]), color, 1);
    }
}

TEST(VideoProcessor, WritesNv12Targets) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(chip.family);
        Player player(chip, processor::kProgressive, sim::kNv12);
        player.Add(player.MakeVideo([](uint32_t) { return 120; }, 90, 200), {32, 32, 96, 64});
        ASSERT_EQ(player.Show(), 0u);
        const auto at = [&](size_t plane, uint32_t x, uint32_t y) {
            return std::to_integer<int>(player.dx9.View(player.window).Row(plane, y)[x]);
        };
        // The video keeps its Y, U and V. The bars next to it are black.
        EXPECT_EQ(at(/*plane=*/0, 40, 40), 120);
        EXPECT_NEAR(at(/*plane=*/1, 40, 20), 90, 1);
        EXPECT_NEAR(at(/*plane=*/1, 41, 20), 200, 1);
        EXPECT_NEAR(at(/*plane=*/0, 10, 10), 16, 1);
        EXPECT_NEAR(at(/*plane=*/1, 10, 5), 128, 1);
    }
}

/// Some ten-bit formats have red in the lowest bits, others blue.
TEST(VideoProcessor, ConvertsTenBitRgbToNv12WhileDownscaling) {
    constexpr uint32_t kBeginsWithRed = 31, kBeginsWithBlue = 35;  // Direct3D 9 numbers of formats
    constexpr uint32_t kRed = 0x3FF, kBlue = kRed << 20;  // red in the lowest and in the highest bits
    constexpr int kRedness = 240;                         // Cr of red
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146})
        for (const uint32_t format : {kBeginsWithRed, kBeginsWithBlue}) {
            Player player(chip, processor::kProgressive, sim::kNv12);
            const sim::SurfaceHandle photo =
                player.dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = format});
            const uint32_t red =
                0xC0000000 | (format == kBeginsWithRed ? kRed : kBlue);  // with an alpha of 3
            for (uint32_t y = 0; y < kHeight; ++y) {
                const std::span<std::byte> row = player.dx9.View(photo).Row(0, y);
                for (size_t x = 0; x < kWidth; ++x) std::memcpy(&row[4 * x], &red, sizeof red);
            }
            player.Add(photo, kAll);
            // The whole photo unscaled, at a half and at a quarter of its size, and a part of it.
            for (const auto& [part, shrinking] :
                 {std::pair(kAll, 1), {kAll, 2}, {kAll, 4}, {HostRect{16, 8, 48, 24}, 1}}) {
                player.samples[0].source = part;
                player.samples[0].destination = {0, 0, int{kWidth} / shrinking, int{kHeight} / shrinking};
                ASSERT_EQ(player.Show(), 0u);
                constexpr size_t kCr = 5;  // in a row of chroma, Cr has the odd bytes
                EXPECT_NEAR(std::to_integer<int>(player.dx9.View(player.window).Row(1, 2)[kCr]), kRedness, 2)
                    << chip.family << ", format " << format << ", 1/" << shrinking << " from " << part.left;
            }
        }
}

/// A paused player seeks by eight pictures, from a video that is darker or just as bright. Both must look the
/// same: contrast enhancement has to begin anew, and may not delay the picture, as it does during playback.
TEST(VideoProcessor, ShowsTheNewPictureAtOnceAfterAShortSeekWhilePaused) {
    constexpr int64_t kDuration = 400'000;  // of a picture: 40 ms
    constexpr int kPause = 5, kStep = 8;    // picture at which the player pauses, and length of the seek
    // GPUs, and the mode of contrast enhancement that a setting forces. The last one is part of a large
    // program, which also reduces noise and enhances details.
    constexpr const char *kPlain = "1", *kByCurve = "2", *kCombined = "4";
    for (const auto& [chip, contrast] : {std::pair(sim::kChip110, kPlain),
                                         {sim::kChip130, kByCurve},
                                         {sim::kChip130, kCombined},
                                         {sim::kChip141, kCombined}}) {
        // Plays five pictures, pauses, and seeks to one whose darkest luma is 90. Returns a dark and a bright
        // pixel of it.
        const auto seek = [&](int darkestBefore) {
            platform::ManualClock clock;
            Player player(chip, processor::kProgressive, kXrgb, {{"CmMode_DynamicContrast", contrast}});
            const auto show = [&](int picture, int darkest) {
                clock.Advance(platform::ms(40));
                player.samples.clear();
                player.Add(player.MakeVideo([&](uint32_t line) { return darkest + 2 * int(line); }), kWindow);
                player.samples[0].startTime = player.blit.targetTime = kDuration * picture;
                player.samples[0].endTime = kDuration * (picture + 1);
                EXPECT_EQ(player.Show(), 0u);
            };
            for (int picture = 1; picture <= kPause; ++picture) show(picture, darkestBefore);
            clock.Advance(platform::ms(400));
            show(kPause + kStep, 90);
            return std::array{player.At(64, 8), player.At(64, 88)};
        };
        SCOPED_TRACE(testing::Message() << chip.family << ", contrast " << contrast);
        const auto found = seek(/*darkestBefore=*/20), wanted = seek(/*darkestBefore=*/90);
        for (const size_t end : {0, 1}) ExpectNear(found[end], wanted[end], 2);
    }
}

TEST(VideoProcessor, CropsPicturesThatExceedTheTarget) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(chip.family);
        Player player(chip);
        player.Add(player.MakeVideo([](uint32_t line) { return 16 + 4 * static_cast<int>(line); }),
                   {0, -96, 128, 288});
        ASSERT_EQ(player.Show(), 0u);
        // The video is stretched to 12 lines for each of its own, and the window shows lines 8 to 15: luma 48
        // to 76, which is 37 to 70 in RGB.
        ExpectNear(player.At(64, 6), {37, 37, 37}, 4);
        ExpectNear(player.At(64, 90), {70, 70, 70}, 4);
    }
}

TEST(VideoProcessor, FailsWithoutSamplesSurfacesOrTarget) {
    Player player(sim::kChip130);
    EXPECT_NE(player.Show(), 0u) << "no samples";
    const auto video = player.MakeVideo([](uint32_t) { return 120; });
    player.Add(video, {10, 10, 10, 20});
    EXPECT_EQ(player.Show(), 0u) << "an empty rectangle shows nothing";
    player.samples[0].destination = {20, 20, 10, 10};
    EXPECT_EQ(player.Show(), 0u) << "nor does one that ends before its beginning";
    player.samples[0].destination = kAll;
    // Subtitles and videos need a surface.
    player.samples.push_back({.endTime = 400,
                              .format = static_cast<uint32_t>(HostSampleFormat::Overlay),
                              .source = kAll,
                              .destination = kAll});
    EXPECT_NE(player.Show(), 0u) << "a subtitle without a surface";
    std::swap(player.samples[0], player.samples[1]);
    player.samples[0].format = player.samples[1].format;
    EXPECT_NE(player.Show(), 0u) << "a video without a surface";
    player.samples.erase(player.samples.begin());
    EXPECT_EQ(player.Show(), 0u);
    constexpr size_t kTooMany = 17;  // a frame has at most 16 samples
    player.samples.resize(kTooMany, player.samples[0]);
    EXPECT_NE(player.Show(), 0u);
    player.samples.resize(1);
    // Targets that don't exist, or lie in memory that the GPU can't access.
    HostExtensionTarget nowhere{player.extension};
    EXPECT_NE(player.dx9.Call<DeviceEntry::ExtensionSetRenderTarget>(nowhere), 0u);
    EXPECT_EQ(player.Show(), 0u) << "the last target stays";
    constexpr uint32_t kSystemMemory = 1;  // memory that engines can't access
    player.samples[0].resource =
        player.dx9.CreateSurface({.width = kWidth, .height = kHeight, .pool = kSystemMemory}).resource;
    EXPECT_NE(player.Show(), 0u);
    HostExtensionTarget unreachable{player.extension, player.samples[0].resource};
    EXPECT_NE(player.dx9.Call<DeviceEntry::ExtensionSetRenderTarget>(unreachable), 0u);
    // Without the target, and without the processor itself.
    player.dx9.DestroySurface(player.window);
    EXPECT_NE(player.Show(), 0u);
    EXPECT_EQ(player.dx9.Call<DeviceEntry::DestroyExtensionDevice>(player.extension), 0u);
    EXPECT_NE(player.dx9.Call<DeviceEntry::DestroyExtensionDevice>(player.extension), 0u);
    EXPECT_NE(player.Show(), 0u);
    constexpr uint32_t kNotImplemented = 0x80004001;
    constexpr Guid kUnknown{1, 2, 3, {}};
    HostExtensionRequest request{.guid = &kUnknown};
    EXPECT_EQ(player.dx9.Call<DeviceEntry::CreateExtensionDevice>(request), kNotImplemented);
}

TEST(VideoProcessor, ShowsTheNextFrameAfterAHostCallbackFailed) {
    using enum sim::Callback;
    for (const sim::Callback callback : {CreateResource,
                                         DestroyResource,
                                         LockAllocation,
                                         ColorFill,
                                         Blt,
                                         BltEx,
                                         QueryAllocationInfo,
                                         AcquireCommandBuffer,
                                         ReleaseCommandBuffer,
                                         AddAllocationRef,
                                         CommitCommandBuffer,
                                         CreateObject,
                                         ReleaseObject,
                                         AcquireObject,
                                         Escape,
                                         SetAllocationProperty,
                                         AddAllocationRefEx,
                                         GetCommandBufferSize,
                                         LockAllocationEx,
                                         AddAllocationRefEx2}) {
        SCOPED_TRACE(static_cast<int>(callback));
        Player player(sim::kChip130);
        const auto video = player.MakeVideo([](uint32_t) { return 120; });
        player.Add(video, kAll);
        // First a progressive picture, and then also an interlaced one. The frame during which the callback
        // fails may be lost, the next one may not.
        for (const bool hasMore : {false, true}) {
            if (hasMore) player.Add(video, kAll, HostSampleFormat::EvenFieldFirst);
            player.bed.faults.Fail(callback);
            player.Show();
            // If the frame hasn't used the callback, it must not fail now. So many calls aren't made.
            player.bed.faults.Fail(callback, /*times=*/1, /*after=*/1000000);
            EXPECT_EQ(player.Show(), 0u);
        }
    }
}

/// The host refuses each callback once, wherever it is called. Afterwards a video, its fields, and a layer at
/// an odd position are shown correctly.
TEST(VideoProcessor, ShowsCorrectFramesAfterEveryHostCallFailedOnce) {
    for (const sim::Chip& chip : ChipsForWholeVideos())
        for (const uint32_t target : {kXrgb, sim::kNv12}) {
            SCOPED_TRACE(testing::Message() << chip.family << ' ' << target);
            Player player(chip, processor::kWithNeighbours, target);
            const sim::SurfaceHandle video = player.MakeVideo([](uint32_t) { return 120; }),
                                     text = player.dx9.CreateSurface(
                                         {.width = kWidth, .height = kHeight, .format = kAyuv});
            // Three progressive and three interlaced pictures; of each kind, the last two have a layer.
            for (int64_t i = 0; i < 6; ++i) {
                player.samples.clear();
                player.Add(video, kAll,
                           i < 3 ? HostSampleFormat::Progressive : HostSampleFormat::EvenFieldFirst);
                player.samples[0].startTime = player.blit.targetTime = 400 * i;
                player.samples[0].endTime = 400 * (i + 1);
                if (i % 3 != 0) player.Add(text, {5, 7, 5 + 2 * int(i), 20}, HostSampleFormat::Overlay);
                // Repeats the frame until it succeeds, as each place in the library has met a refusal. The
                // limit ends the test if it never does.
                player.bed.faults.RefuseEverywhere();
                int frames = 0;
                while (frames < 500 && player.Show() != 0) ++frames;
                player.bed.faults.RefuseEverywhere(false);
                ASSERT_EQ(player.Show(), 0u);
                // The video's luma is 120, which is 121 in RGB.
                if (target == kXrgb)
                    ExpectNear(player.At(40, 20), {121, 121, 121});
                else
                    EXPECT_EQ(player.dx9.View(player.window).Row(0, 20)[40], std::byte{120});
            }
        }
}

/// During playback, newer GPUs use the library's filters also for the host's own scaled copies.
TEST(VideoProcessor, ScalesTheHostsCopiesWithBilinearFilteringDuringPlayback) {
    constexpr int32_t kSize = 64;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip141, sim::kChip143}) {
        SCOPED_TRACE(chip.family);
        Player player(chip);
        const auto from = player.dx9.CreateSurface({.width = kSize, .height = kSize, .format = kXrgb});
        const auto to = player.dx9.CreateSurface({.width = 2 * kSize, .height = 2 * kSize, .format = kXrgb});
        // The left half is black, the right half has a grey of 200. The copy is twice as large.
        sim::Fill(player.dx9.View(from), {kSize / 2, 0, kSize, kSize}, 0xC8C8C8);
        const HostBltRequest request{.sourceRect = {0, 0, kSize, kSize},
                                     .source = player.dx9.Facts(from).library,
                                     .destinationRect = {0, 0, 2 * kSize, 2 * kSize},
                                     .destination = player.dx9.Facts(to).library};
        HostRequestResult result{.result = 99};
        // Returns 0 if the library has made the copy, 1 if the host has to.
        const auto copy = [&] {
            return player.bed.Entries().BltSurface(player.dx9.Library(), &request, &result);
        };
        EXPECT_EQ(copy(), 1u) << "without playback, the host scales itself";
        player.Add(player.MakeVideo([](uint32_t) { return 120; }), kWindow);
        ASSERT_EQ(player.Show(), 0u);
        ASSERT_EQ(copy(), 0u);
        EXPECT_EQ(result.result, 0u);
        // Pixels far from the edge between both halves keep their values. Those next to it are interpolated;
        // a copy without a filter would have 0 and 200 there, too.
        const auto at = [&](size_t x) { return std::to_integer<int>(player.dx9.View(to).Row(0, 70)[4 * x]); };
        EXPECT_EQ(at(10), 0);
        EXPECT_EQ(at(100), 200);
        EXPECT_GT(at(kSize - 1), 5) << "interpolated between black and grey";
        EXPECT_LT(at(kSize), 195);
        EXPECT_LT(at(kSize - 1), at(kSize));
    }
}

/// Graphics layers over UYVY videos are offered only on GPUs that have programs for them.
TEST(VideoProcessor, ReportsSubtitleSupportOnlyIfItCanBlendThem) {
    constexpr uint32_t kUyvy = 0x59565955;
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const uint32_t target : {kXrgb, kUyvy}) {
            SCOPED_TRACE(testing::Message() << chip.family << ' ' << target);
            Player player(chip, processor::kProgressive, target);
            // Queries how many formats of subtitles there are, 1 or 0.
            const HostExtensionRequest question{
                .guid = &processor::kProgressive, .video = {.format = kUyvy}, .targetFormat = target};
            uint32_t count = 7;
            EXPECT_EQ(player.dx9.GetCaps({.type = HostCapsQuery::ProcessorOverlayCount,
                                          .info = &question,
                                          .data = &count,
                                          .dataSize = sizeof(count)}),
                      0u);
            // Shows a video with a subtitle, which must succeed exactly if there is a format.
            for (const uint32_t format : {kUyvy, kAyuv}) {
                const sim::SurfaceHandle surface =
                    player.dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = format});
                for (uint32_t y = 0; y < kHeight; ++y)
                    std::ranges::fill(player.dx9.View(surface).Row(0, y), std::byte(128));
                player.Add(surface, {32, 32, 96, 64},
                           format == kAyuv ? HostSampleFormat::Overlay : HostSampleFormat::Progressive);
            }
            EXPECT_EQ(player.Show() == 0, count == 1) << count;
        }
}

/// Newer GPUs have no program that reads UYVY, so the host copies such pictures, and must be given the colour
/// controls for that.
TEST(VideoProcessor, PassesColorControlsToTheHostIfTheHostCopiesUyvy) {
    Player player(sim::kChip143);
    player.Add(player.dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kUyvy}), kWindow);
    player.blit.colors = {10 * kOne, kOne, 0, kOne};  // brighter by 10
    player.Show();                                    // the simulated host doesn't convert colours
    // The host's calls in their order: offsets of luma that are set, and 1 for the copy.
    std::vector<float> offsets;
    for (const sim::HostCall& call : player.bed.journal.calls) {
        if (call.callback == sim::Callback::SetColorConversion)
            offsets.push_back(call.Record<HostColorConversion>().offsets[0]);
        if (call.callback == sim::Callback::Blt) offsets.push_back(1);
    }
    // Set before the copy and reset after it: brightness 10 minus the 16 at which luma begins.
    EXPECT_EQ(offsets, (std::vector<float>{-6, 1, 0}));
}

TEST(VideoProcessor, SkipsDrawingIfTheDebugSettingDropsBlits) {
    Player player(sim::kChip130);
    player.Add(player.MakeVideo([](uint32_t) { return 235; }), kWindow);
    constexpr uint32_t kDropBlits = 1;  // developers skip all blits to measure other work
    player.dx9.Library()->GetBlitTestSettings().tossPoints = kDropBlits;
    EXPECT_EQ(player.Show(), 0u);
    ExpectNear(player.At(50, 50), {0, 0, 0});
}

TEST(VideoProcessor, ReportsItsFormatsOperationsAndControlRanges) {
    sim::Testbed bed({.chip = sim::kChip141});
    sim::Dx9Device& dx9 = bed.OpenDx9();
    const auto ask = [&](HostCapsQuery type, const void* info, auto& answer) {
        return dx9.GetCaps({.type = type, .info = info, .data = &answer, .dataSize = sizeof(answer)});
    };
    constexpr uint32_t kInvalidArgument = 0x80070057, kInvalidCall = 0x8876086C, kNotImplemented = 0x80004001;
    constexpr uint32_t kInterlaced = 3, kWithPrivateDevices = 100;  // formats of a video
    HostVideoDescription video{.extendedFormat = kInterlaced, .format = sim::kNv12};
    uint32_t count = 0;
    std::array<Guid, 6> kinds{};
    EXPECT_EQ(ask(HostCapsQuery::ProcessorGuidCount, &video, count), 0u);
    EXPECT_EQ(ask(HostCapsQuery::ProcessorGuids, &video, kinds), 0u);
    // Processors are listed with the best deinterlacer first: two that also read neighbouring pictures, one
    // for single fields, and one that doesn't deinterlace.
    ASSERT_EQ(count, 4u);
    EXPECT_EQ(kinds[0], processor::kWithNeighbours2);
    EXPECT_EQ(kinds[2], processor::kBob);
    EXPECT_EQ(kinds[3], processor::kProgressive);
    const HostVideoDescription unusual{.extendedFormat = kWithPrivateDevices, .format = sim::kNv12};
    EXPECT_EQ(ask(HostCapsQuery::ProcessorGuidCount, &unusual, count), 0u);
    EXPECT_EQ(count, 7u) << "three private devices are listed, too";

    // Formats of its targets and subtitles, and what it can do with them.
    HostExtensionRequest question{.guid = &processor::kProgressive, .video = video, .targetFormat = kXrgb};
    std::array<uint32_t, 2> formats{};
    EXPECT_EQ(ask(HostCapsQuery::ProcessorTargets, &question, formats), 0u);
    EXPECT_EQ(formats, (std::array{kXrgb, sim::kNv12}));
    EXPECT_EQ(ask(HostCapsQuery::ProcessorOverlays, &question, formats), 0u);
    EXPECT_EQ(formats[0], kAyuv);
    HostProcessorCaps caps;
    EXPECT_EQ(ask(HostCapsQuery::ProcessorCaps, &question, caps), 0u);
    constexpr uint32_t kAllOperations = 0x2F7;  // all flags of `HostProcessorCaps::Operations`
    EXPECT_EQ(caps.operations, kAllOperations);
    EXPECT_EQ(caps.targetFormat, kXrgb);

    // Queries for a colour control carry its bit in this field. Contrast can be doubled.
    constexpr uint32_t kContrast = 2, kTwoControls = 3;
    HostControlRange range;
    question.maxSubstreams = kContrast;
    EXPECT_EQ(ask(HostCapsQuery::ControlRange, &question, range), 0u);
    EXPECT_EQ(range.most, 2 * kOne);
    question.maxSubstreams = kTwoControls;
    EXPECT_EQ(ask(HostCapsQuery::ControlRange, &question, range), kInvalidArgument);
    // This processor isn't offered for packed videos.
    question = {.guid = &processor::kWithNeighbours, .video = {.format = kYuy2}};
    EXPECT_EQ(ask(HostCapsQuery::ProcessorCaps, &question, caps), kInvalidCall);
    constexpr Guid kUnknown{1};
    question.guid = &kUnknown;
    EXPECT_EQ(ask(HostCapsQuery::ProcessorTargets, &question, formats), kNotImplemented);
}

/// The library requests higher clocks with the first picture, and again with the first one after a pause.
TEST(VideoProcessor, RequestsGpuClocksOnlyDuringPlayback) {
    platform::ManualClock clock;
    Player player(sim::kChip130);
    const auto clocks = WatchClocks(player.bed);
    player.Add(player.MakeVideo([](uint32_t) { return 99; }), kWindow);
    EXPECT_EQ(player.Show(), 0u);
    const DriverClocks playing = *clocks;
    EXPECT_NE(playing, DriverClocks{});
    // After two seconds without a picture, no clocks are requested, which `DriverClocks{}` stands for. The
    // same holds for a second pause.
    for (int i = 0; i < 2; ++i) {
        clock.Advance(std::chrono::seconds(2));
        EXPECT_EQ(*clocks, DriverClocks{});
        EXPECT_EQ(player.Show(), 0u);
        EXPECT_EQ(*clocks, playing);
    }
}

}  // namespace
}  // namespace mmd::video_processor_test
