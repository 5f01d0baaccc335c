/*
 * Checks that what a user picks in the driver's control panel ends up in the features that run for
 * videos. A test sets up a simulated computer with a chip and settings, changes rows with
 * `Choose()`, and then compares two ends of the path: the choices and strengths that `table`
 * derives from the rows, and the modes that `manager` runs, where 0 means off. Several tests
 * repeat this for two values of `CmStrategyDecision`, which decides the thread that selects
 * features, because the outcome must not depend on it.
 */
#include <gtest/gtest.h>

#include "tests/capability/panel_computer.h"

namespace mmd::feature_table_test {
namespace {

using enum VqFeature;

using Computer = PanelComputer;

TEST(FeatureTable, APresetChangesWhatRuns) {
    for (const char* strategy : {"2", "3"}) {
        Computer computer({.chip = sim::kChip141, .settings = {{"CmStrategyDecision", strategy}}});
        computer.Show();
        EXPECT_TRUE(computer.table.GetUserChoices().denoise) << "by the settings";
        EXPECT_EQ(computer.table.GetStrengths().denoise, 64);
        EXPECT_FALSE(computer.table.GetUserColors());

        // A preset is given as a single bit. There is no `Show()` between this choice and the
        // checks, so the choice alone must update the running modes.
        computer.Choose("Preset", {.option = 1 << 4});
        EXPECT_EQ(computer.table.GetStrengths().denoise, 80);
        EXPECT_EQ(computer.table.GetStrengths().mosquitoNoise, 30);
        EXPECT_EQ(computer.table.GetUserColors(), (ColorControls{-10, 1.1f, 0, 1.07f}));
        EXPECT_NE(computer.manager.QueryCurrent(Denoise), 0u);
        EXPECT_NE(computer.manager.QueryCurrent(DetailEnhance), 0u);

        // This preset has no colours of its own, so `GetUserColors()` must become empty again and
        // not keep those of the preset before.
        computer.Choose("Preset", {.option = 1});
        EXPECT_EQ(computer.manager.QueryCurrent(Denoise), 0u);
        EXPECT_EQ(computer.manager.QueryCurrent(DetailEnhance), 0u);
        EXPECT_FALSE(computer.table.GetUserColors());
    }
}

/// The last preset is the user's own mixture.
TEST(FeatureTable, TheUserMixesSharpnessAndColor) {
    Computer computer({.chip = sim::kChip141});
    computer.Choose("Sharpness", {.level = 3});
    computer.Choose("Color", {.level = 9});
    computer.Choose("Brightness", {.value = 500});
    // The first test finds noise reduction on by the settings. Once the user has changed a row,
    // that default no longer counts.
    EXPECT_FALSE(computer.table.GetUserChoices().denoise) << "the mixture isn't chosen yet";
    computer.Choose("Preset", {.option = 1 << 7});
    // Level 3 gives a strength of 60. Level 9 and a brightness of 500 are out of range and end at
    // the limits, 120 and 100.
    EXPECT_EQ(computer.table.GetStrengths().detail, 60);
    EXPECT_EQ(computer.table.GetStrengths().colorVibrance, 120) << "the highest level there is";
    EXPECT_EQ(computer.table.GetUserColors()->brightness, 100);
    EXPECT_FALSE(computer.table.GetUserChoices().cameraShake);
    computer.Choose("QuorlVideo", {.isOn = true});
    EXPECT_TRUE(computer.table.GetUserChoices().cameraShake);
}

/// No row of the simple panel tells how strong these are.
TEST(FeatureTable, TheSimplePanelKeepsTheStrengthsOfTheSettings) {
    Computer computer(
        {.chip = sim::kChip120, .settings = {{"Deblocking_DEF", "80"}, {"Fleshtone_DEF", "30"}}});
    // The round with 0 chooses nothing, so it checks the strengths before the user has touched the
    // panel. The later rounds show that presets leave them alone.
    for (const uint32_t preset : {0u, 1u << 4, 1u}) {
        if (preset != 0) computer.Choose("Preset", {.option = preset});
        EXPECT_EQ(computer.table.GetStrengths().deblocking, 80) << preset;
        EXPECT_EQ(computer.table.GetStrengths().fleshtone, 30) << preset;
        EXPECT_GT(computer.table.GetStrengths().vibranceScale, 0)
            << "also a profile's contrast needs a share";
    }
}

/// There is less time for details while motion is smoothed.
TEST(FeatureTable, FilmsStaySharpWhileTheirMotionIsSmoothed) {
    for (const uint32_t revision : {20, 40}) {
        Computer computer({.chip = sim::ChipFor(120, revision)});
        computer.Choose("Sharpness", {.level = 2});
        computer.Choose("Preset", {.option = 1 << 7});
        computer.Show();
        EXPECT_EQ(computer.manager.QueryCurrent(DetailEnhance), 4u);
        computer.Choose("Slidara", {.isOn = true});
        EXPECT_EQ(computer.manager.QueryCurrent(FrameRateConv), 2u);
        // Mode 1 instead of 4, but not 0: sharpening goes on in another mode.
        EXPECT_EQ(computer.manager.QueryCurrent(DetailEnhance), 1u);
    }
}

TEST(FeatureTable, EachFeatureHasARowOfItsOwn) {
    for (const char* strategy : {"2", "3"}) {
        Computer computer({.chip = sim::kChip141,
                           .settings = {{"QMXNextVideoSettings_NA", "1"}, {"CmStrategyDecision", strategy}}});
        computer.Show();
        // Noise reduction has one of two rows, and its strength row has to match. If neither row
        // has both flags, `DeNoise` is taken and the next check fails.
        const char* const noise = computer.FlagsOf("SRDeNoise") == 3 ? "SRDeNoise" : "DeNoise";
        const char* const strength = computer.FlagsOf("SRDeNoise") == 3 ? "SRDNStrength" : "DNStrength";
        EXPECT_EQ(computer.FlagsOf(noise), 3u);
        EXPECT_NE(computer.manager.QueryCurrent(Denoise), 0u) << "on by the settings";

        computer.Choose(strength, {.isOn = true, .value = 300});
        // 300 is cut to 100, while 0 is kept as a valid strength.
        EXPECT_EQ(computer.table.GetStrengths().denoise, 100);
        computer.Choose(strength, {.isOn = true, .value = 0});
        EXPECT_EQ(computer.table.GetStrengths().denoise, 0);
        // An empty state has `isOn` false, so this switches the row off.
        computer.Choose(noise, {});
        EXPECT_EQ(computer.manager.QueryCurrent(Denoise), 0u);

        const auto method = computer.bed.driver.FindFeature("DeintMethod");
        ASSERT_TRUE(method);
        // The preselected method is the highest bit on offer, and all lower ones are offered too:
        // a choice of 8 needs choices of 2 * 8 - 1 = 15.
        EXPECT_EQ(method->choices, 2 * method->choice - 1);
        computer.Choose("DeintMethod", {.option = 1 << 3});
        // The row takes a bit, but the table holds its index: 1 << 3 becomes 3.
        EXPECT_EQ(computer.table.GetUserChoices().deinterlaceMethod, 3u);
    }
}

TEST(FeatureTable, SettingsKeepRowsAway) {
    Computer computer(
        {.chip = sim::kChip141, .settings = {{"QMXNextVideoSettings_NA", "1"}, {"Denoise_NA", "1"}}});
    // `Denoise_NA` must clear the lowest flag of both possible rows, whichever of them the chip
    // would use. Other rows, such as `DeintMethod`, stay.
    for (const char* row : {"DeNoise", "SRDeNoise"}) EXPECT_EQ(computer.FlagsOf(row) & 1, 0u);
    EXPECT_EQ(computer.FlagsOf("DeintMethod"), 3u);
    EXPECT_FALSE(computer.table.GetUserChoices().denoise);
}

TEST(FeatureTable, TellsTheStrengthOfGamma) {
    // The strengths fit (gamma - 50) / 300 with a floor of 0: 100 gives 50 / 300 = 1/6, 350 gives
    // 1, and 0 would be negative.
    for (const auto& [gamma, strength] :
         {std::pair{"0", 0.0f}, {"50", 0.0f}, {"100", 1 / 6.0f}, {"350", 1.0f}}) {
        Computer computer({.chip = sim::kChip141, .settings = {{"StaticGamma", gamma}}});
        EXPECT_FLOAT_EQ(computer.table.GetGammaStrength(), strength) << gamma;
    }
}

/// Without a blit the streams of decoders decide, where their pictures go to a plane of the display.
TEST(FeatureTable, APresetReachesProcessesThatOnlyDecode) {
    for (const char* strategy : {"2", "3"}) {
        Computer computer(
            {.chip = sim::kChip141, .settings = {{"CmStrategyDecision", strategy}}, .underlay = true});
        const DecodeStreamInfo film{.width = 1920, .height = 1080, .codec = CodecFlag::H264};
        // `Show()` is never called here, so this stream is the only video that the features can be
        // selected for.
        computer.adapter.Strategy().RegisterDecodeStream(computer.device, film, 7);
        computer.Choose("Preset", {.option = 1 << 4});
        EXPECT_NE(computer.manager.QueryCurrent(Denoise), 0u);
        computer.Choose("Preset", {.option = 1});
        EXPECT_EQ(computer.manager.QueryCurrent(Denoise), 0u);
        computer.adapter.Strategy().UnregisterDecodeStream(computer.device, 7);
    }
}

/// On battery only if the user lets everything run there.
TEST(FeatureTable, OffersASteadyCameraWherePowerAllowsIt) {
    for (const sim::Chip& chip : {sim::ChipFor(130, 20), sim::kChip141}) {
        SCOPED_TRACE(chip.family);
        Computer computer({.chip = chip, .settings = {{"QMXNextVideoSettings_NA", "1"}}});
        // Word 1 of the event marks word 2 as valid, and a 2 there asks video to save power.
        // `Settle()` has to follow, so that the checks see the event's effect.
        const auto plug = [&](bool isOn) {
            constexpr uint32_t kPower = 1;
            const std::array<uint32_t, 133> state{0, 1, isOn ? 0u : 2u};
            computer.bed.Entries().PostEvent(&computer.device, kPower, state.data());
            computer.Settle();
        };
        computer.Choose("CameraShake", {.isOn = true});
        computer.Show();
        plug(false);
        // The row keeps its lowest flag but loses the other one, and the feature stops although
        // the user's choice is still on.
        EXPECT_EQ(computer.FlagsOf("CameraShake"), 1u);
        EXPECT_EQ(computer.manager.QueryCurrent(CameraShake), 0u);
        computer.Choose("BSAllFeatures", {.isOn = true});
        EXPECT_EQ(computer.FlagsOf("CameraShake"), 3u);
        EXPECT_EQ(computer.manager.QueryCurrent(CameraShake), 2u);
        // Withdrawn before the computer is plugged in again, so that only mains power can explain
        // why the camera feature runs at the end.
        computer.Choose("BSAllFeatures", {});
        plug(true);
        EXPECT_EQ(computer.FlagsOf("CameraShake"), 3u);
        EXPECT_EQ(computer.manager.QueryCurrent(CameraShake), 2u);
    }
}

/// Without the advanced controls one row stretches all colours.
TEST(FeatureTable, StretchesColorsTogetherOrEachOnItsOwn) {
    for (const bool isAdvanced : {false, true}) {
        Computer computer({.chip = sim::kChip141,
                           .settings = {{"QMXNextVideoSettings_NA", "1"},
                                        {"ColorUseAdvancedControls", isAdvanced ? "1" : "0"}}});
        computer.Choose("ColStretchGain", {.value = 50});
        computer.Choose("ColStretchGain2", {.value = 150});
        computer.Choose("ColStretchAngl2", {.value = -10});
        // The index counts from 0, so entry 1 belongs to the rows ending in 2. Without advanced
        // controls it gets the 50 of the common row, and its own 150 and -10 are ignored.
        const auto color = computer.table.GetStrengths().colorStretch[1];
        EXPECT_EQ(color.gain, isAdvanced ? 150 : 50);
        EXPECT_EQ(color.angle, isAdvanced ? -10 : 0);
    }
}

}  // namespace
}  // namespace mmd::feature_table_test
