#include <cstring>
#include <gtest/gtest.h>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "engine_computer.h"
#include "services/logger.h"
#include "services/trace.h"

namespace mmd::turned_off_trace_test {
namespace {

using Settings = std::vector<std::pair<std::string, std::string>>;
using Place = std::pair<std::string, uint32_t>;  // a source file and its line

// `EngineComputer` is a computer that selects features for videos, and `Picture` describes a video by its
// size; it is progressive unless a method of deinterlacing follows.
//
// If a feature that the user wants is turned off, the library logs two places in its source: one that stands
// for the feature, and the rule that has turned it off. Older GPUs have rules of their own, as their features
// are selected by use cases, and those of newer GPUs by levels.
constexpr char kNames[] = "src/capability/engine/vq_feature_rules.cpp";
constexpr char kUseCases[] = "src/capability/engine/use_case_engine_modes.cpp";
constexpr char kLevels[] = "src/capability/engine/bandwidth_engine_modes.cpp";
constexpr sim::Chip kChipWithUseCases = sim::ChipFor(130, 20);
constexpr sim::Chip kChipWithLevels = sim::kChip130;

/// A computer with all groups of the log on. Unless settings say otherwise, its user wants noise reduction.
struct LoggingComputer {
    explicit LoggingComputer(const sim::Chip& chip, Settings settings = {})
        : computer({.chip = chip, .settings = WithLog(std::move(settings))}) {
        computer.bed.Machine().onEvent = [this](const platform::LogEvent& event) { Add(event); };
    }
    static Settings WithLog(Settings settings) {
        settings.emplace_back("DebugLogLevels",
                              std::string(44, 'F'));  // two digits for each group, which switch on all levels
        return settings;
    }
    /// Stores the places in an event, which has an entry for each.
    void Add(const platform::LogEvent& event) {
        struct Entry {
            uint32_t marker, version, file, line;
        } entry;
        for (size_t at = 0; at + sizeof(entry) <= event.data.size(); at += sizeof(entry)) {
            std::memcpy(&entry, &event.data[at], sizeof(entry));
            std::string name = "another file";
            for (const char* known : {kNames, kUseCases, kLevels})
                if (entry.file == SourceFileId(known)) name = known;
            places.emplace_back(name, entry.line);
        }
    }

    void Show(const StreamDescriptor& video) {
        EXPECT_EQ(computer.manager.SetStreamInfoDX9(computer.device, video), Status::Ok);
    }
    bool ReducesNoise() const { return computer.manager.QueryCurrent(VqFeature::Denoise) != 0; }
    /// All places that were logged so far.
    const std::vector<Place>& Logged() {
        GetLogger()->Flush();
        return places;
    }

