#include <array>
#include <gtest/gtest.h>

#include "capability/cap_manager.h"
#include "capability/cap_manager_strategy.h"
#include "capability/engine/stream_descriptions.h"
#include "capability/vq_feature_table.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "services/thread_pool.h"
#include "simulator/host/testbed.h"

namespace mmd::feature_table_test {
namespace {

using enum VqFeature;
using Settings = std::vector<std::pair<std::string, std::string>>;

struct Computer {
    explicit Computer(const sim::HostDescription& description) : bed(description) {}

    /// The user chooses, and the host tells the library.
    void Choose(const char* row, const sim::UserChoice& choice) {
        constexpr uint32_t kVideoSettings = 2;
        bed.driver.Choose(row, choice);
        const std::array<std::byte, 128> nothing{};
        bed.Entries().PostEvent(&device, kVideoSettings, nothing.data());
        Settle();
    }
    /// Workers may carry requests.
    void Settle() { adapter.Pool()->Flush(WorkerKind::CapabilityRequests, &device); }
    void Show() {
        StreamDescriptor streams{.main = {1920, 1080, SurfaceFormat::NV12}, .streamCount = 1};
        streams.streams[0] = streams.main;
        adapter.Strategy().SetStreamInfoDX9(device, streams);
        Settle();
    }
    uint32_t FlagsOf(const char* row) {
        const auto entry = bed.driver.FindFeature(row);
        return entry ? entry->flags & FeatureEntry::kOffered : 0;
    }

    sim::Testbed bed;
    MmdDeviceBase& device = *bed.OpenDx9().Library();
    AdapterCore& adapter = device.Adapter();
    CapManager& manager = adapter.Manager();
    VqFeatureTable& table = adapter.FeatureTable();
};

TEST(FeatureTable, APresetChangesWhatRuns) {
    for (const char* strategy : {"2", "3"}) {
        Computer computer({.chip = sim::kChip141, .settings = {{"CmStrategyDecision", strategy}}});
        computer.Show();
        EXPECT_TRUE(computer.table.GetUserChoices().denoise) << "by the settings";
        EXPECT_EQ(computer.table.GetStrengths().denoise, 64);
        EXPECT_FALSE(computer.table.GetUserColours());

        computer.Choose("Preset", {.option = 1 << 4});
        EXPECT_EQ(computer.table.GetStrengths().denoise, 80);
        EXPECT_EQ(computer.table.GetStrengths().mosquitoNoise, 30);
        EXPECT_EQ(computer.table.GetUserColours(), (ColourControls{-10, 1.1f, 0, 1.07f}));
        EXPECT_NE(computer.manager.QueryCurrent(Denoise), 0u);
        EXPECT_NE(computer.manager.QueryCurrent(DetailEnhance), 0u);

        computer.Choose("Preset", {.option = 1});
        EXPECT_EQ(computer.manager.QueryCurrent(Denoise), 0u);
        EXPECT_EQ(computer.manager.QueryCurrent(DetailEnhance), 0u);
        EXPECT_FALSE(computer.table.GetUserColours());
    }
}

/// The last preset is the user's own mixture.
TEST(FeatureTable, TheUserMixesSharpnessAndColour) {
    Computer computer({.chip = sim::kChip141});
    computer.Choose("Sharpness", {.level = 3});
    computer.Choose("Color", {.level = 9});
    computer.Choose("Brightness", {.value = 500});
    EXPECT_FALSE(computer.table.GetUserChoices().denoise) << "the mixture isn't chosen yet";
    computer.Choose("Preset", {.option = 1 << 7});
    EXPECT_EQ(computer.table.GetStrengths().detail, 60);
    EXPECT_EQ(computer.table.GetStrengths().colorVibrance, 120) << "the highest level there is";
    EXPECT_EQ(computer.table.GetUserColours()->brightness, 100);
    EXPECT_FALSE(computer.table.GetUserChoices().cameraShake);
    computer.Choose("QuorlVideo", {.isOn = true});
    EXPECT_TRUE(computer.table.GetUserChoices().cameraShake);
}

TEST(FeatureTable, EachFeatureHasARowOfItsOwn) {
    for (const char* strategy : {"2", "3"}) {
        Computer computer({.chip = sim::kChip141,
                           .settings = {{"QMXNextVideoSettings_NA", "1"}, {"CmStrategyDecision", strategy}}});
        computer.Show();
        const char* const noise = computer.FlagsOf("SRDeNoise") == 3 ? "SRDeNoise" : "DeNoise";
        const char* const strength = computer.FlagsOf("SRDeNoise") == 3 ? "SRDNStrength" : "DNStrength";
        EXPECT_EQ(computer.FlagsOf(noise), 3u);
        EXPECT_NE(computer.manager.QueryCurrent(Denoise), 0u) << "on by the settings";

        computer.Choose(strength, {.isOn = true, .value = 300});
        EXPECT_EQ(computer.table.GetStrengths().denoise, 100);
        computer.Choose(strength, {.isOn = true, .value = 0});
        EXPECT_EQ(computer.table.GetStrengths().denoise, 0);
        computer.Choose(noise, {});
        EXPECT_EQ(computer.manager.QueryCurrent(Denoise), 0u);

        const auto method = computer.bed.driver.FindFeature("DeintMethod");
        ASSERT_TRUE(method);
        EXPECT_EQ(method->choices, 2 * method->choice - 1);
        computer.Choose("DeintMethod", {.option = 1 << 3});
        EXPECT_EQ(computer.table.GetUserChoices().deinterlaceMethod, 3u);
    }
}

TEST(FeatureTable, SettingsKeepRowsAway) {
    Computer computer(
        {.chip = sim::kChip141, .settings = {{"QMXNextVideoSettings_NA", "1"}, {"Denoise_NA", "1"}}});
    for (const char* row : {"DeNoise", "SRDeNoise"}) EXPECT_EQ(computer.FlagsOf(row) & 1, 0u);
    EXPECT_EQ(computer.FlagsOf("DeintMethod"), 3u);
    EXPECT_FALSE(computer.table.GetUserChoices().denoise);
}

/// Without the advanced controls one row stretches all colours.
TEST(FeatureTable, StretchesColoursTogetherOrEachOnItsOwn) {
    for (const bool isAdvanced : {false, true}) {
        Computer computer({.chip = sim::kChip141,
                           .settings = {{"QMXNextVideoSettings_NA", "1"},
                                        {"ColorUseAdvancedControls", isAdvanced ? "1" : "0"}}});
        computer.Choose("ColStretchGain", {.value = 50});
        computer.Choose("ColStretchGain2", {.value = 150});
        computer.Choose("ColStretchAngl2", {.value = -10});
        const auto colour = computer.table.GetStrengths().colorStretch[1];
        EXPECT_EQ(colour.gain, isAdvanced ? 150 : 50);
        EXPECT_EQ(colour.angle, isAdvanced ? -10 : 0);
    }
}

}  // namespace
}  // namespace mmd::feature_table_test
