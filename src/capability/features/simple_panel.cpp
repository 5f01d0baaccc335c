#include "capability/features/simple_panel.h"

#include <algorithm>
#include <mutex>
#include <optional>

#include "capability/engine/deinterlacing.h"
#include "capability/features/default_video_settings.h"
#include "capability/quality_manager.h"
#include "capability/system_info.h"
#include "mmd/driver_codes.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "platform/process.h"
#include "services/display_colors.h"
#include "services/settings.h"

namespace mmd {

/// The controls of a preset, or those that the user has mixed.
struct SimplePanel::Mixture {
    uint32_t sharpness = 0;     ///< an index into `kSharpnessLevels`
    uint32_t color = 0;         ///< an index into `kColorLevels`
    bool isStabilized = false;  ///< with stabilisation
    bool isSmoothed = false;    ///< with frame rate conversion
    float brightness = 0;       ///< of the whole picture, as the next two
    float saturation = 100;     ///< percent
    float contrast = 100;       ///< percent
};

namespace {

using enum VqRow;

/// The strengths of features at a level of the control "Sharpness". 0 turns a feature off.
struct SharpnessLevel {
    float denoise;
    float mosquitoNoise;
    float falseContour;
    float detail;
};
constexpr SharpnessLevel kSharpnessLevels[] = {
    {0, 0, 0, 0}, {64, 10, 10, 10}, {80, 30, 30, 30}, {80, 100, 100, 60}};

/// The strengths of features at a level of the control "Color".
struct ColorLevel {
    float scale;     ///< of dynamic contrast, as `FeatureStrengths::contrastShare`
    float strength;  ///< of colour vibrance and single hues, in percent
};
constexpr ColorLevel kColorLevels[] = {{0, 0}, {0.16f, 105}, {0.25f, 112}, {0.36f, 120}};

// Choices of the row `Preset`: a bit for each of eight.
constexpr uint32_t kDefaultPreset = 1;
constexpr uint32_t kOwnMixture = 1 << 7;

/// The level with this index, or the last one if there are fewer.
template <typename Level, size_t kCount>
const Level& LevelOf(const Level (&levels)[kCount], uint32_t level) {
    return levels[std::min<size_t>(level, kCount - 1)];
}

/// The strengths in the settings. Presets have none for flesh tones, deblocking and gamma: these always come
/// from here, as the features would run without any effect with 0.
FeatureStrengths UsualStrengths(const HostVideoSettings& block, const Settings& settings) {
    return {.denoise = static_cast<float>(block.denoiseStrength),
            .detail = static_cast<float>(block.detailStrength),
            .colorVibrance = static_cast<float>(block.vibranceStrength),
            .fleshtone = static_cast<float>(block.fleshtoneStrength),
            .mosquitoNoise = static_cast<float>(block.mosquitoStrength),
            .deblocking = static_cast<float>(block.deblockStrength),
            .falseContour = static_cast<float>(settings.GetValue(Setting::FalseContourStrength_DEF)),
            .staticGamma = static_cast<float>(block.staticGamma),
            .frameRateConversion = 1};
}

bool IsDesktopCompositor() {
    return platform::CurrentProcess().imagePath.find("dwm.exe") != std::string::npos;
}

}  // namespace

SimplePanel::SimplePanel(const Settings& settings)
    : ListedPanel(settings, CQSupport, BatteryAllVQ), isCompositor_(IsDesktopCompositor()) {}

/// Offers a control if any of its features is supported and available.
void SimplePanel::Offer() {
    const QualityManager& manager = Adapter().Quality();
    // Calls `isGranted` twice, with functions that return the supported and the available modes of a feature.
    const auto offer = [&](VqRow row, auto isGranted) {
        rows_.Support(row, isGranted([&](VqFeature feature) { return manager.QuerySupported(feature); }));
        rows_.MakeAvailable(row,
                            isGranted([&](VqFeature feature) { return manager.QueryAvailable(feature); }));
    };
    offer(DemoMode, [](auto modes) { return modes(VqFeature::DemoMode) != 0; });
    offer(QuorlVideo, [](auto modes) { return modes(VqFeature::CameraShake) != 0; });  // stabilisation
    // Stabilisation and frame rate conversion can't run together.
    const bool isStabilized = rows_.IsOffered(QuorlVideo) &&
                              (hasUserStates_ ? ChosenMixture().isStabilized : rows_.IsEnabled(QuorlVideo));
    offer(Slidara,  // frame rate conversion
          [](auto modes) { return (modes(VqFeature::FrameRateConv) & FrameRateModes::kGlobalMotion) != 0; });
    if (isStabilized) rows_.MakeAvailable(Slidara, false);

    // The controls that a preset stands for.
    offer(Sharpness, [](auto modes) {
        return modes(VqFeature::Denoise) != 0 || modes(VqFeature::MosquitoNR) != 0 ||
               modes(VqFeature::FalseContour) != 0 || modes(VqFeature::DetailEnhance) != 0;
    });
    // The control "Color" also sets the contrast, so one of these features is enough for it.
    offer(Color, [](auto modes) {
        return modes(VqFeature::DynamicContrast) != 0 || (modes(VqFeature::ColorStretch) & 1) != 0 ||
               (modes(VqFeature::ColorVibrance) & 1) != 0;
    });
    offer(Brightness, [](auto) { return true; });
    offer(Preset, [](auto) { return true; });
    rows_.SetChoices(Preset, /*choices=*/0xFF, /*usual=*/kDefaultPreset);
    rows_.Support(VideoProbe, true);

    // Only some GPUs let the user keep features on when the computer runs on battery.
    constexpr uint32_t kFirstClassWithout = 56;
    const bool keepsOnBattery = Adapter().GetSystemInfo().GetCapabilityClass() < kFirstClassWithout &&
                                Adapter().GetSystemInfo().AllowsQualityOnBattery();
    offer(BatteryAllVQ, [=](auto modes) {
        return keepsOnBattery && (modes(VqFeature::CameraShake) & ShakeModes::kNewer) != 0;
    });
    rows_.SupportAnyway(CQSupport);  // even if the settings hide it. "CQ": profiles of single applications
    rows_.SupportAnyway(CQUpdate);
    rows_.Support(CQProcess0, CQProfile4, true);
}

void SimplePanel::OnStatesRead(GpuDevice& device) {
    hasUserStates_ = true;
    if (isCompositor_) PushColorAdjustments(device);
}

bool SimplePanel::IsDefaultPreset() const {
    return !hasUserStates_ || rows_.StateOf(Preset).choice == kDefaultPreset;
}

/// The controls of the user's preset, or those that the user has mixed.
SimplePanel::Mixture SimplePanel::ChosenMixture() const {
    // Indexed by the bit of the user's choice. Only the panel knows the names of the presets.
    constexpr Mixture kPresets[] = {
        {},  // the default: leaves sharpness and colours as they are
        {.sharpness = 1, .color = 1},
        {.sharpness = 1, .color = 1, .saturation = 103, .contrast = 110},
        {.sharpness = 3, .color = 3, .brightness = -3, .saturation = 108, .contrast = 108},
        {.sharpness = 2, .color = 2, .brightness = -10, .saturation = 107, .contrast = 110},
        {.sharpness = 3, .color = 3, .isStabilized = true},
        {.sharpness = 2, .color = 2, .brightness = 7, .saturation = 112, .contrast = 96},
        {},  // stands for the user's own mixture, which is read below
    };
    // The panel's names for stabilisation and frame rate conversion are "QuorlVideo" and "Slidara".
    if (rows_.StateOf(Preset).choice == kOwnMixture) {
        return {.sharpness = rows_.StateOf(Sharpness).level,
                .color = rows_.StateOf(Color).level,
                .isStabilized = rows_.IsEnabled(QuorlVideo),
                .isSmoothed = rows_.IsEnabled(Slidara),
                .brightness = rows_.Value(Brightness)};
    }
    const uint32_t preset = rows_.Choice(Preset).value_or(0);
    return preset < std::size(kPresets) ? kPresets[preset] : Mixture{};
}

/// Takes the values of the settings. Once the user's preset is known, it replaces most of them.
ListedPanel::Answers SimplePanel::MakeDefaults() const {
    constexpr uint32_t kHalfPicture = 1;  // a demonstration that only improves half of it
    const HostVideoSettings block = ReadDefaultVideoSettings(settings_);
    const bool isDefault = IsDefaultPreset();
    const UserChoices choices{
        .deinterlaceMethod = block.deinterlaceMethod <= 5 ? block.deinterlaceMethod : 0,
        .isDeinterlaceAutomatic = block.deinterlaceMethod == Settings::kNotSet,
        // All presets remove pulldown, so that is also on before the user's preset is known.
        .pulldown = settings_.GetValueOrDefault(Setting::Pulldown3to2, Setting::DeintPulldown_DEF) != 0,
        .dynamicRange = block.dynamicRange <= 2 ? block.dynamicRange : 0,
        .demoMode = rows_.IsEnabled(DemoMode) || (!hasUserStates_ && block.demoMode != 0) ? kHalfPicture : 0,
        .batteryMode =
            rows_.IsEnabled(BatteryAllVQ) ? UserChoices::BatteryMode::All : UserChoices::BatteryMode::None,
        .denoise = block.Has(HostVideoSettings::kDenoise),
        .detail = block.Has(HostVideoSettings::kDetail),
        .colorVibrance = block.Has(HostVideoSettings::kColorVibrance),
        .fleshtone = block.Has(HostVideoSettings::kFleshtone),
        .dynamicContrast = block.Has(HostVideoSettings::kDynamicContrast),
        .staticGamma = block.Has(HostVideoSettings::kStaticGamma),
        .blueStretch = block.Has(HostVideoSettings::kBlueStretch),
        .mosquitoNoise = block.Has(HostVideoSettings::kMosquitoNoise),
        .deblocking = block.Has(HostVideoSettings::kDeblocking),
        .cameraShake = rows_.IsEnabled(QuorlVideo),
        .falseContour = settings_.IsOn(Setting::FalseContour_ENABLE_DEF),
        .frameRateConv = rows_.IsEnabled(Slidara),
        .overridesModel = block.Has(HostVideoSettings::kOverridesModel),
        .internetVideo = !isDefault || block.Has(HostVideoSettings::kInternetVideo),
        .direct3D11 = !isDefault || settings_.GetValue(Setting::W7VideoExperience_ENABLE_DEF) == 1,
        .isDefaultPreset = isDefault,
        .hasUsualColors = isDefault};
    return {choices, UsualStrengths(block, settings_), /*colors=*/{}};
}

/// Replaces the defaults by the values of the user's preset.
void SimplePanel::ApplyPreset(Answers& answers) const {
    UserChoices& choices = answers.choices;
    FeatureStrengths& strengths = answers.strengths;
    const Mixture mixture = ChosenMixture();

    // Which features run.
    choices.deinterlaceMethod = static_cast<uint32_t>(DeintMode::EdgeAdaptive);
    choices.isDeinterlaceAutomatic = choices.pulldown = true;
    choices.denoise = choices.detail = choices.mosquitoNoise = choices.falseContour = mixture.sharpness != 0;
    choices.dynamicContrast = choices.colorVibrance = choices.colorStretch = mixture.color != 0;
    choices.cameraShake = mixture.isStabilized;
    choices.frameRateConv = mixture.isSmoothed;

    // How strongly they work.
    const auto& sharpness = LevelOf(kSharpnessLevels, mixture.sharpness);
    const auto& color = LevelOf(kColorLevels, mixture.color);
    strengths.denoise = sharpness.denoise;
    strengths.mosquitoNoise = sharpness.mosquitoNoise;
    strengths.falseContour = sharpness.falseContour;
    strengths.detail = sharpness.detail;
    // Without a level, the usual share stays, in case the application's profile turns contrast on.
    if (mixture.color != 0) strengths.contrastShare = color.scale;
    strengths.colorVibrance = color.strength;
    // As in the detailed panel, the setting's angle only counts without the advanced controls.
    const auto usualAngle = settings_.IsOn(Setting::ColorUseAdvancedControls)
                                ? 0
                                : static_cast<int32_t>(settings_.GetValue(Setting::ColorStretchAngle_DEF));
    strengths.colorStretch.fill({static_cast<float>(usualAngle), color.strength});

    // The colours of the whole picture.
    choices.brightness = mixture.brightness;
    choices.contrast = mixture.contrast / 100;
    choices.saturation = mixture.saturation / 100;
    if (!IsDefaultPreset())
        answers.colors = {choices.brightness, choices.contrast, choices.hue, choices.saturation};
}

/// Takes the values of the application's profile, else of the user's preset, else of the settings.
ListedPanel::Answers SimplePanel::MakeAnswers(const VideoProfile& profile) const {
    Answers answers = MakeDefaults();
    if (hasUserStates_) ApplyPreset(answers);
    answers.choices.cameraShakeLevel = answers.choices.cameraShake;
    ApplyProfile(profile, answers);
    answers.choices.superResolution = answers.choices.detail;
    answers.strengths.superResolution = answers.strengths.detail / 10;  // 0 to 10 instead of 0 to 100
    return answers;
}

/// Answers a panel that has asked whether video is shown.
void SimplePanel::AcknowledgeVideoProbe(GpuDevice& device) {
    enum VideoProbeLevel : uint32_t { kAsked = 1, kAnswered = 2 };
    const std::scoped_lock lock(work_);
    if (rows_.StateOf(VideoProbe).level != kAsked) return;
    rows_.StateOf(VideoProbe).level = kAnswered;
    SendState(device, VideoProbe);
}

/// Has the driver adjust the displays' colours by the preset, from the process that composes the desktop.
void SimplePanel::PushColorAdjustments(GpuDevice& device) const {
    const std::optional<DisplayColors> displays = ReadDisplayColors(device);
    if (!displays) return;
    const Mixture mixture = ChosenMixture();
    // Presets change the picture relative to 0 or 100 percent, displays relative to their own usual values.
    const struct {
        DisplayColors::Kind kind;
        float change;  ///< from the display's usual value
    } adjustments[] = {{DisplayColors::kBrightness, mixture.brightness},
                       {DisplayColors::kSaturation, mixture.saturation - 100},
                       {DisplayColors::kContrast, mixture.contrast - 100},
                       {DisplayColors::kHue, 0}};  // presets don't change hues
    DisplayColorChanges changes;
    for (const auto& [kind, change] : adjustments) {
        const DisplayColors::Control& control = displays->controls[kind];
        if (control.isSupported == 0) continue;
        const float value = std::max(control.least, std::min(control.usual + change, control.most));
        changes.push_back({.kind = kind, .value = value});
    }
    WriteDisplayColors(device, driver_request::kWriteColors, changes);
}

}  // namespace mmd