    std::vector<Place> places;
    EngineComputer computer;
};

/// A video that the application wants to be shown as it is.
StreamDescriptor BypassedVideo() {
    StreamDescriptor video = Picture(1280, 720);
    video.isBypassed = true;
    return video;
}

/// Owners who miss noise reduction find two places in the log: one names it, the other is the rule.
TEST(DisabledVideoFeatures, AreLoggedWithTheRuleThatDisabledThem) {
    struct Case {
        const char* name;  ///< why noise reduction is off
        Settings settings;
        uint32_t displays = 1;
    };
    const Case all = {"a setting turns off all improvements", {{"Cm_DisablePostProcessing", "1"}}};
    const Case one = {"a setting turns off noise reduction", {{"CmMode_Denoise", "0"}}};
    const Case displays = {"no use case with noise reduction allows three displays", {}, 3};
    const std::tuple<sim::Chip, const char*, std::vector<Case>> kGpus[] = {
        {kChipWithUseCases, kUseCases, {all, one, displays}}, {kChipWithLevels, kLevels, {all, one}}};
    for (const auto& [chip, file, cases] : kGpus) {
        SCOPED_TRACE(file);
        // In each case a single feature is off, so there are two places. The one for the feature is always
        // the same, and each rule has its own.
        std::set<Place> names, rules;
        for (const Case& c : cases) {
            SCOPED_TRACE(c.name);
            LoggingComputer computer(chip, c.settings);
            computer.computer.SetDisplays(c.displays);
            computer.Show(Picture(1280, 720));
            EXPECT_FALSE(computer.ReducesNoise());
            ASSERT_EQ(computer.Logged().size(), 2u) << testing::PrintToString(computer.Logged());
            EXPECT_EQ(computer.Logged()[0].first, kNames);
            EXPECT_EQ(computer.Logged()[1].first, file);
            names.insert(computer.Logged()[0]);
            rules.insert(computer.Logged()[1]);
        }
        EXPECT_EQ(names.size(), 1u) << "all name noise reduction: " << testing::PrintToString(names);
        EXPECT_EQ(rules.size(), cases.size()) << "rules share a line: " << testing::PrintToString(rules);
    }
}

TEST(DisabledVideoFeatures, AreLoggedIfTheyChangeColors) {
    for (const char* const wanted : {"Fleshtone_ENABLE", "StaticGamma_ENABLE"}) {
        SCOPED_TRACE(wanted);
        LoggingComputer computer(kChipWithUseCases,
                                 {{"Denoise_ENABLE", "0"}, {wanted, "1"}, {"Cm_DisablePostProcessing", "1"}});
        computer.Show(Picture(1280, 720));
        EXPECT_EQ(computer.Logged().size(), 2u) << testing::PrintToString(computer.Logged());
    }
}

/// Each frame then needs a new decision. The log has room for 2048 places, and would soon lose all others.
TEST(DisabledVideoFeatures, AreLoggedOncePerRuleWhileVideosAlternate) {
    for (const sim::Chip& chip : {kChipWithUseCases, kChipWithLevels}) {
        SCOPED_TRACE(testing::Message() << "GPU family " << chip.family << ", revision " << chip.revision);
        LoggingComputer computer(chip);
        // `isAutomatic`: the application lets the library improve the video.
        const auto showDx11 = [&](bool isAutomatic, bool isProtected) {
            Dx11StreamDescriptor video{.enabledCount = 1, .streamTotal = 1, .restrictsLevels = isProtected};
            video.streams[0] = {.isEnabled = true,
                                .source = {0, 0, 1280, 720},
                                .format = SurfaceFormat::NV12,
                                .isAutomatic = isAutomatic};
            EXPECT_EQ(computer.computer.manager.SetStreamInfoDX11(computer.computer.device, video),
                      Status::Ok);
        };
        for (int frame = 0; frame < 10; ++frame) {
            computer.Show(Picture(720, 576));
            EXPECT_TRUE(computer.ReducesNoise());
            computer.Show(BypassedVideo());
            EXPECT_FALSE(computer.ReducesNoise());
            showDx11(/*isAutomatic=*/false, /*isProtected=*/false);
            EXPECT_FALSE(computer.ReducesNoise());
            showDx11(/*isAutomatic=*/true, /*isProtected=*/true);
        }
        // On each GPU, these videos meet two rules. For each, one place names noise reduction.
        EXPECT_EQ(computer.Logged().size(), 4u) << testing::PrintToString(computer.Logged());
    }
}

TEST(DisabledVideoFeatures, AreNotLoggedUnlessTheUserHadEnabledThem) {
    const std::vector<StreamDescriptor> ordinary = {
        Picture(1280, 720), Picture(1920, 1080, deint::kFiveFields), Picture(720, 576, deint::kFiveFields),
        Picture(3840, 2160)};
    StreamDescriptor question = BypassedVideo();
    question.isShown = false;
    struct Case {
        const char* name;  ///< why nothing is logged
        sim::Chip chip;
        std::vector<StreamDescriptor> videos;
        Settings settings = {};
        uint32_t displays = 1;
    };
    const Case kCases[] = {
        {"noise reduction runs in a use case", kChipWithUseCases, ordinary},
        {"noise reduction runs at a feature level", kChipWithLevels, ordinary},
        {"the GPU only scales and deinterlaces", sim::kChip146, ordinary},
        {"the GPU has no use cases", sim::kChip110, ordinary},
        {"the user doesn't want noise reduction",
         kChipWithUseCases,
         {BypassedVideo()},
         {{"Denoise_ENABLE", "0"}}},
        {"the application only asks what would run", kChipWithUseCases, {question}},
        {"a setting turns on again what no use case allows with three displays",
         kChipWithUseCases,
         {Picture(1280, 720)},
         {{"CmMode_Denoise", "1"}},
         3},
    };
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        LoggingComputer computer(c.chip, c.settings);
        computer.computer.SetDisplays(c.displays);
        for (const StreamDescriptor& video : c.videos) computer.Show(video);
        EXPECT_EQ(computer.Logged(), std::vector<Place>());
    }
}

}  // namespace
}  // namespace mmd::turned_off_trace_test
