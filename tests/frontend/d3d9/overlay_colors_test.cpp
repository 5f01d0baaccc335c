#include "frontend/d3d9/overlay_colors.h"

#include <gtest/gtest.h>

#include "gpu/surface_bed.h"

namespace mmd::overlay_colors_test {
namespace {

using Colors = HostOverlayColors;

constexpr uint32_t kAll =
    Colors::kBrightness | Colors::kContrast | Colors::kHue | Colors::kSaturation | Colors::kGamma;

TEST(OverlayColors, ComeBackAsTheyWereSet) {
    SurfaceBed bed;
    Colors colors;
    ReadOverlayColors(bed.device, colors);
    EXPECT_EQ(colors.flags, kAll);
    EXPECT_EQ(colors.brightness, 750);
    EXPECT_EQ(colors.contrast, 10'000);
    EXPECT_EQ(colors.hue, 0);
    EXPECT_EQ(colors.gamma, 1);

    colors = {
        .brightness = 5000, .contrast = 15'000, .hue = -90, .saturation = 0, .gamma = 500, .flags = kAll};
    WriteOverlayColors(bed.device, colors);
    ReadOverlayColors(bed.device, colors);
    EXPECT_EQ(colors.brightness, 4912) << "displays count in coarser steps";
    EXPECT_EQ(colors.contrast, 15'000);
    EXPECT_EQ(colors.hue, -90);
    EXPECT_EQ(colors.saturation, 0);
    EXPECT_EQ(colors.gamma, 500);
}

TEST(OverlayColors, SetOnlyWhatIsPossible) {
    SurfaceBed bed;
    constexpr uint32_t kSet = 0x00A00008;
    WriteOverlayColors(
        bed.device,
        {.brightness = 10'001, .contrast = -1, .hue = 181, .saturation = 20'001, .gamma = 0, .flags = kAll});
    EXPECT_EQ(bed.bed.journal.Last(kSet), nullptr);
    bed.bed.faults.FailEscape(0x00A00004);
    Colors colors{.hue = 7};
    ReadOverlayColors(bed.device, colors);
    EXPECT_EQ(colors.hue, 7);
    EXPECT_EQ(colors.flags, 0u);
}

}  // namespace
}  // namespace mmd::overlay_colors_test
