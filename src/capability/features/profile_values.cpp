#include <algorithm>
#include <bit>

#include "capability/features/listed_feature_table.h"

namespace mmd {
namespace {

using Answers = ListedFeatureTable::Answers;

struct ProfileSwitch {
    std::string_view name;
    bool UserChoices::*choice;
    std::optional<Setting> notAvailable{};  ///< keeps the feature's row out of the detailed control panel
};
constexpr ProfileSwitch kProfileSwitches[] = {
    {"FTnCrctEnbl", &UserChoices::fleshtone},
    {"ColorVibrance", &UserChoices::colorVibrance, Setting::ColorVibrance_NA},
    {"StaticGamma", &UserChoices::staticGamma},
    {"DeBlocking", &UserChoices::deblocking, Setting::Deblocking_NA},
    {"InternetVideo", &UserChoices::internetVideo},
    {"ColorStretchStd", &UserChoices::colorStretch, Setting::ColorStretch_NA},
    {"ColorStretchAdv", &UserChoices::colorStretch, Setting::ColorStretch_NA},
    {"EdgeEnhancement", &UserChoices::detail, Setting::Detail_NA},
    {"DeNoise", &UserChoices::denoise, Setting::Denoise_NA},
    {"DynamicContrast", &UserChoices::dynamicContrast, Setting::DynamicContrast_NA},
    {"DeintAutoDetect", &UserChoices::isDeinterlaceAutomatic},
    {"DeintPullDown", &UserChoices::pulldown},
    {"MosquitoNoise", &UserChoices::mosquitoNoise, Setting::MosquitoNoiseRemoval_NA},
    {"FalseContour", &UserChoices::falseContour, Setting::FalseContour_NA},
    {"VQOnDX11", &UserChoices::direct3D11, Setting::W7VideoExperience_NA},
};

struct ProfileStrength {
    std::string_view name;
    float FeatureStrengths::*strength;
};
constexpr ProfileStrength kProfileStrengths[] = {
    {"FTnCrct", &FeatureStrengths::fleshtone},         {"CVStrength", &FeatureStrengths::colorVibrance},
    {"SGStrength", &FeatureStrengths::staticGamma},    {"DBStrength", &FeatureStrengths::deblocking},
    {"EEStrength", &FeatureStrengths::detail},         {"DNStrength", &FeatureStrengths::denoise},
    {"MNRStrength", &FeatureStrengths::mosquitoNoise}, {"FCStrength", &FeatureStrengths::falseContour},
};

struct ProfileColor {
    std::string_view name;
    float UserChoices::*value;
    float unit;
};
constexpr ProfileColor kProfileColors[] = {
    {"BasicBrightness", &UserChoices::brightness, 1},
    {"BasicContrast", &UserChoices::contrast, 100},
    {"BasicTint", &UserChoices::hue, 10},
    {"BasicSaturation", &UserChoices::saturation, 100},
};

/// "ColStretchGain" and "ColStretchAngl" stand for all colours, with a digit for one of them.
void StretchColors(const ProfileValue& value, bool hasRowForEach, FeatureStrengths& strengths) {
    using Color = FeatureStrengths::StretchedColor;
    constexpr std::string_view kGain = "ColStretchGain", kAngle = "ColStretchAngl";
    const bool isGain = value.name.starts_with(kGain);
    if (!isGain && !value.name.starts_with(kAngle)) return;
    const auto number = static_cast<float>(static_cast<int32_t>(value.number));
    const size_t digit =
        value.name.size() > kGain.size() ? value.name[kGain.size()] - size_t{'1'} : ~size_t{0};
    for (size_t i = 0; i < strengths.colorStretch.size(); ++i) {
        const bool isMeant = !hasRowForEach || digit == ~size_t{0} || digit == i;
        if (isMeant) strengths.colorStretch[i].*(isGain ? &Color::gain : &Color::angle) = number;
    }
}

void Apply(const ProfileValue& value, bool isDetailed, const Settings& settings, Answers& answers) {
    const auto number = static_cast<float>(value.number);
    UserChoices& choices = answers.choices;
    for (const auto& [name, choice, notAvailable] : kProfileSwitches) {
        const bool isKeptAway = isDetailed && notAvailable && settings.IsOn(*notAvailable);
        if (value.name == name) choices.*choice = value.IsOn() && !isKeptAway;
    }
    if (isDetailed && value.name == "AutomaticMNR") {
        choices.holisticOptions &= ~uint32_t{UserChoices::kMosquitoNoise};
        if (value.IsOn()) choices.holisticOptions |= UserChoices::kMosquitoNoise;
    }
    for (const auto& [name, strength] : kProfileStrengths) {
        if (value.name == name) answers.strengths.*strength = number;
    }
    for (const auto& [name, color, unit] : kProfileColors) {
        if (value.name != name) continue;
        choices.*color = static_cast<float>(static_cast<int32_t>(value.number)) / unit;
        choices.profileFlag = false;
        answers.colors = {choices.brightness, choices.contrast, choices.hue, choices.saturation};
    }
    StretchColors(value, isDetailed, answers.strengths);
    if (value.name == "BSAllFeatures")
        choices.batteryMode = value.IsOn() ? UserChoices::BatteryMode::All : UserChoices::BatteryMode::None;
    if (value.name == "DRValue") choices.dynamicRange = value.number <= 2 ? value.number : 0;
    if (value.name == "DeintMethod") {
        // The detailed control panel knows methods by a bit each.
        const uint32_t method =
            isDetailed ? static_cast<uint32_t>(std::countr_zero(value.number)) : value.number;
        choices.deinterlaceMethod = method <= 5 ? method : 0;
    }
}

/// A feature that is off has nothing to adapt.
void CutAdapting(UserChoices& choices) {
    uint32_t running = 0;
    if (choices.mosquitoNoise) running |= UserChoices::kMosquitoNoise;
    if (choices.denoise) running |= UserChoices::kDenoise;
    if (choices.deblocking) running |= UserChoices::kDeblocking;
    choices.holisticOptions &= running;
    choices.holisticAdapt = choices.holisticOptions != 0;
}

}  // namespace

void ApplyProfile(const VideoProfile& profile, bool isDetailed, const Settings& settings, Answers& answers) {
    if (profile.empty()) return;
    for (const ProfileValue& value : profile) Apply(value, isDetailed, settings, answers);
    CutAdapting(answers.choices);
    const auto range = std::ranges::find(profile, "DynamicRange", &ProfileValue::name);
    if (range != profile.end() && !range->IsOn()) answers.choices.dynamicRange = 0;
}

}  // namespace mmd
