#include "videoproc/scaling/debug_text.h"

#include <cstring>
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "videoproc/scaling/picture_bed.h"

namespace mmd::debug_text_test {
namespace {

constexpr uint32_t kWidth = 64, kHeight = 32;
constexpr int kForeground = 0xEB, kBackground = 0x10;  // in all components

/// The shapes of the letters in a picture: '#' for the foreground, '.' for the background, ' ' for anything
/// else.
std::vector<std::string> ReadLetters(PictureBed& bed, const VideoSurface& surface, uint32_t bytesPerPixel,
                                     uint32_t left, uint32_t top, uint32_t columns, uint32_t rows) {
    std::vector<std::string> lines;
    for (uint32_t y = top; y < top + rows; ++y) {
        std::string& line = lines.emplace_back();
        for (uint32_t x = left; x < left + columns; ++x) {
            const int value = bed.At(surface, 0, x * bytesPerPixel, y);
            line += value == kForeground ? '#' : value == kBackground ? '.' : ' ';
        }
    }
    return lines;
}

TEST(DebugText, IsDrawnIntoRgbAndNv12Pictures) {
    // The text begins in the second row, and its first line has only a tab. The second line has "I" and "+".
    // All letters are 8 columns wide and 11 rows high.
    std::vector<std::string> expected{"                "};
    expected.insert(expected.end(), 11,
                    "........        ");  // "\t" has no shape, so only its background is drawn
    for (const char* row : {"................", "..###...........", "...#.......#....", "...#.......#....",
                            "...#.....#####..", "...#.......#....", "...#.......#....", "..###...........",
                            "................", "................", "................", "                "})
        expected.emplace_back(row);
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143}) {
        PictureBed bed({.chip = chip, .settings = {{"EnableVisualizer", "1"}}});
        for (const SurfaceFormat format : {SurfaceFormat::XRGB8888, SurfaceFormat::NV12}) {
            const bool isRgb = format == SurfaceFormat::XRGB8888;
            OwnedSurface surface = bed.Make(kWidth, kHeight, format);
            ASSERT_EQ(FillSurface(*surface, isRgb ? 0x646464 : 0x648080), Status::Ok);
            // Blue, green and red for RGB, luma for YUV.
            const DebugTextStyle style{.x = 5, .y = 1, .foreground = 0xEBEBEBEB, .background = 0x10101010};
            ASSERT_EQ(DrawDebugText(*surface, "\t\nI+", style), Status::Ok);
            EXPECT_EQ(
                ReadLetters(bed, *surface, isRgb ? 4 : 1, /*left=*/5, /*top=*/0, /*columns=*/16, /*rows=*/24),
                expected)
                << "GPU " << chip.family << (isRgb ? ", RGB" : ", NV12");
        }
    }
}

TEST(DebugText, IsDrawnInItsColorsIntoTenBitAndFloatPictures) {
    // From the lowest bits on, ten-bit pixels have blue, green and red here, and half floats (0x3C00 is 1)
    // have red, green and blue. Alpha comes last.
    struct {
        SurfaceFormat format;
        uint64_t foreground, background;  ///< expected pixels
    } const cases[] = {
        {SurfaceFormat::RGB2101010, 3u << 30 | 205 << 20 | 0 << 10 | 1023, 3u << 30 | 1023 << 20 | 514 << 10},
        {SurfaceFormat::R16G16B16A16F, 0x3C00'3C00'0000'3266, 0x3C00'0000'3804'3C00}};
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143, sim::kChip146}) {
        PictureBed bed({.chip = chip, .settings = {{"EnableVisualizer", "1"}}});
        for (const auto& [format, foreground, background] : cases) {
            const OwnedSurface surface = bed.Make(kWidth, kHeight, format);
            // Blue with a fifth of red, on orange. The highest byte is blue, then come green, red and alpha.
            const DebugTextStyle style{.x = 5, .y = 1, .foreground = 0xFF0033FF, .background = 0x0080FFFF};
            ASSERT_EQ(DrawDebugText(*surface, "I", style), Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            const size_t size = format == SurfaceFormat::RGB2101010 ? 4 : 8;
            const auto at = [&](uint32_t x, uint32_t y) {
                uint64_t pixel = 0;
                std::memcpy(&pixel, &bed.Row(*surface, 0, y)[x * size], size);
                return pixel;
            };
            // The middle of the letter, and the corner of its background.
            EXPECT_EQ(at(style.x + 3, style.y + 3), foreground)
                << "GPU " << chip.family << ", " << GetSurfaceFormatName(format);
            EXPECT_EQ(at(style.x, style.y), background)
                << "GPU " << chip.family << ", " << GetSurfaceFormatName(format);
        }
    }
}

/// Memory outside the picture would be overwritten, or the driver would crash.
TEST(DebugText, IsClippedAtThePictureBorders) {
    PictureBed bed({.settings = {{"VP9HybridInfo", "1"}}});
    OwnedSurface surface = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    const std::string text(40, 'M');
    for (const uint32_t at : {0u, 24u, kWidth, 0xFFFFFFF0u}) {
        EXPECT_EQ(DrawDebugText(*surface, text, {.x = at, .y = at / 2}), Status::Ok) << "at column " << at;
    }
    EXPECT_EQ(DrawDebugText(*surface, "", {}), Status::Ok);
    OwnedSurface packed = bed.Make(kWidth, kHeight, SurfaceFormat::YUY2);
    EXPECT_EQ(DrawDebugText(*packed, text, {}), Status::Ok);
}

TEST(DebugText, IsNotDrawnUnlessASettingEnablesIt) {
    PictureBed bed;
    OwnedSurface surface = bed.Make(kWidth, kHeight, SurfaceFormat::XRGB8888);
    ASSERT_EQ(FillSurface(*surface, 0), Status::Ok);
    EXPECT_EQ(DrawDebugText(*surface, "MMM", {}), Status::Ok);
    EXPECT_EQ(bed.At(*surface, 0, 8, 2), 0);
    EXPECT_FALSE(ShowsDebugText(bed.device));
}

}  // namespace
}  // namespace mmd::debug_text_test
