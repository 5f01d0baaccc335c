#include <algorithm>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <unistd.h>
#include <vector>

#include "mmd/event_records.h"
#include "module/power_state_block.h"
#include "services/bytes.h"
#include "support/failing_heap.h"
#include "tests/capability/capability_files.h"
#include "tests/capability/engine_computer.h"
#include "tests/capability/panel_computer.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/features/stabilize/path_settings.h"

namespace mmd::feature_table_test {
namespace {

using enum VqFeature;

using Computer = PanelComputer;

// `PanelComputer` is a computer whose user changes rows of the driver's control panel (`Choose`). The panel
// has presets and a few rows, or with the setting `kDetailedPanel`, a row for each feature. `Show` shows a
// progressive video, `manager` selects the features that run for it, and `table` has the user's choices. The
// setting "CmStrategyDecision" says whether a worker thread (`kByWorker`) or the calling one (`kByCaller`)
// selects them. `FailingHeap(nth)` has allocation number `nth` fail, once; `HasFailed` is false if there were
// fewer.

/// Options of the row "Preset", as bits: all features off, two of the presets that improve videos, and the
/// user's own combination.
constexpr uint32_t kAllOff = 1, kColorful = 1 << 3, kStrong = 1 << 4, kCustom = 1 << 7;

/// Strength of noise reduction in percent, by the settings and with the preset `kStrong`.
constexpr float kUsualNoiseReduction = 64, kStrongNoiseReduction = 80;

/// Flags of a row: the GPU supports the feature; it can also run at the moment, so that the panel shows the
/// row.
constexpr uint32_t kSupported = 1, kOffered = 3;

TEST(ControlPanel, PresetsTurnFeaturesOnAndOff) {
    for (const char* strategy : {kByWorker, kByCaller}) {
        Computer computer({.chip = sim::kChip141, .settings = {{"CmStrategyDecision", strategy}}});
        computer.Show();
        EXPECT_TRUE(computer.table.GetUserChoices().denoise) << "by the settings";
        EXPECT_EQ(computer.table.GetStrengths().denoise, kUsualNoiseReduction);
        EXPECT_FALSE(computer.table.GetUserColors());

        // This preset has fixed strengths in percent, and fixed colours.
        constexpr ColorControls kStrongColors{
            .brightness = -10, .contrast = 1.1f, .hue = 0, .saturation = 1.07f};
        computer.Choose("Preset", {.option = kStrong});
        EXPECT_EQ(computer.table.GetStrengths().denoise, kStrongNoiseReduction);
        EXPECT_EQ(computer.table.GetStrengths().mosquitoNoise, 30);
        EXPECT_EQ(computer.table.GetUserColors(), kStrongColors);
        EXPECT_NE(computer.manager.QueryCurrent(Denoise), 0u);
        EXPECT_NE(computer.manager.QueryCurrent(DetailEnhance), 0u);

        computer.Choose("Preset", {.option = kAllOff});
        EXPECT_EQ(computer.manager.QueryCurrent(Denoise), 0u);
        EXPECT_EQ(computer.manager.QueryCurrent(DetailEnhance), 0u);
        EXPECT_FALSE(computer.table.GetUserColors());
    }
}

/// The driver stores the user's choices. The library queries them once the host has sent an event about them.
TEST(ControlPanel, StoredChoicesApplyAfterTheHostsFirstEvent) {
    sim::Testbed bed({.chip = sim::kChip141});
    // The user chooses a preset in the first run, which also applies in the second one.
    for (const bool isFirstRun : {true, false}) {
        AdapterCore* const adapter = bed.OpenAdapter();
        sim::Dx9Device& dx9 = bed.OpenDx9();
        const auto denoise = [&] { return adapter->Panel().GetStrengths().denoise; };
        EXPECT_EQ(denoise(), kUsualNoiseReduction);
        if (isFirstRun) bed.driver.Choose("Preset", {.option = kStrong});
        const HostVideoSettings choices{.size = 0};  // the event itself has no choices
        bed.Entries().PostEvent(dx9.Library(), HostEvent::VideoSettings, &choices);
        EXPECT_EQ(denoise(), kStrongNoiseReduction);
        bed.CloseDx9(dx9);
        bed.CloseAdapter(adapter);
    }
}

/// The last preset is the user's own combination. "Sharpness" and "Color" have levels up to 3, each of which
/// stands for strengths of several features.
TEST(ControlPanel, TheCustomPresetUsesTheSlidersForSharpnessAndColor) {
    Computer computer({.chip = sim::kChip141});
    computer.Choose("Sharpness", {.level = 3});
    computer.Choose("Color", {.level = 9});
    computer.Choose("Brightness", {.value = 500});
    EXPECT_FALSE(computer.table.GetUserChoices().denoise) << "the custom preset isn't chosen yet";
    computer.Choose("Preset", {.option = kCustom});
    // Both sliders are at their highest level, which has these strengths in percent.
    EXPECT_EQ(computer.table.GetStrengths().detail, 60);
    EXPECT_EQ(computer.table.GetStrengths().colorVibrance, 120) << "9 counts as level 3";
    EXPECT_EQ(computer.table.GetUserColors()->brightness, 100) << "the highest value";
    EXPECT_FALSE(computer.table.GetUserChoices().cameraShake);
    constexpr const char* kStabilization = "QuorlVideo";
    computer.Choose(kStabilization, {.isOn = true});
    EXPECT_TRUE(computer.table.GetUserChoices().cameraShake);
}

/// The simple panel has no row for these features.
TEST(ControlPanel, PresetsDoNotChangeFeaturesThatOnlySettingsControl) {
    Computer computer(
        {.chip = sim::kChip120,
         .settings = {{"Deblocking_DEF", "80"}, {"Fleshtone_DEF", "30"}, {"InternetVideo", "1"}}});
    // Before the user chooses a preset, with one, and with all features off.
    for (const uint32_t preset : {0u, kStrong, kAllOff}) {
        if (preset != 0) computer.Choose("Preset", {.option = preset});
        EXPECT_EQ(computer.table.GetStrengths().deblocking, 80) << preset;
        EXPECT_EQ(computer.table.GetStrengths().fleshtone, 30) << preset;
        EXPECT_TRUE(computer.table.GetUserChoices().internetVideo) << preset;
        EXPECT_GT(computer.table.GetStrengths().contrastShare, 0)
            << "with a share of 0, contrast enhancement would have no effect";
    }
}

/// The desktop's compositor shows no videos whose colours it could adjust, so the displays do it.
TEST(ControlPanel, PresetsAdjustDisplayColorsForTheDesktopCompositor) {
    sim::HostDescription host{.chip = sim::kChip141};
    host.machine.process = platform::ProcessInfo{.id = 7, .imagePath = "C:\\Windows\\System32\\dwm.exe"};
    Computer computer(host);
    computer.Choose("Preset", {.option = kColorful});
    const auto& escapes = computer.bed.journal.escapes;
    constexpr uint32_t kWriteColors = 0x00A00005;
    const auto sent = std::ranges::find(escapes, kWriteColors, &sim::EscapeCall::command);
    ASSERT_NE(sent, escapes.end());
    // The number of controls, and from `kFirst` on a record for each, with its kind and value.
    constexpr size_t kCount = 32, kFirst = 52, kSize = 32, kKind = 4, kValue = 12;
    enum : uint32_t { kBrightness, kContrast, kHue, kSaturation };
    ASSERT_EQ(sent->input.size(), kFirst + 4 * kSize);
    EXPECT_EQ(At<uint32_t>(sent->input, kCount), 4u);
    // The preset has a brightness of -3, and a saturation and contrast of 108 %. Each control of this display
    // has 100 as its usual value.
    const std::pair<uint32_t, float> colors[] = {
        {kBrightness, 97}, {kSaturation, 108}, {kContrast, 108}, {kHue, 100}};
    for (size_t i = 0; i < std::size(colors); ++i) {
        EXPECT_EQ(At<uint32_t>(sent->input, kFirst + kSize * i + kKind), colors[i].first) << i;
        EXPECT_EQ(At<float>(sent->input, kFirst + kSize * i + kValue), colors[i].second) << i;
    }
}

/// Frame-rate conversion leaves less GPU time for detail enhancement. The two revisions are GPUs of different
/// capability classes.
TEST(ControlPanel, FrameInterpolationReducesSharpeningButKeepsItOn) {
    for (const uint32_t revision : {20, 40}) {
        Computer computer({.chip = sim::ChipFor(120, revision)});
        computer.Choose("Sharpness", {.level = 2});
        computer.Choose("Preset", {.option = kCustom});
        computer.Show();
        // Modes of sharpening: by shaders, and the most expensive one by kernels that read more pixels.
        constexpr uint32_t kByShaders = 1, kByWideKernels = 4;
        EXPECT_EQ(computer.manager.QueryCurrent(DetailEnhance), kByWideKernels);
        constexpr const char* kFrameInterpolation = "Slidara";
        computer.Choose(kFrameInterpolation, {.isOn = true});
        constexpr uint32_t kGlobalMotion = 2;  // the only mode that this row offers
        EXPECT_EQ(computer.manager.QueryCurrent(FrameRateConv), kGlobalMotion);
        EXPECT_EQ(computer.manager.QueryCurrent(DetailEnhance), kByShaders);
    }
}

TEST(ControlPanel, TheDetailedPanelSwitchesEachFeatureSeparately) {
    for (const char* strategy : {kByWorker, kByCaller}) {
        Computer computer(
            {.chip = sim::kChip141, .settings = {kDetailedPanel, {"CmStrategyDecision", strategy}}});
        computer.Show();
        // On some GPUs, noise reduction belongs to the group of rows for scaling.
        const bool isInScaling = computer.FlagsOf("SRDeNoise") == kOffered;
        const char* const noise = isInScaling ? "SRDeNoise" : "DeNoise";
        const char* const strength = isInScaling ? "SRDNStrength" : "DNStrength";
        EXPECT_EQ(computer.FlagsOf(noise), kOffered);
        EXPECT_NE(computer.manager.QueryCurrent(Denoise), 0u) << "on by the settings";

        computer.Choose(strength, {.isOn = true, .value = 300});  // values are limited to 100
        EXPECT_EQ(computer.table.GetStrengths().denoise, 100);
        computer.Choose(strength, {.isOn = true, .value = 0});
        EXPECT_EQ(computer.table.GetStrengths().denoise, 0);
        computer.Choose(noise, {});
        EXPECT_EQ(computer.manager.QueryCurrent(Denoise), 0u);

        // The row has a bit for each method of deinterlacing. The default is the highest one.
        const auto method = computer.bed.driver.FindFeature("DeintMethod");
        ASSERT_TRUE(method);
        EXPECT_EQ(method->choices, 2 * method->choice - 1)
            << "the default has the highest of all bits, so it is the best method";
        constexpr uint32_t kAdaptive = 3;  // number of a method
        computer.Choose("DeintMethod", {.option = 1 << kAdaptive});
        EXPECT_EQ(computer.table.GetUserChoices().deinterlaceMethod, kAdaptive);
    }
}

/// The panel of newer GPUs has a single row for stabilisation, with four options. The strength is the
/// option's index, from 0 to 3, and 1 without a choice.
TEST(ControlPanel, HigherStabilizationLevelsSmoothOverMoreFrames) {
    Computer computer({.chip = sim::kChip141, .settings = {kDetailedPanel}});
    EXPECT_EQ(computer.table.GetStrengths().shakeStrength, 1) << "the user hasn't chosen yet";
    uint32_t window = 0;
    for (const uint32_t option : {1, 2, 4, 8}) {  // from the weakest to the strongest
        computer.Choose("CS2Simple", {.option = option});
        const PathSettings path =
            ReadPathSettings(FeatureSettings(computer.device), PathSettings::Kind::SharedMotion);
        // The path has windows for zoom, rotation, and horizontal and vertical motion. This is the third one.
        EXPECT_GT(path.windows[2], window) << "the camera's path is smoothed over more frames";
        window = path.windows[2];
    }
    EXPECT_EQ(computer.table.GetStrengths().shakeStrength, 3);
}

/// With both capability engines: unless the user allows other features, interlaced videos are deinterlaced as
/// the application asks, or in the simpler way that the user has chosen.
TEST(ControlPanel, Direct3D11UsesTheSimplerDeinterlacerOfUserAndApplication) {
    for (const sim::Chip& chip : {sim::ChipFor(130, 20), sim::kChip141}) {
        SCOPED_TRACE(chip.family);
        Computer computer({.chip = chip, .settings = {kDetailedPanel, {"CmStrategyDecision", kByCaller}}});
        const Dx11StreamDescriptor film = FilmOfFields(deint::kEdgeAdaptive);
        const auto methodOf = [&] {
            computer.adapter.Quality().SetStreamInfoDX11(computer.device, film);
            return computer.manager.QueryCurrent(Deinterlace);
        };
        // Other features need the user's permission, which isn't given.
        computer.manager.WithEngine([](CapabilityEngine& engine) { engine.SetNeedsPermission(true); });
        EXPECT_EQ(methodOf(), deint::kEdgeAdaptive) << "as the application asks";
        EXPECT_EQ(computer.manager.QueryCurrent(Denoise), 0u);
        constexpr uint32_t kBobOption = 1 << 1, kFiveFieldsOption = 1 << 5;
        computer.Choose("DeintAutoDetect", {});  // off: the method isn't chosen automatically
        computer.Choose("DeintMethod", {.option = kBobOption});
        EXPECT_EQ(methodOf(), deint::kBob) << "the user's choice is simpler";
        computer.Choose("DeintMethod", {.option = kFiveFieldsOption});
        EXPECT_EQ(methodOf(), deint::kEdgeAdaptive) << "the application's choice is simpler";
    }
}

/// Each use case supports either noise reduction or colour enhancement. If the user has switched on one, the
/// other must still be offered.
TEST(ControlPanel, EnablingNoiseReductionKeepsColorEnhancementOnOffer) {
    // Writes the file that the library reads, with both use cases for this GPU's class. The class's entry has
    // the indices of its first and last use case.
    constexpr uint32_t kClass = 37;
    CapabilityRecord clean = sim::PlainUseCase(), vivid = sim::PlainUseCase();
    clean.features.denoise = vivid.features.colorVibrance = 1;
    const std::filesystem::path folder = testing::TempDir() + "use_cases_" + std::to_string(getpid());
    std::filesystem::create_directory(folder);
    const std::vector<std::byte> table =
        sim::UseCaseTable({{.capabilityClass = kClass, .first = 0, .unused8 = 0, .last = 1}}, {clean, vivid});
    std::ofstream(folder / "oxqumd6a.cap", std::ios::binary)
        .write(reinterpret_cast<const char*>(table.data()), static_cast<long>(table.size()));
    sim::HostDescription host{.chip = sim::kChip110, .settings = {kDetailedPanel}};
    host.machine.systemDirectory = folder;
    Computer computer(host);
    // Both use cases deinterlace adaptively along edges, so all simpler methods are supported, too.
    for (const bool isOn : {false, true}) {
        computer.Choose("DeNoise", {.isOn = isOn});
        EXPECT_EQ(computer.manager.QuerySupported(ColorVibrance), 1u) << isOn;
        EXPECT_EQ(computer.manager.QuerySupported(Denoise), 1u) << isOn;
        EXPECT_EQ(computer.manager.QuerySupported(Deinterlace),
                  deint::kBob | deint::kAdaptivePast | deint::kAdaptive | deint::kEdgeAdaptive)
            << isOn;
    }
    std::filesystem::remove_all(folder);
}

/// If no power event comes, the power scheme limits nothing. Each of these settings prevents the events.
TEST(ControlPanel, NoiseReductionRunsIfNoPowerEventArrives) {
    for (const sim::Chip& chip : {sim::ChipFor(130, 80), sim::kChip141})
        for (const char* setting : {"EnableMMDQueues", "EnabledPowerServices", "EnableEventDispatcher"}) {
            Computer computer({.chip = chip, .settings = {{setting, "0"}}});
            StreamDescriptor film{.main = {1920, 1080, SurfaceFormat::NV12}, .streamCount = 1};
            computer.adapter.Quality().SetStreamInfoDX9(computer.device, film);
            if (computer.adapter.Pool()) computer.Settle();
            EXPECT_NE(computer.manager.QueryCurrent(Denoise), 0u) << setting;
        }
}

/// Without the best power scheme, noise isn't reduced, unless the user wants all features anyway.
TEST(ControlPanel, AllFeaturesRunInAPowerSavingSchemeIfTheUserWants) {
    constexpr uint32_t kPowerScheme = 9;  // the host's event for a change of the power scheme
    Computer computer({.chip = sim::kChip141, .settings = {kDetailedPanel}});
    computer.Show();
    const PowerStateBlock balanced{.acLine = 1, .videoPlaybackLevel = 2};  // 3 is for the best quality
    computer.bed.Entries().PostEvent(&computer.device, kPowerScheme, &balanced);
    computer.Settle();
    EXPECT_EQ(computer.manager.QueryCurrent(Denoise), 0u);
    computer.Choose("BSAllFeatures", {.isOn = true});
    EXPECT_NE(computer.manager.QueryCurrent(Denoise), 0u);
}

/// A change of what may run on battery makes the engine evaluate the GPU again. If memory runs out, that
/// happens with the next event.
TEST(ControlPanel, FeaturesReturnAfterEachFailedAllocation) {
    constexpr uint32_t kPowerScheme = 9;  // the host's event for a change of the power scheme
    Computer computer(
        {.chip = sim::ChipFor(135, 1), .settings = {kDetailedPanel, {"CmStrategyDecision", kByCaller}}});
    // In this scheme, some features only run if the user allows all of them.
    const PowerStateBlock balanced{.acLine = 1, .videoPlaybackLevel = 2};
    computer.bed.Entries().PostEvent(&computer.device, kPowerScheme, &balanced);
    // Modes of all features, as they are supported, available and running.
    const auto modes = [&] {
        computer.Show();
        std::vector<uint32_t> all;
        for (size_t i = 0; i < kVqFeatureCount; ++i) {
            const auto feature = static_cast<VqFeature>(i);
            all.insert(all.end(),
                       {computer.manager.QuerySupported(feature), computer.manager.QueryAvailable(feature),
                        computer.manager.QueryCurrent(feature)});
        }
        return all;
    };
    // In each round, the user forbids features on battery and allows them again. During the second event, a
    // later allocation fails. There are many, so the steps grow.
    constexpr const char* kAllOnBattery = "OPAllFeatures";  // the row that allows all features there
    computer.Choose(kAllOnBattery, {.isOn = true});
    const std::vector<uint32_t> usual = modes();
    bool hasFailed = true;
    for (size_t nth = 1; hasFailed; nth += 1 + nth / 16) {
        computer.Choose(kAllOnBattery, {});
        ASSERT_NE(modes(), usual);
        computer.bed.driver.Choose(kAllOnBattery, {.isOn = true});
        {
            const FailingHeap heap(nth);
            computer.PostChange();
            hasFailed = heap.HasFailed();
        }
        computer.PostChange();
        ASSERT_EQ(modes(), usual) << nth;
    }
}

/// If the driver is busy, the library asks again later.
TEST(ControlPanel, ReadsChoicesAgainAfterTheDriverWasBusy) {
    constexpr uint32_t kPower = 1;  // the host's event for a change between mains and battery
    Computer computer({.chip = sim::kChip141});
    const auto countQuestions = [&] {
        return std::ranges::count(computer.bed.journal.escapes, VqEscapes::kStates, &sim::EscapeCall::code);
    };
    const auto before = countQuestions();
    computer.bed.faults.FailEscape(VqEscapes::kStates);
    computer.Choose("Preset", {.option = kStrong});
    EXPECT_EQ(countQuestions(), before + 1);
    EXPECT_EQ(computer.table.GetStrengths().denoise, kUsualNoiseReduction) << "the preset isn't known yet";
    // The next event of any kind makes the library ask again.
    computer.bed.Entries().PostEvent(&computer.device, kPower, nullptr);
    EXPECT_EQ(countQuestions(), before + 2);
    EXPECT_EQ(computer.table.GetStrengths().denoise, kStrongNoiseReduction);
}

/// The driver refuses the new rows after a change to a power-saving scheme. They must be sent again with the
/// next picture, or the panel would offer features that no longer run.
TEST(ControlPanel, UpdatesItsRowsAfterTheDriverRefusedAnUpdate) {
    constexpr uint32_t kPowerScheme = 9;  // the host's event for a change of the power scheme
    // The setting keeps the test machine's own power scheme out.
    Computer computer({.chip = sim::kChip141, .settings = {{"EnabledPowerServices", "0"}}});
    // The refused update leaves the row as it was, and the next picture sends it again.
    const uint32_t usual = computer.FlagsOf("Sharpness");
    computer.bed.faults.FailEscape(VqEscapes::kEntries);
    constexpr PowerStateBlock kSaving{.acLine = 1, .videoPlaybackLevel = 1};  // the power-saving scheme
    computer.bed.Entries().PostEvent(&computer.device, kPowerScheme, &kSaving);
    EXPECT_EQ(computer.FlagsOf("Sharpness"), usual);
    computer.Show();
    EXPECT_NE(computer.FlagsOf("Sharpness"), usual);
    for (const ControlPanel::Row& row : computer.table.GetRows())
        EXPECT_EQ(computer.bed.driver.FindFeature(row.entry.name.data())->flags, row.entry.flags)
            << row.number;
}

/// The driver reads the values of these blocks at fixed offsets.
TEST(ControlPanel, SendsListsWithAHeaderToTheDriver) {
    Computer computer({.chip = sim::kChip141});
    const auto rows = static_cast<uint32_t>(computer.table.GetRows().size());
    // The panel asks whether a video is shown. The answer is a message that sets the state of a row.
    computer.Choose("VideoProbe", {.level = 1});
    computer.table.AcknowledgeVideoProbe(computer.device);
    const auto expectHeader = [&](uint32_t code, size_t itemSize, std::array<uint32_t, 4> words) {
        const sim::EscapeCall* const escape = computer.bed.journal.Last(code);
        ASSERT_TRUE(escape);
        constexpr size_t kHeaderValues = 17;  // of 32 bits; all but the first four are 0
        ASSERT_EQ(escape->input.size(), 4 * kHeaderValues + itemSize) << std::hex << code;
        for (size_t i = 0; i < kHeaderValues; ++i)
            EXPECT_EQ(At<uint32_t>(escape->input, 4 * i), i < 4 ? words[i] : 0)
                << std::hex << code << ": " << i;
    };
    // These messages report the names of all rows, report the rows themselves (entries), change the state of
    // one row, and read the states of all.
    constexpr uint32_t kNames = 0x06003203, kEntries = 0x06003503, kSetState = 0x06003703,
                       kReadStates = 0x06003803;
    // The header's values: bytes after the first value, the same if there is a list, the numbers of names or
    // states, and of entries.
    constexpr uint32_t kNameSize = 16, kEntrySize = 128, kStateSize = 64;
    constexpr uint32_t kRest = 64;  // bytes of the header after its first value
    expectHeader(kNames, kNameSize * rows, {kNameSize * rows + kRest, kNameSize * rows + kRest, rows, 0});
    expectHeader(kEntries, kEntrySize * rows,
                 {kEntrySize * rows + kRest, kEntrySize * rows + kRest, 0, rows});
    expectHeader(kSetState, kStateSize, {kStateSize + kRest, kStateSize + kRest, 1, 0});
    expectHeader(kReadStates, 0, {kRest, 0, 0, 0});
}

TEST(ControlPanel, ReportsSupportedFeaturesToTheDriverAsBits) {
    struct Case {
        std::string feature;
        const char* modes;  ///< the only modes that the GPU supports, as bits
        size_t word;        ///< index of the 32-bit value in the report
        uint32_t bits;      ///< that the feature sets there
    };
    // The report's values, by index, and what the demonstration improves: the whole picture or half of it.
    enum : size_t { kSize, kAlways1, kDisplay = 3, kColors, kRange, kAlways6, kDemo = 13, kAlways14 };
    constexpr const char *kOn = "1", *kWhole = "1", *kHalf = "2";
    const Case cases[] = {{"LCDOverdrive", kOn, kDisplay, 0x10}, {"StaticGamma", kOn, kDisplay, 0x40},
                          {"ColorVibrance", kOn, kColors, 0x1},  {"FleshtoneEnhance", kOn, kColors, 0x2},
                          {"TrueWhite", kOn, kColors, 0x4},      {"BlueStretch", kOn, kColors, 0x8},
                          {"ColorRange", kOn, kRange, 0x1},      {"DemoMode", kWhole, kDemo, 0x2},
                          {"DemoMode", kHalf, kDemo, 0x4}};
    // Checks the whole report of a GPU of this class that only supports the feature `offered` of all cases.
    const auto expectBits = [&](const char* gpuClass, const Case& offered, uint32_t bits) {
        std::vector<std::pair<std::string, std::string>> settings{
            kDetailedPanel, {"ColorStretch_ENABLE_DEF", "0"}, {"CapabilityClass", gpuClass}};
        // For each feature, a setting has the modes that the GPU supports, and another one those that run.
        for (const Case& other : cases) {
            if (&other != &offered && other.feature == offered.feature) continue;
            const char* const modes = &other == &offered ? offered.modes : "0";
            settings.emplace_back("CmSupp_" + other.feature, modes);
            settings.emplace_back("CmMode_" + other.feature, modes);
        }
        Computer computer({.chip = sim::kChip141, .settings = settings});
        computer.Show();
        constexpr uint32_t kCapabilities = 0x06001A03;  // the message with the report
        const sim::EscapeCall* const escape = computer.bed.journal.Last(kCapabilities);
        ASSERT_TRUE(escape);
        // Some values are the same for all GPUs, as drivers expect them.
        std::array<uint32_t, 16> words{};
        words[kSize] = sizeof(words);
        words[kAlways1] = 0x1E;
        words[kAlways6] = 1;
        words[kDemo] = 9;
        words[kAlways14] = 15;
        words[offered.word] |= bits;
        ASSERT_EQ(escape->input.size(), sizeof words);
        for (size_t i = 0; i < words.size(); ++i)
            EXPECT_EQ(At<uint32_t>(escape->input, 4 * i), words[i]) << offered.feature << ": " << i;
    };
    // GPUs of class 57 don't support white balance.
    for (const Case& offered : cases) {
        expectBits("58", offered, offered.bits);
        expectBits("57", offered, offered.feature == "TrueWhite" ? 0 : offered.bits);
    }
}

/// Stabilised videos get no interpolated frames.
TEST(ControlPanel, OffersNoFrameInterpolationWhileStabilizationIsOn) {
    for (const bool isDetailed : {false, true}) {
        Computer computer(
            {.chip = sim::kChip141, .settings = {{kDetailedPanel.first, isDetailed ? "1" : "0"}}});
        // The names of both rows in either panel.
        const char* const steady = isDetailed ? "CameraShake" : "QuorlVideo";
        const char* const smooth = isDetailed ? "FrameRateConv" : "Slidara";
        if (!isDetailed) computer.Choose("Preset", {.option = kCustom});
        ASSERT_EQ(computer.FlagsOf(steady), kOffered);
        ASSERT_EQ(computer.FlagsOf(smooth), kOffered);
        computer.Choose(steady, {.isOn = true});
        EXPECT_EQ(computer.FlagsOf(smooth), kSupported);
        computer.Choose(steady, {});
        EXPECT_EQ(computer.FlagsOf(smooth), kOffered);
    }
}

/// Some features need a program that not all GPUs have.
TEST(ControlPanel, HidesFeaturesWithoutAShaderForTheGpu) {
    struct Case {
        sim::Chip chip;
        uint32_t chroma;  ///< flags of the row for chroma correction
        uint32_t sign;    ///< flags of the row for a logo on stabilised videos
    };
    constexpr uint32_t kOnlyAvailable = 2;  // it could run now, but isn't supported
    for (const auto& [chip, chroma, sign] : {Case{sim::kChip120, kOffered, kOffered},
                                             {sim::kChip125, kOnlyAvailable, kOffered},
                                             {sim::kChip141, kOffered, kOnlyAvailable},
                                             {sim::kChip146, kOnlyAvailable, 0}}) {
        // The setting shows the row for chroma correction, which is hidden otherwise.
        Computer computer({.chip = chip, .settings = {kDetailedPanel, {"ChromaCorrector_NA", "0"}}});
        EXPECT_EQ(computer.FlagsOf("ChromaCorrector"), chroma) << chip.family;
        EXPECT_EQ(computer.FlagsOf("CS2DispLogo"), sign) << chip.family;
    }
}

/// The row for Direct3D 11 is offered only on GPUs with features that need the user's permission there.
TEST(ControlPanel, OffersTheDirect3D11SwitchOnlyIfTheGpuEnhancesVideo) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        Computer computer({.chip = chip, .settings = {kDetailedPanel}});
        computer.Show();
        const bool isImproved = computer.manager.QueryAvailable(VqFeature::Denoise) != 0;
        EXPECT_EQ((computer.FlagsOf("VQOnDX11") & kSupported) != 0, isImproved) << chip.family;
    }
}

