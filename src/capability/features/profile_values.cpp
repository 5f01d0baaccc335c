/*
 * Overrides a panel's answers with the named values of an application's profile. Each value is
 * compared with the tables, which map a name to a member of `UserChoices` or `FeatureStrengths`,
 * and then with the few names that need a conversion of their own. What the profile doesn't name
 * keeps the value that the caller has put there, so the defaults and the preset must be filled in
 * first. `SimplePanel::MakeAnswers` does so, and derives the super resolution from the detail only
 * afterwards, so that a profile's detail counts there too.
 */
#include "capability/features/listed_panel.h"

namespace mmd {
namespace {

// A profile holds the user's choices for one application, as named values. The tables explain the names.

using Answers = ListedPanel::Answers;

struct ProfileSwitch {
    std::string_view name;
    bool UserChoices::*choice;
};
// Two names share `colorStretch`: if a profile has both, the later value wins.
constexpr ProfileSwitch kProfileSwitches[] = {
    {"FTnCrctEnbl", &UserChoices::fleshtone},
    {"ColorVibrance", &UserChoices::colorVibrance},
    {"StaticGamma", &UserChoices::staticGamma},
    {"DeBlocking", &UserChoices::deblocking},
    {"InternetVideo", &UserChoices::internetVideo},
    {"ColorStretchStd", &UserChoices::colorStretch},
    {"ColorStretchAdv", &UserChoices::colorStretch},
    {"EdgeEnhancement", &UserChoices::detail},
    {"DeNoise", &UserChoices::denoise},
    {"DynamicContrast", &UserChoices::dynamicContrast},
    {"DeintAutoDetect", &UserChoices::isDeinterlaceAutomatic},
    {"DeintPullDown", &UserChoices::pulldown},
    {"MosquitoNoise", &UserChoices::mosquitoNoise},
    {"FalseContour", &UserChoices::falseContour},
    {"VQOnDX11", &UserChoices::direct3D11},
};

struct ProfileStrength {
    std::string_view name;
    float FeatureStrengths::*strength;
};
// A strength doesn't turn its feature on or off; that takes the matching name among the switches.
constexpr ProfileStrength kProfileStrengths[] = {
    {"FTnCrct", &FeatureStrengths::fleshtone},         {"CVStrength", &FeatureStrengths::colorVibrance},
    {"SGStrength", &FeatureStrengths::staticGamma},    {"DBStrength", &FeatureStrengths::deblocking},
    {"EEStrength", &FeatureStrengths::detail},         {"DNStrength", &FeatureStrengths::denoise},
    {"MNRStrength", &FeatureStrengths::mosquitoNoise}, {"FCStrength", &FeatureStrengths::falseContour},
};

struct ProfileColor {
    std::string_view name;
    float UserChoices::*value;
    float unit;  ///< what stands for 1 in the profile
};
// With these units, a contrast of 110 becomes 1.1 and a tint of 150 becomes 15.
constexpr ProfileColor kProfileColors[] = {
    {"BasicBrightness", &UserChoices::brightness, 1},
    {"BasicContrast", &UserChoices::contrast, 100},
    {"BasicTint", &UserChoices::hue, 10},
    {"BasicSaturation", &UserChoices::saturation, 100},
};

/// Applies a gain or angle of one hue range (the number in its name) to all: the simple panel has just one.
void StretchColors(const ProfileValue& value, FeatureStrengths& strengths) {
    const bool isGain = value.name.starts_with("ColStretchGain");
    if (!isGain && !value.name.starts_with("ColStretchAngl")) return;
    // Going through `int32_t` keeps the sign: 0xFFFFFFF6 becomes -10.
    const auto number = static_cast<float>(static_cast<int32_t>(value.number));
    for (FeatureStrengths::StretchedColor& color : strengths.colorStretch)
        (isGain ? color.gain : color.angle) = number;
}

/// Replaces the user's choice or strength for which the value stands.
void Apply(const ProfileValue& value, Answers& answers) {
    const auto number = static_cast<float>(value.number);
    UserChoices& choices = answers.choices;
    for (const auto& [name, choice] : kProfileSwitches) {
        if (value.name == name) choices.*choice = value.IsOn();
    }
    for (const auto& [name, strength] : kProfileStrengths) {
        if (value.name == name) answers.strengths.*strength = number;
    }
    for (const auto& [name, color, unit] : kProfileColors) {
        if (value.name != name) continue;
        choices.*color = static_cast<float>(static_cast<int32_t>(value.number)) / unit;
        choices.hasUsualColors = false;
        // `colors` takes all four values, even if the profile names just one. The others come from
        // the defaults, the preset or earlier values of the profile.
        answers.colors = {choices.brightness, choices.contrast, choices.hue, choices.saturation};
    }
    StretchColors(value, answers.strengths);
    if (value.name == "BSAllFeatures")
        choices.batteryMode = value.IsOn() ? UserChoices::BatteryMode::All : UserChoices::BatteryMode::None;
    // A number out of range selects 0 instead of keeping the earlier choice: 2 stays 2, but 3
    // becomes 0.
    if (value.name == "DRValue") choices.dynamicRange = value.number <= 2 ? value.number : 0;
    if (value.name == "DeintMethod") choices.deinterlaceMethod = value.number <= 5 ? value.number : 0;
}

}  // namespace

void ApplyProfile(const VideoProfile& profile, Answers& answers) {
    // Values apply in the profile's order, so the last of several with the same name counts. An
    // empty profile changes nothing.
    for (const ProfileValue& value : profile) Apply(value, answers);
}

}  // namespace mmd
