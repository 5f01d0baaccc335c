#include <gtest/gtest.h>

#include "capability/sysinfo/described_system.h"
#include "capability/sysinfo/user_choices.h"
#include "capability/system_info.h"
#include "support/tweak_tool.h"
#include "tests/capability/panel_computer.h"

namespace mmd::sysinfo_test {
namespace {

/// A GPU's class decides which features of video quality it has. Developers can test with another one.
TEST(SystemInfo, SettingsOverrideTheGpusClassAndVendor) {
    PanelComputer computer(
        {.chip = sim::kChip141, .settings = {{"CapabilityClass", "58"}, {"SubvendorID", "4660"}}});
    EXPECT_EQ(computer.adapter.GetSystemInfo().GetCapabilityClass(), 58u);
    const GpuFacts facts = GpuFacts::Read(computer.adapter, &computer.device);
    EXPECT_EQ(facts.capabilityClass, 58u);
    EXPECT_EQ(facts.subvendorId, 4660u);
}

TEST(SystemInfo, TheTweakToolOverridesHardwareFacts) {
    TweakTool tool;
    PanelComputer computer(
        {.chip = sim::kChip141, .settings = {{"TPActive", "1"}}});  // applies the tool's values
    EXPECT_FALSE(GpuFacts::Read(computer.adapter, nullptr).hasOwnProcessor);
    // The arguments are the number of the parameter in the tool's list, its name and its value.
    tool.Set(0, "CM_Tweak_HasOwnProcessor", 1);
    tool.Set(1, "CM_Tweak_ComputeUnits", 3);
    const GpuFacts facts = GpuFacts::Read(computer.adapter, nullptr);
    EXPECT_TRUE(facts.hasOwnProcessor);
    EXPECT_EQ(facts.computeUnits, 3u);
}

/// An abbreviation stands for the oldest type that begins with it, from DDR2 on.
TEST(DescribedComputer, AcceptsAbbreviatedMemoryTypes) {
    struct Case {
        const char* name;
        std::optional<uint32_t> kind;  ///< empty if the name is unknown
    };
    constexpr uint32_t kDdr2 = 1, kGddr2 = 4, kGddr5 = 32;
    for (const Case& c : {Case{"GDDR5", kGddr5}, Case{"GDDR", kGddr2}, Case{"", kDdr2}, Case{"HBM", {}}}) {
        SystemDescription system;
        std::memcpy(system.memoryKind.data(), c.name, std::strlen(c.name));
        EXPECT_EQ(FactsOf(system).memoryKind, c.kind) << c.name;
    }
}

TEST(DescribedComputer, DecodesTheUsersChoicesFromBits) {
    // Some choices have several bits: the method of deinterlacing is in those from 6 on, and what runs on
    // battery in those from 29 on.
    constexpr uint32_t kUnknownDeinterlacing = 7u << 6, kDenoise = 1u << 1,
                       kBlueStretchAndTrueWhite = 1u << 16, kAllOnBattery = 2u << 29, kDirect3D11 = 1u << 7;
    const UserChoices choices =
        ChoicesOf({.choices = kUnknownDeinterlacing | kDenoise | kBlueStretchAndTrueWhite | kAllOnBattery,
                   .furtherChoices = kDirect3D11});
    EXPECT_EQ(choices.deinterlaceMethod, 0u) << "there is no such method";
    EXPECT_TRUE(choices.denoise && choices.blueStretch && choices.trueWhite && choices.direct3D11);
    EXPECT_FALSE(choices.detail);
    EXPECT_EQ(choices.batteryMode, UserChoices::BatteryMode::All);
}

/// A program asks what would run with certain modes of features, which replace the user's choices.
TEST(PredictedFeatures, UseOnlyTheRequestedModes) {
    using enum VqFeature;
    // Modes are bits. Noise reduction has a value, but isn't set, so it doesn't count.
    constexpr uint32_t kThirdAndFourthMethod = 4 | 8, kDemonstration = 2, kOlderStabilization = 1;
    FeatureModes modes;
    modes.Set(Deinterlace, kThirdAndFourthMethod);
    modes.Set(DemoMode, kDemonstration);
    modes.Set(CameraShake, kOlderStabilization);
    modes[Denoise] = 3;
    const UserChoices user{.batteryMode = UserChoices::BatteryMode::All, .denoise = true};
    const UserChoices choices = WhatIfChoices(user, modes, /*overridesModel=*/true);
    EXPECT_EQ(choices.batteryMode, UserChoices::BatteryMode::All) << "modes don't contain the battery mode";
    EXPECT_EQ(choices.deinterlaceMethod, 4u) << "the number of the better method";
    EXPECT_EQ(choices.demoMode, 1u) << "improves half of the picture";
    EXPECT_TRUE(choices.cameraShake);
    EXPECT_FALSE(choices.cameraShakeLevel) << "only newer modes have levels";
    EXPECT_FALSE(choices.denoise) << "it wasn't requested";
    EXPECT_TRUE(choices.overridesModel);
}

}  // namespace
}  // namespace mmd::sysinfo_test