/// Settings whose name ends with "NA" say that a feature isn't available. Noise reduction has two rows, as on
/// some GPUs it belongs to the group for scaling (`SRDeNoise`).
TEST(ControlPanel, SettingsHideRowsAndTurnOffTheirFeatures) {
    Computer computer({.chip = sim::kChip141, .settings = {kDetailedPanel, {"Denoise_NA", "1"}}});
    for (const char* row : {"DeNoise", "SRDeNoise"}) EXPECT_EQ(computer.FlagsOf(row) & kSupported, 0u);
    EXPECT_EQ(computer.FlagsOf("DeintMethod"), kOffered) << "other rows stay";
    EXPECT_FALSE(computer.table.GetUserChoices().denoise);
}

TEST(ControlPanel, MapsTheGammaSettingToAStrengthFromZeroToOne) {
    // The setting is the gamma times 100. Up to 0.5 means off, and 3.5 is the strongest.
    for (const auto& [gamma, strength] :
         {std::pair{"0", 0.0f}, {"50", 0.0f}, {"100", 1 / 6.0f}, {"350", 1.0f}}) {
        Computer computer({.chip = sim::kChip141, .settings = {{"StaticGamma", gamma}}});
        EXPECT_FLOAT_EQ(computer.table.GetGammaStrength(), strength) << gamma;
    }
}

