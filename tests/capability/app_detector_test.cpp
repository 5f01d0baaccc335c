#include "capability/app_detector.h"

#include <algorithm>
#include <gtest/gtest.h>

#include "mmd/video_profile_records.h"
#include "platform/text.h"
#include "services/bytes.h"
#include "tests/capability/panel_computer.h"

namespace mmd::app_detector_test {
namespace {

// The driver keeps profiles with values for single applications, which replace the user's choices in the
// control panel. "MstrEnbl" is a profile's main switch, and "EEStrength" the strength of detail enhancement
// in percent. `FollowApplication` has the library load the profile. `PanelComputer` is a computer whose user
// changes rows of the panel (`Choose`), and `table` has what then applies.

/// An option of the row "Preset" in the simple control panel, as a bit: reduces noise, and enhances details
/// by 10 %.
constexpr uint32_t kMildPreset = 1 << 2;

/// An entry of an application profile. Names are mostly those of rows in the control panel.
struct Value {
    std::string name;
    uint32_t number = 0;  ///< 0 and 1 switch a feature off and on
    uint32_t size = 4;    ///< bytes
};

/// A profile as the driver stores it: the number of entries at byte 4, and from byte 8 on, entries with a
/// name of 16 bytes, the value's size, and the value.
std::vector<std::byte> ProfileOf(const std::vector<Value>& values) {
    std::vector<std::byte> profile(8);
    Put(profile, 4, static_cast<uint32_t>(values.size()));
    for (const Value& value : values) {
        const size_t at = profile.size();
        profile.resize(at + AlignUp(20 + value.size, 8));
        std::memcpy(&profile[at], value.name.data(), value.name.size());
        Put(profile, at + 16, value.size);
        std::memcpy(&profile[at + 20], &value.number, std::min(value.size, 4u));
    }
    return profile;
}

/// The process that uses the library, and the one that has started it.
platform::ProcessInfo Process(const char* image, const char* parent = "") {
    return {.id = 40, .parentId = 30, .imagePath = image, .parentImagePath = parent, .package = "Pack"};
}

/// A computer on which `application` has a profile. Browsers have the address and the tab of their page in
/// environment variables. `isDetailed` is "1" for the control panel with a row for each feature, "0" for the
/// simple one with presets. The driver's profiles count from the start (`Crispane_ENABLE_DEF`).
sim::HostDescription ComputerWith(const platform::ProcessInfo& process, const char* application,
                                  const std::vector<std::byte>& profile, const char* isDetailed = "0") {
    sim::HostDescription host{
        .chip = sim::kChip141,
        .settings = {{"Crispane_ENABLE_DEF", "1"}, {"QMXNextVideoSettings_NA", isDetailed}}};
    host.machine.process = process;
    host.machine.environment = {{"CrispaneUrl", "page"}, {"CrispaneTab", "5"}};
    host.profiles[application] = profile;
    return host;
}

/// The last application name that the library has sent to the driver.
std::string ToldName(const sim::Testbed& bed) {
    std::string name;
    for (const sim::EscapeCall& escape : bed.journal.escapes) {
        if (escape.command != ApplicationNameNotice::kCommand) continue;
        constexpr size_t kName = 24, kUnits = 88;  // offset and length of the name, which is in UTF-16
        std::u16string text(kUnits, u'\0');
        std::memcpy(text.data(), &escape.input[kName], 2 * kUnits);
        name = platform::ToUtf8(text.substr(0, text.find(u'\0')));
    }
    return name;
}

/// An application profile changes the same rows as the user would, so its values count only where the user's
/// would. Features without a row can only be switched on.
TEST(ApplicationProfiles, ChangeOnlySettingsThatTheDetailedControlPanelOffers) {
    const auto profile = ProfileOf({{"MstrEnbl", 1, 1},
                                    {"ColorStretchStd", 1, 1},  // one row for all colours
                                    {"ColorStretchAdv", 0, 1},  // rows for each colour
                                    {"DeBlocking", 0, 1},
                                    {"DBStrength", 9},  // of deblocking
                                    {"ColorVibrance", 0, 1},
                                    {"DeNoise", 0, 1},
                                    {"DNStrength", 7},  // of noise reduction
                                    {"DynamicRange", 0, 1},
                                    {"FTnCrctEnbl", 0, 1},      // correction of skin tones
                                    {"BSAllFeatures", 1, 1}});  // all features run on battery
    struct Case {
        sim::Chip chip;
        const char* areColorsApart;  ///< "1": the panel has rows for each colour instead of one for all
        bool isNoiseAlone;  ///< on other GPUs it belongs to the scaling enhancement, which profiles can't set
    };
    for (const Case& c :
         {Case{sim::kChip120, "0", false}, {sim::kChip120, "1", false}, {sim::kChip125, "0", true}}) {
        sim::HostDescription host = ComputerWith(Process("C:\\Player.exe"), "Player.exe", profile, "1");
        // The user's settings differ from the profile.
        host.chip = c.chip;
        host.settings.insert(host.settings.end(), {{"ColorUseAdvancedControls", c.areColorsApart},
                                                   {"Deblocking_ENABLE_DEF", "1"},
                                                   {"DynamicRange", "2"},
                                                   {"Fleshtone_ENABLE", "1"}});
        PanelComputer computer(host);
        EXPECT_TRUE(computer.table.GetUserChoices().deblocking);
        const FeatureStrengths before = computer.table.GetStrengths();
        computer.table.FollowApplication(computer.device);
        const UserChoices choices = computer.table.GetUserChoices();
        // Values in the profile count only if the panel has a row for them on this GPU. It has none for
        // deblocking, the colour range and skin tones.
        EXPECT_EQ(choices.colorStretch, c.areColorsApart == std::string("0"));
        EXPECT_TRUE(choices.deblocking);
        EXPECT_EQ(computer.table.GetStrengths().deblocking, before.deblocking);
        EXPECT_EQ(choices.denoise, !c.isNoiseAlone);
        EXPECT_EQ(computer.table.GetStrengths().denoise, c.isNoiseAlone ? 7 : before.denoise);
        EXPECT_EQ(choices.dynamicRange, 2u);
        EXPECT_TRUE(choices.fleshtone);
        EXPECT_EQ(choices.batteryMode, UserChoices::BatteryMode::All);
    }
}

/// The driver sometimes refuses the query, and other applications may have no profile.
TEST(ApplicationProfiles, StayActiveIfTheDriverFailsToAnswer) {
    const auto profile = ProfileOf({{"MstrEnbl", 1, 1}, {"EEStrength", 33}});
    PanelComputer computer(ComputerWith(Process("C:\\Player.exe"), "Player.exe", profile));
    const auto countReports = [&] {
        return std::ranges::count(computer.bed.journal.escapes, VqEscapes::kEntries, &sim::EscapeCall::code);
    };
    computer.table.FollowApplication(computer.device);
    ASSERT_EQ(computer.table.GetStrengths().detail, 33);
    EXPECT_EQ(computer.table.GetStrengths().superResolution, 3.3f) << "a tenth of the same value";

    const auto before = countReports();
    computer.bed.faults.FailEscape(VideoProfileQuestion::kCode);
    computer.table.FollowApplication(computer.device);
    EXPECT_EQ(computer.table.GetStrengths().detail, 33);
    EXPECT_EQ(countReports(), before) << "the control panel didn't change";
}

TEST(ApplicationProfiles, OverrideTheUsersChoices) {
    // The sizes of some entries are unusual, and one has an unknown name.
    const auto profile = ProfileOf({{"MstrEnbl", 1, 1},
                                    {"Unknown", 9, 13},
                                    {"DeNoise", 0, 1},
                                    {"EEStrength", 33},     // of details
                                    {"FTnCrctEnbl", 1, 5},  // correction of skin tones
                                    {"BasicBrightness", static_cast<uint32_t>(-20)},
                                    {"ColStretchGain2", 30}});
    for (const bool isDetailed : {false, true}) {
        PanelComputer computer(
            ComputerWith(Process("C:\\Player.exe"), "Player.exe", profile, isDetailed ? "1" : "0"));
        // The user switches noise reduction on, in the simple panel with a preset.
        computer.Choose(isDetailed ? "DeNoise" : "Preset", {.isOn = true, .option = kMildPreset});
        const UserChoices choices = computer.table.GetUserChoices();
        const FeatureStrengths strengths = computer.table.GetStrengths();
        EXPECT_FALSE(choices.denoise);
        EXPECT_TRUE(choices.fleshtone);
        EXPECT_EQ(strengths.detail, 33);
        EXPECT_EQ(computer.table.GetUserColors()->brightness, -20);
        // With the simple panel, a profile's gain for one colour applies to all.
        EXPECT_EQ(strengths.colorStretch[0].gain == 30, !isDetailed)
            << "the detailed panel has one gain for all colors";
        EXPECT_TRUE(computer.device.Get<AppDetector>().IsProfileApplied());
        EXPECT_EQ(ToldName(computer.bed), "Player.exe");
    }
}

/// While a profile is active, the detailed control panel doesn't change. The simple one must still be told of
/// changed capabilities.
TEST(ApplicationProfiles, PreventUpdatesOfTheDetailedControlPanel) {
    const auto profile = ProfileOf({{"MstrEnbl", 1, 1}, {"DeNoise", 1, 1}, {"AutomaticMNR", 1, 1}});
    for (const bool isDetailed : {false, true}) {
        sim::HostDescription host =
            ComputerWith(Process("C:\\Player.exe"), "Player.exe", profile, isDetailed ? "1" : "0");
        host.settings.emplace_back("Denoise_NA", "1");  // hides the row for noise reduction
        PanelComputer computer(host);
        computer.PostChange();
        computer.bed.journal.escapes.clear();
        // Both calls tell the driver which rows the panel offers. The second one is made when other features
        // have become possible.
        computer.table.PublishFeatures(computer.device);
        EXPECT_FALSE(computer.bed.journal.Last(VqEscapes::kEntries));
        computer.device.Adapter().Quality().WithEngine(
            [&](CapabilityEngine&) { computer.table.ReportCapabilities(computer.device); });
        EXPECT_EQ(computer.bed.journal.Last(VqEscapes::kEntries) != nullptr, !isDetailed);
        EXPECT_EQ(computer.table.GetUserChoices().denoise, !isDetailed) << "a setting hides the row";
        EXPECT_EQ(computer.table.GetUserChoices().holisticOptions, 0u)
            << "adaptive mosquito noise reduction stays off";
    }
}

TEST(ApplicationProfiles, AreFoundByPackageBrowserPageOrParentProcess) {
    const auto profile = ProfileOf({{"MstrEnbl", 1, 1}, {"EEStrength", 33}});
    struct Case {
        platform::ProcessInfo process;
        const char* name;  ///< under which the driver has the profile
        const char* told;  ///< name that the driver gets
    };
    // Store applications run in a common process, and are known by their package. Browsers are known by the
    // address of their page, and the driver also gets the tab. A process that only plays is known by the one
    // that has started it; for a browser, that is the number of the page's profile.
    const Case cases[] = {
        {Process("C:\\WWAHost.exe"), "Pack", "Pack"},
        {Process("C:\\iexplore.exe"), "page", "page:5"},
        {Process("C:\\mfpmp.exe", "C:\\Shop.exe"), "Shop.exe", "Shop.exe"},
        {Process("C:\\mfpmp.exe", "C:\\IExplore.exe"), "7", "7"},
    };
    for (const Case& c : cases) {
        PanelComputer computer(ComputerWith(c.process, c.name, profile));
        // By these rows, the driver lists the profile 7 for the process 40, which is this one.
        computer.bed.driver.Choose("CQProcess2", {.level = 40});
        computer.Choose("CQProfile2", {.level = 7});
        EXPECT_EQ(computer.table.GetStrengths().detail, 33) << c.name;
        EXPECT_EQ(ToldName(computer.bed), c.told);
    }
    PanelComputer computer(ComputerWith(Process("C:\\mfpmp.exe", "C:\\iexplore.exe"), "7", profile));
    computer.PostChange();
    EXPECT_EQ(ToldName(computer.bed), "mfpmp.exe:30") << "a process without a page";
    EXPECT_EQ(computer.table.GetStrengths().detail, 0);
}

TEST(ApplicationProfiles, AreIgnoredIfDisabledOrMalformed) {
    std::vector<std::byte> tooLong = ProfileOf({{"MstrEnbl", 1, 1}, {"EEStrength", 33}});
    constexpr size_t kHeader = 8, kFirstEntry = 24, kSize = 16;  // bytes, and an offset in the second entry
    Put(tooLong, kHeader + kFirstEntry + kSize, 0xFFFFFFF0u);
    // Switched off, without the main switch, with a main switch of no bytes, with an entry that is longer
    // than the profile, and too short for a header.
    const std::vector<std::byte> profiles[] = {
        ProfileOf({{"MstrEnbl", 0, 1}, {"EEStrength", 33}}), ProfileOf({{"Other", 1, 1}, {"EEStrength", 33}}),
        ProfileOf({{"MstrEnbl", 1, 0}, {"EEStrength", 33}}), tooLong, std::vector<std::byte>(5)};
    for (const auto& profile : profiles) {
        PanelComputer computer(ComputerWith(Process("C:\\Player.exe"), "Player.exe", profile));
        // The preset has a strength of 10, the profiles have 33.
        computer.Choose("Preset", {.option = kMildPreset});
        EXPECT_EQ(computer.table.GetStrengths().detail, 10) << &profile - profiles;
        // Without a main switch or a header, the driver isn't told of the application.
        const bool hasNoSwitch = &profile == &profiles[1] || &profile == &profiles[4];
        EXPECT_EQ(ToldName(computer.bed), hasNoSwitch ? "" : "Player.exe") << &profile - profiles;
    }
}

}  // namespace
}  // namespace mmd::app_detector_test
