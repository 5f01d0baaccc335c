#include "frontend/d3d9/overlay_colors.h"

#include <cstring>
#include <gtest/gtest.h>

#include "gpu/surface_bed.h"

namespace mmd::overlay_colors_test {
namespace {

using Colors = HostOverlayColors;

constexpr uint32_t kAll =
    Colors::kBrightness | Colors::kContrast | Colors::kHue | Colors::kSaturation | Colors::kGamma;

TEST(OverlayColorControls, ReturnTheValuesThatWereSet) {
    SurfaceBed bed;
    Colors colors;
    ReadOverlayColors(bed.device, colors);
    EXPECT_EQ(colors.flags, kAll);
    // Before a player changes them, all controls have the value that changes nothing.
    EXPECT_EQ(colors.brightness, 750);
    EXPECT_EQ(colors.contrast, 10'000);
    EXPECT_EQ(colors.hue, 0);
    EXPECT_EQ(colors.gamma, 1);

    colors = {
        .brightness = 5000, .contrast = 15'000, .hue = -90, .saturation = 0, .gamma = 500, .flags = kAll};
    WriteOverlayColors(bed.device, colors);
    ReadOverlayColors(bed.device, colors);
    // From 750 to 10,000, the display has 100 steps of brightness. 5000 is nearest to step 46, which is 5005.
    EXPECT_EQ(colors.brightness, 5005) << "displays count in coarser steps";
    EXPECT_EQ(colors.contrast, 15'000);
    EXPECT_EQ(colors.hue, -90);
    EXPECT_EQ(colors.saturation, 0);
    EXPECT_EQ(colors.gamma, 500);
}

/// Players read the colour controls and write them back whenever their menu opens. That must not change them.
TEST(OverlayColorControls, DoNotDriftWhenReadAndWrittenBackRepeatedly) {
    SurfaceBed bed;
    // Tries values from the lowest to the highest of each control, in steps of a hundredth.
    constexpr int kBrightest = 10'000, kMost = 20'000;
    for (int i = 0; i <= 100; ++i) {
        Colors colors{.brightness = kBrightest * i / 100,
                      .contrast = kMost * i / 100,
                      .hue = -180 + 360 * i / 100,
                      .saturation = kMost * (100 - i) / 100,
                      .gamma = 1 + 499 * i / 100,
                      .flags = kAll};
        WriteOverlayColors(bed.device, colors);
        ReadOverlayColors(bed.device, colors);
        const Colors shown = colors;  // rounded to the display's steps
        for (int time = 0; time < 5; ++time) {
            WriteOverlayColors(bed.device, colors);
            ReadOverlayColors(bed.device, colors);
        }
        EXPECT_EQ(std::memcmp(&colors, &shown, sizeof(colors)), 0) << i;
        EXPECT_NEAR(shown.gamma, 1 + 499 * i / 100, 3) << "displays count in steps of 5";
    }
}

TEST(OverlayColorControls, IgnoreValuesOutOfRangeAndFailedQueries) {
    SurfaceBed bed;
    constexpr uint32_t kReadColors = 0x00A00004, kWriteColors = 0x00A00008;
    // Each value lies just outside the control's range.
    WriteOverlayColors(
        bed.device,
        {.brightness = 10'001, .contrast = -1, .hue = 181, .saturation = 20'001, .gamma = 0, .flags = kAll});
    EXPECT_EQ(bed.bed.journal.Last(kWriteColors), nullptr) << "nothing reaches the driver";
    // If the driver doesn't answer, the record stays as it is.
    bed.bed.faults.FailEscape(kReadColors);
    Colors colors{.hue = 7};
    ReadOverlayColors(bed.device, colors);
    EXPECT_EQ(colors.hue, 7);
    EXPECT_EQ(colors.flags, 0u);
}

}  // namespace
}  // namespace mmd::overlay_colors_test