/// Without a blit, the streams of decoders decide, if their pictures go to a display plane.
TEST(ControlPanel, PresetsApplyToProcessesThatOnlyDecode) {
    for (const char* strategy : {kByWorker, kByCaller}) {
        Computer computer(
            {.chip = sim::kChip141, .settings = {{"CmStrategyDecision", strategy}}, .underlay = true});
        const DecodeStreamInfo film{.width = 1920, .height = 1080, .codec = CodecFlag::H264};
        computer.adapter.Quality().RegisterDecodeStream(computer.device, film, /*handle=*/7);
        computer.Choose("Preset", {.option = kStrong});
        EXPECT_NE(computer.manager.QueryCurrent(Denoise), 0u);
        computer.Choose("Preset", {.option = kAllOff});
        EXPECT_EQ(computer.manager.QueryCurrent(Denoise), 0u);
        computer.adapter.Quality().UnregisterDecodeStream(computer.device, 7);
    }
}

TEST(ControlPanel, OffersStabilizationOnBatteryOnlyIfTheUserAllowsIt) {
    for (const sim::Chip& chip : {sim::ChipFor(130, 20), sim::kChip141}) {
        SCOPED_TRACE(chip.family);
        Computer computer({.chip = chip, .settings = {kDetailedPanel}});
        // Sends the host's event that the computer is plugged in, or goes on battery.
        const auto plug = [&](bool isOn) {
            constexpr uint32_t kPower = 1, kSavingIsValid = 1, kSavesPower = 2;
            // The event's record has 133 values, of which the second one says that the third one is valid.
            const std::array<uint32_t, 133> state{0, kSavingIsValid, isOn ? 0u : kSavesPower};
            computer.bed.Entries().PostEvent(&computer.device, kPower, state.data());
            computer.Settle();
        };
        constexpr const char* kAllOnBattery = "BSAllFeatures";  // the row that allows all features there
        constexpr uint32_t kStabilizes = 2;                     // the mode in which videos are stabilised
        computer.Choose("CameraShake", {.isOn = true});
        computer.Show();
        plug(/*isOn=*/false);
        EXPECT_EQ(computer.FlagsOf("CameraShake"), kSupported);
        EXPECT_EQ(computer.manager.QueryCurrent(CameraShake), 0u);
        computer.Choose(kAllOnBattery, {.isOn = true});
        EXPECT_EQ(computer.FlagsOf("CameraShake"), kOffered);
        EXPECT_EQ(computer.manager.QueryCurrent(CameraShake), kStabilizes);
        computer.Choose(kAllOnBattery, {});
        plug(/*isOn=*/true);
        EXPECT_EQ(computer.FlagsOf("CameraShake"), kOffered);
        EXPECT_EQ(computer.manager.QueryCurrent(CameraShake), kStabilizes);
    }
}

/// Without the advanced controls, a single row changes all colours, and those for single colours don't count.
TEST(ControlPanel, AdvancedControlsStretchEachColorSeparately) {
    for (const bool isAdvanced : {false, true}) {
        Computer computer(
            {.chip = sim::kChip141,
             .settings = {kDetailedPanel, {"ColorUseAdvancedControls", isAdvanced ? "1" : "0"}}});
        computer.Choose("ColStretchGain", {.value = 50});
        computer.Choose("ColStretchGain2", {.value = 150});
        computer.Choose("ColStretchAngl2", {.value = -10});
        const auto color = computer.table.GetStrengths().colorStretch[1];  // of the rows with a 2
        EXPECT_EQ(color.gain, isAdvanced ? 150 : 50);
        EXPECT_EQ(color.angle, isAdvanced ? -10 : 0);
    }
}

}  // namespace
}  // namespace mmd::feature_table_test
