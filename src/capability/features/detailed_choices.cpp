#include "capability/features/detailed_choices.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "capability/engine/deinterlacing.h"
#include "services/settings.h"

namespace mmd {
namespace {

using enum VqRow;

// An application's profile has named values. These tables say for which row of the control panel (a switch or
// slider) each name stands, or for which choice without a row.

/// The values that replace the state of a row, and have its name.
constexpr VqRow kProfileRows[] = {
    ColorStretchStd, ColorStretchAdv, ColStretchGain,  ColStretchGain1, ColStretchGain2, ColStretchGain3,
    ColStretchGain4, ColStretchGain5, ColStretchGain6, ColStretchAngl1, ColStretchAngl2, ColStretchAngl3,
    ColStretchAngl4, ColStretchAngl5, ColStretchAngl6, EdgeEnhancement, EEStrength,      DeNoise,
    DNStrength,      DynamicContrast, DeintAutoDetect, DeintMethod,     DeintPullDown,   MosquitoNoise,
    AutomaticMNR,    MNRStrength,     FalseContour,    FCStrength,      VQOnDX11,        BSAllFeatures};

/// The values that replace choices without a row. A profile can only turn these on.
constexpr struct {
    std::string_view name;
    HostVideoSettings::Enabled bit;
} kRowlessBits[] = {
    {"FTnCrctEnbl", HostVideoSettings::kFleshtone},     {"ColorVibrance", HostVideoSettings::kColorVibrance},
    {"DynamicRange", HostVideoSettings::kDynamicRange}, {"StaticGamma", HostVideoSettings::kStaticGamma},
    {"DeBlocking", HostVideoSettings::kDeblocking},     {"InternetVideo", HostVideoSettings::kInternetVideo}};

constexpr struct {
    std::string_view name;
    uint32_t HostVideoSettings::*word;
} kRowlessWords[] = {{"FTnCrct", &HostVideoSettings::fleshtoneStrength},
                     {"CVStrength", &HostVideoSettings::vibranceStrength},
                     {"DRValue", &HostVideoSettings::dynamicRange},
                     {"SGStrength", &HostVideoSettings::staticGamma},
                     {"DBStrength", &HostVideoSettings::deblockStrength}};

constexpr struct {
    std::string_view name;
    int32_t HostVideoSettings::*color;
} kRowlessColors[] = {{"BasicBrightness", &HostVideoSettings::brightness},
                      {"BasicContrast", &HostVideoSettings::contrast},
                      {"BasicTint", &HostVideoSettings::hue},
                      {"BasicSaturation", &HostVideoSettings::saturation}};

}  // namespace

UserChoices::BatteryMode BatteryRows::ModeIn(const VqFeatureList& rows) const {
    using enum UserChoices::BatteryMode;
    if (rows.IsOn(all)) return All;
    return rows.IsOn(shake) ? StabilizationOnly : None;
}

void DetailedChoices::Take(const VideoProfile& profile) {
    for (const ProfileValue& value : profile) Take(value);
}

/// Replaces the choice for which a value of the application's profile stands.
void DetailedChoices::Take(const ProfileValue& value) {
    for (const VqRow row : kProfileRows) {
        if (value.name != RuleOf(row).name) continue;
        FeatureState& state = rows_.StateOf(row);
        switch (RuleOf(row).type) {
            case VqValueType::Switch: state.enabled = value.IsOn(); break;
            case VqValueType::Choice: state.choice = value.number; break;
            default:  // angles may be negative
                state.value = static_cast<float>(static_cast<int32_t>(value.number));
        }
    }
    for (const auto& [name, bit] : kRowlessBits) {
        if (value.name == name && value.IsOn()) block_.enabled |= bit;
    }
    for (const auto& [name, word] : kRowlessWords) {
        if (value.name == name) block_.*word = value.number;
    }
    for (const auto& [name, color] : kRowlessColors) {
        if (value.name != name) continue;
        block_.*color = static_cast<int32_t>(value.number);
        block_.hasUsualColors = 0;
    }
}

/// The value of the first of these rows that is offered. `otherwise` if none is.
float DetailedChoices::StrengthOf(std::initializer_list<VqRow> rows, uint32_t otherwise) const {
    for (const VqRow row : rows) {
        if (rows_.IsOffered(row)) return rows_.Value(row);
    }
    return static_cast<float>(otherwise);
}

/// Sets the choices that come from the switches of rows. `CameraShake` turns both kinds of stabilisation on;
/// the GPU decides which runs. `CS2MvDect` finds shaky videos. `VQOnDX11` is always available if supported.
void DetailedChoices::FillSwitches(UserChoices& choices, bool allowsSuperResolution) const {
    const std::pair<bool UserChoices::*, VqRow> switches[] = {
        {&UserChoices::colorVibrance, ColorVibrance},     {&UserChoices::dynamicContrast, DynamicContrast},
        {&UserChoices::mosquitoNoise, MosquitoNoise},     {&UserChoices::deblocking, DeBlocking},
        {&UserChoices::cameraShake, CameraShake},         {&UserChoices::cameraShakeLevel, CameraShake},
        {&UserChoices::shakeDetection, CS2MvDect},        {&UserChoices::falseContour, FalseContour},
        {&UserChoices::comprArtifRemov, UpscaleArtifact}, {&UserChoices::frameRateConv, FrameRateConv},
    };
    for (const auto& [choice, row] : switches) choices.*choice = rows_.IsOn(row);
    choices.denoise = rows_.IsOn(DeNoise) || rows_.IsOn(SRDeNoise);
    choices.detail = rows_.IsOn(EdgeEnhancement) || rows_.IsOn(SuperResolution);
    choices.superResolution = rows_.IsOn(SuperResolution) && allowsSuperResolution;
    choices.colorStretch =
        rows_.IsOn(settings_.IsOn(Setting::ColorUseAdvancedControls) ? ColorStretchAdv : ColorStretchStd);
    choices.direct3D11 = rows_.IsEnabled(VQOnDX11) && rows_.IsSupported(VQOnDX11);

    // Features adapt to the picture's content if both they and their automatic mode are on.
    const auto adapts = [&](VqRow feature, VqRow automatic) {
        return rows_.IsEnabled(feature) && rows_.IsOn(automatic);
    };
    if (adapts(MosquitoNoise, AutomaticMNR)) choices.holisticOptions |= UserChoices::kMosquitoNoise;
    if (adapts(DeNoise, AutomaticDN) || adapts(SRDeNoise, SRAutomaticDN))
        choices.holisticOptions |= UserChoices::kDenoise;
    if (adapts(DeBlocking, AutomaticDB)) choices.holisticOptions |= UserChoices::kDeblocking;
    choices.holisticAdapt = choices.holisticOptions != 0;
}

/// The strength of stabilisation. Older GPUs have a slider for it. On newer ones, the slider is locked, and
/// the user has a choice of four steps, from the slider's value to its maximum.
float DetailedChoices::ShakeStrength() const {
    constexpr float kLastStep = 3;
    const float strength = rows_.Value(CSStrength);
    if (!rows_.IsSupported(CS2Simple)) return strength;
    const auto step = static_cast<float>(rows_.Choice(CS2Simple).value_or(0));
    return std::lerp(strength, rows_.EntryOf(CSStrength).maximum, std::min(step / kLastStep, 1.0f));
}

/// Converts the values of the rows, and those without a row.
FeatureStrengths DetailedChoices::MakeStrengths() const {
    constexpr float kDetailSteps = 10;  // one step of super resolution is 10 of detail enhancement
    FeatureStrengths strengths{
        .denoise = StrengthOf({DNStrength, SRDNStrength}, block_.denoiseStrength),
        .detail = rows_.IsOffered(EdgeEnhancement)   ? rows_.Value(EEStrength)
                  : rows_.IsOffered(SuperResolution) ? rows_.Value(SRDEStrength) * kDetailSteps
                                                     : 0,
        .superResolution = rows_.Value(SRDEStrength),
        .colorVibrance = StrengthOf({CVStrength}, block_.vibranceStrength),
        .fleshtone = static_cast<float>(block_.fleshtoneStrength),
        .mosquitoNoise = StrengthOf({MNRStrength}, block_.mosquitoStrength),
        .deblocking = StrengthOf({DBStrength}, block_.deblockStrength),
        .falseContour = rows_.Value(FCStrength),
        .staticGamma = static_cast<float>(block_.staticGamma),
        .shakeStrength = ShakeStrength(),
        .shakeDelay = rows_.Value(CSDelay),
        .shakeZoom = rows_.Value(CSZoom),
        .showsShakeBesideOriginal = rows_.IsOn(CS2SideBySide),
        .showsShakeLogo = rows_.IsOn(CS2DispLogo),
        .correctsChroma = !settings_.IsOn(Setting::ChromaCorrector_NA) && rows_.IsEnabled(ChromaCorrector),
        .chromaCorrection = rows_.Value(CCStrength)};

    constexpr float kRates[] = {0.25f, 0.5f, 1};  // low, medium, high
    strengths.frameRateConversion = kRates[std::min(rows_.Choice(FRCStrength).value_or(0), 2u)];

    // There is a gain and an angle for each of six ranges of hue, or a single gain for all.
    const bool isEachOwn = settings_.IsOn(Setting::ColorUseAdvancedControls);
    const auto usualAngle =
        static_cast<float>(static_cast<int32_t>(settings_.GetValue(Setting::ColorStretchAngle_DEF)));
    for (size_t i = 0; i < strengths.colorStretch.size(); ++i) {
        // Rows for gains and angles alternate, so those of the next range are two rows further.
        const auto row = [i](VqRow first) { return static_cast<VqRow>(static_cast<size_t>(first) + 2 * i); };
        strengths.colorStretch[i] =
            isEachOwn ? FeatureStrengths::StretchedColor{rows_.Value(row(ColStretchAngl1)),
                                                         rows_.Value(row(ColStretchGain1))}
                      : FeatureStrengths::StretchedColor{usualAngle, rows_.Value(ColStretchGain)};
    }
    return strengths;
}

/// Converts the rows, and the choices without a row in `block_`, to what the library asks the panel for.
ListedPanel::Answers DetailedChoices::MakeAnswers(const BatteryRows& battery,
                                                  bool allowsSuperResolution) const {
    constexpr auto kLastMethod = static_cast<uint32_t>(DeintMode::FiveFields);
    const uint32_t method = rows_.Choice(DeintMethod).value_or(0);
    UserChoices choices{.deinterlaceMethod = method <= kLastMethod ? method : 0,
                        .isDeinterlaceAutomatic = rows_.IsEnabled(DeintAutoDetect),
                        .pulldown = rows_.IsEnabled(DeintPullDown),
                        .dynamicRange = block_.dynamicRange <= 2 ? block_.dynamicRange : 0,
                        .demoMode = block_.demoMode <= 3 ? block_.demoMode : 0,
                        .batteryMode = battery.ModeIn(rows_),
                        .fleshtone = block_.Has(HostVideoSettings::kFleshtone),
                        .lcdOverdrive = block_.Has(HostVideoSettings::kLcdOverdrive),
                        .staticGamma = block_.Has(HostVideoSettings::kStaticGamma),
                        .blueStretch = block_.Has(HostVideoSettings::kBlueStretch),
                        .trueWhite = block_.Has(HostVideoSettings::kTrueWhite),
                        .overridesModel = block_.Has(HostVideoSettings::kOverridesModel),
                        .internetVideo = block_.Has(HostVideoSettings::kInternetVideo),
                        .isDefaultPreset = false,
                        .hasUsualColors = block_.hasUsualColors == 1,
                        .mirrorsOverlays = block_.underlayMode == 1,
                        .lrtcCoefficient = static_cast<float>(block_.lrtcCoefficient),
                        .brightness = static_cast<float>(block_.brightness),
                        .contrast = static_cast<float>(block_.contrast) / 100,  // from percent
                        .hue = static_cast<float>(block_.hue) / 10,             // from tenths of a degree
                        .saturation = static_cast<float>(block_.saturation) / 100};  // from percent
    FillSwitches(choices, allowsSuperResolution);

    std::optional<ColorControls> colors;
    if (!choices.hasUsualColors)
        colors = {choices.brightness, choices.contrast, choices.hue, choices.saturation};
    return {choices, MakeStrengths(), colors};
}

}  // namespace mmd
