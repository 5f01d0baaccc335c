#include <gtest/gtest.h>

#include "capability/sysinfo/described_system.h"
#include "capability/sysinfo/user_choices.h"
#include "capability/system_info.h"
#include "support/tweak_tool.h"
#include "tests/capability/panel_computer.h"

namespace mmd::sysinfo_test {
namespace {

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
    PanelComputer computer({.chip = sim::kChip141, .settings = {{"TPActive", "1"}}});
    EXPECT_FALSE(GpuFacts::Read(computer.adapter, nullptr).hasOwnProcessor);
    tool.Set(0, "CM_Tweak_HasOwnProcessor", 1);
    tool.Set(1, "CM_Tweak_ComputeUnits", 3);
    const GpuFacts facts = GpuFacts::Read(computer.adapter, nullptr);
    EXPECT_TRUE(facts.hasOwnProcessor);
    EXPECT_EQ(facts.computeUnits, 3u);
}

TEST(DescribedComputer, AcceptsAbbreviatedMemoryTypes) {
    struct Case {
        const char* name;
        std::optional<uint32_t> kind;
    };
    constexpr uint32_t kDdr2 = 1, kGddr2 = 4, kGddr5 = 32;
    for (const Case& c : {Case{"GDDR5", kGddr5}, Case{"GDDR", kGddr2}, Case{"", kDdr2}, Case{"HBM", {}}}) {
        SystemDescription system;
        std::memcpy(system.memoryKind.data(), c.name, std::strlen(c.name));
        EXPECT_EQ(FactsOf(system).memoryKind, c.kind) << c.name;
    }
}

TEST(DescribedComputer, DecodesTheUsersChoicesFromBits) {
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

TEST(PredictedFeatures, UseOnlyTheRequestedModes) {
    using enum VqFeature;
    FeatureModes modes;
    modes.Set(Deinterlace, 12);
    modes.Set(DemoMode, 2);
    modes.Set(CameraShake, 1);
    modes[Denoise] = 3;
    const UserChoices user{.batteryMode = UserChoices::BatteryMode::All, .denoise = true};
    const UserChoices choices = WhatIfChoices(user, modes, true);
    EXPECT_EQ(choices.batteryMode, UserChoices::BatteryMode::All) << "modes don't contain the battery mode";
    EXPECT_EQ(choices.deinterlaceMethod, 4u);
    EXPECT_EQ(choices.demoMode, 1u);
    EXPECT_TRUE(choices.cameraShake);
    EXPECT_FALSE(choices.cameraShakeLevel);
    EXPECT_FALSE(choices.denoise) << "it wasn't requested";
    EXPECT_TRUE(choices.overridesModel);
}

}  // namespace
}  // namespace mmd::sysinfo_test
