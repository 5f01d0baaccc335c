// Each `VqFeature` must obey the user and its `CmMode_` setting. The capability engines have lists of
// features for that, in which a new one is easily forgotten.

#include <algorithm>
#include <gtest/gtest.h>
#include <iterator>
#include <string>
#include <utility>
#include <vector>

#include "capability/engine/vq_feature_rules.h"
#include "panel_computer.h"
#include "services/settings.h"
#include "support/all_features.h"

namespace mmd::feature_switches_test {
namespace {

using enum VqFeature;
using SettingList = std::vector<std::pair<std::string, std::string>>;

/// Features that run without a choice of the user.
constexpr VqFeature kOnByThemselves[] = {Decode1stStream, Deinterlace, Pulldown, Scaling};
/// Features that never run on newer GPUs, which ignore their settings.
constexpr VqFeature kOnlyOnOlderGpus[] = {HolisticAdapt, ShakeDetection, Smrhd, SuperRes};

/// A mode to force. For deinterlacing, it is one that adapts to motion, without which no pulldown is found.
constexpr uint32_t kForced = 4;

/// Settings that force all features to this mode; 0 is off.
SettingList ForcedTo(uint32_t mode) {
    SettingList settings;
    for (const VqFeatureRule& rule : kVqFeatureRules)
        if (rule.runningSetting)
            settings.emplace_back(Settings::GetNameById(*rule.runningSetting).value(), std::to_string(mode));
    return settings;
}

/// Shows an interlaced video, and returns the modes in which all features run, in the order of `VqFeature`.
std::vector<uint32_t> RunningModes(PanelComputer& computer) {
    constexpr uint32_t kFiveFields = 64;
    StreamDescriptor film{
        .deinterlaceMode = kFiveFields, .main = {1280, 720, SurfaceFormat::NV12}, .streamCount = 1};
    film.streams[0] = film.main;
    computer.manager.SetStreamInfoDX9(computer.device, film);
    computer.Settle();
    std::vector<uint32_t> modes;
    for (const VqFeatureRule& rule : kVqFeatureRules)
        modes.push_back(computer.manager.QueryCurrent(rule.feature));
    return modes;
}

TEST(EachVideoFeature, ObeysTheUserAndItsSetting) {
    for (const sim::Chip& chip : {sim::ChipFor(130, 20), sim::kChip130, sim::kChip143}) {
        // The first event about the control panel switches off all that is the user's choice.
        PanelComputer plain({.chip = chip}), forced({.chip = chip, .settings = ForcedTo(kForced)});
        plain.PostChange();
        forced.PostChange();
        // The user has switched on everything, but the settings forbid it.
        SettingList forbidding = AllFeatures();
        std::ranges::move(ForcedTo(0), std::back_inserter(forbidding));
        PanelComputer forbidden({.chip = chip, .settings = forbidding});

        const bool isNewer = QualityManager::UsesBandwidthEngine(plain.adapter);
        const std::vector<uint32_t> usual = RunningModes(plain), on = RunningModes(forced),
                                    off = RunningModes(forbidden);
        for (const VqFeatureRule& rule : kVqFeatureRules) {
            const auto i = static_cast<size_t>(rule.feature);
            SCOPED_TRACE(testing::Message()
                         << "VqFeature " << i << " on GPU " << chip.family << " revision " << chip.revision);
            const auto isIn = [&](const auto& list) {
                return std::ranges::find(list, rule.feature) != std::end(list);
            };
            if (!isIn(kOnByThemselves)) {
                EXPECT_EQ(usual[i], 0u) << "runs though the user has it off";
            }
            if (!rule.runningSetting) continue;
            const bool isIgnored = isNewer && isIn(kOnlyOnOlderGpus);
            EXPECT_EQ(on[i], isIgnored ? 0 : kForced) << "the setting doesn't switch it on";
            EXPECT_EQ(off[i], 0u) << "the setting doesn't switch it off";
        }
    }
}

}  // namespace
}  // namespace mmd::feature_switches_test
