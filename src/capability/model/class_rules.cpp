#include "capability/model/class_rules.h"

#include <algorithm>
#include <initializer_list>

#include "capability/engine/vq_feature.h"
#include "capability/model/decode_classes.h"
#include "capability/model/gpu_facts.h"
#include "capability/model/use_case_planner.h"
#include "services/setting_overrides.h"
#include "services/settings.h"

namespace mmd {
namespace {

using Feature = FeaturePart;

// A capability class is a group of GPUs: 53 and 54 of family 125, 56 and 59 of family 130, 58 of family 135.
// Each has use cases: the features that run for certain streams, with their clocks. These rules change them.
//
// A few GPUs of class 54 have a "power floor": while videos play, the library requests limits from the
// settings, such as a lowest engine clock, instead of the clocks that a use case needs.

// Device ids with rules of their own.
constexpr uint32_t kSmallDevice = 39140, kWeakFloorDevice = 4874;

// Bits of the setting `CmCustomizedSetting`.
constexpr uint32_t kForceGamma = 1, kKeepDemo = 2;

// Masks of deinterlacing methods: the simpler ones, up to `MA2`, or all up to `EdgeAdaptive`.
constexpr uint32_t kSimpleMethods = 7, kMostMethods = 15;

/// Turns all features off, except for the simplest deinterlacing and conversions of the range of RGB.
void TurnOff(FeaturePart& features) {
    for (const auto word : kFeatureWords) features.*word = 0;
    features.lcdOverdrive = features.yuvPcomShaders = 0;
    features.deinterlace = features.dynamicRange = 1;
}

void SetAll(FeaturePart& features, std::initializer_list<uint32_t FeaturePart::*> words, uint32_t value) {
    for (const auto word : words) features.*word = value;
}

/// Turns the features on that GPUs with a power floor can run.
void RestoreBasics(FeaturePart& features) {
    SetAll(features,
           {&Feature::colorStretch, &Feature::denoise, &Feature::detailEnhance, &Feature::fleshtoneEnhance,
            &Feature::dynamicContrast, &Feature::scaling, &Feature::staticGamma, &Feature::blueStretch},
           1);
    features.demoMode = 3;  // of half the picture and of the whole
}

/// Turns the features on that a use case runs on GPUs with a power floor, by the type of its streams and the
/// size of the desktop, in pixels. All features are off before.
void ChooseFloorFeatures(CapabilityRecord& record, uint32_t desktopArea) {
    constexpr uint32_t kLargeDesktop = 4096000, kMediumDesktop = 2304000;  // 2560x1600 and 1920x1200
    FeaturePart& features = record.features;
    switch (const uint32_t kind = record.mode.recordKind) {
        case RecordKind::Sd:
        case RecordKind::ComposedSd:
        case RecordKind::Hd:
        case RecordKind::TwoComposedHd:
        case RecordKind::ComposedHdAndSd:
        case RecordKind::ComposedHd:
            features.demoMode = 3;
            features.scaling = 1;
            if (desktopArea <= kLargeDesktop) RestoreBasics(features);
            break;
        case RecordKind::TwoComposedHdInterlaced:  // these are too slow on such GPUs
        case RecordKind::Stereo:
            record.mode.usable = kBasicUseCase;
            if (kind == RecordKind::TwoComposedHdInterlaced) features.decodeSecond = 0;
            break;
        default:  // other interlaced streams
            if (desktopArea > kMediumDesktop) {
                record.mode.usable = kBasicUseCase;
                break;
            }
            if (kind == RecordKind::SdInterlaced) RestoreBasics(features);
            features.deinterlace = kind == RecordKind::SdInterlaced ? kMostMethods : kSimpleMethods;
            features.pulldown = 1;
            features.demoMode = 3;
    }
}

/// Whether the GPU has a high memory bandwidth and at least 8 compute units.
bool IsFast(const GpuFacts& gpu) {
    constexpr uint32_t kFastMemory = 3500;  // only the host knows the unit of `memorySpeed`
    return gpu.memorySpeed >= kFastMemory && gpu.memoryWidth >= 128 && gpu.computeUnits >= 8;
}

/// The value of a setting, which is -1 if it's unset.
int32_t Signed(const Settings& settings, Setting id) { return static_cast<int32_t>(settings.GetValue(id)); }

}  // namespace

constexpr std::array<uint32_t FeaturePart::*, 23> kFeatureWords{
    &Feature::deinterlace,   &Feature::denoise,         &Feature::pulldown,        &Feature::scaling,
    &Feature::detailEnhance, &Feature::colorVibrance,   &Feature::dynamicContrast, &Feature::fleshtoneEnhance,
    &Feature::trueWhite,     &Feature::comprArtifRemov, &Feature::frameRateConv,   &Feature::blueStretch,
    &Feature::staticGamma,   &Feature::dynamicRange,    &Feature::demoMode,        &Feature::mosquitoNR,
    &Feature::deblock,       &Feature::cameraShake,     &Feature::yuy2ToNV12,      &Feature::holisticAdapt,
    &Feature::colorStretch,  &Feature::superRes,        &Feature::falseContour};

/// Whether the GPU is one of the later revisions of class 58, which get fewer features.
bool ClassRules::IsLateRevision() const { return gpu_.revision >= 97 && gpu_.revision <= 254; }

/// Whether there are one or two displays of limited size. A single unscaled one may be six times as large.
bool ClassRules::DoesDesktopFit() const {
    const uint64_t maxDisplay = class_ == 58 ? 8294400 : 4147200;    // pixels: 3840x2160 and half of that
    const uint64_t maxDesktop = class_ == 58 ? 49766400 : 24576000;  // six of 3840x2160, and of 2560x1600
    const size_t displays = gpu_.CountDisplays();
    const bool isUnscaled = displays == 1 && !gpu_.HasScaledDesktop();
    return (displays == 1 || displays == 2) &&
           gpu_.GetLargestDisplay() <= (isUnscaled ? maxDesktop : maxDisplay);
}

/// Whether the GPU is one of the devices with a power floor, which the top of this file explains.
bool ClassRules::HasPowerFloor() const {
    constexpr uint32_t kDevices[] = {4873, 4874, 4875, 4888, 4891};
    return class_ == 54 && gpu_.family == 125 &&
           std::ranges::find(kDevices, gpu_.deviceId) != std::end(kDevices);
}

/// Whether the platform is new enough for the newer shaders, and the settings allow them.
bool ClassRules::HasNewerShaders() const {
    return gpu_.platformYear >= 2015 && Signed(settings_, Setting::EnableBigSWVQ) >= 1;
}

/// The highest level of features that use cases of this type may run: 0 simple deinterlacing, 1 also scaling,
/// 2 also denoising, contrast and details, 3 and 4 better modes. A setting limits it, only on class 58.
uint32_t ClassRules::GetMaxLevel(uint32_t useCaseType) const {
    constexpr uint32_t kMaxLevel = 4;
    if (class_ != 58 || !settings_.IsOn(Setting::CmApplyFixedFeatureSetRules)) return kMaxLevel;
    const bool isUhd = RecordKind::IsUhd(useCaseType);
    if (std::ranges::any_of(gpu_.displays, [](const GpuFacts::Display& display) {
            return display.width > 2560 || display.height >= 1601;  // more than 2560x1600
        })) {
        return isUhd ? 0 : 1;
    }
    if (IsLateRevision() || gpu_.deviceId == kSmallDevice) return 1;
    if (gpu_.memoryWidth <= 64)
        return useCaseType == RecordKind::Sd || useCaseType == RecordKind::ComposedSd ? 2 : 1;
    if (isUhd) return 1;
    return IsFast(gpu_) && gpu_.desktopArea <= 1920 * 1200 && HasNewerShaders() ? 3 : 2;
}

/// Whether denoising, details and contrast run in a single large program instead of one after the other: on
/// slower GPUs of class 58, in use cases that don't deinterlace.
bool ClassRules::IsConsolidated(const FeaturePart& features) const {
    return class_ == 58 && GetMaxLevel(RecordKind::Sd) < 3 && HasNewerShaders() && gpu_.revision >= 16 &&
           gpu_.revision <= 32 && settings_.IsOn(Setting::CmMode_SilverConsolidate) &&
           features.deinterlace == 0;
}

/// Turns frame rate conversion off on GPUs of class 54 with few compute units, and on one device. What
/// remains is a basic use case, which only runs if no candidate fits.
void ClassRules::LimitFrameRate(CapabilityRecord& record) const {
    if (class_ != 54 || record.features.frameRateConv == 0) return;
    const uint32_t needed = OverrideOf(settings_, Setting::Cm_MinCUForCorvaleFrc).value_or(6);
    if (gpu_.computeUnits >= needed && gpu_.deviceId != kWeakFloorDevice) return;
    record.features.frameRateConv = 0;
    record.mode.usable = kBasicUseCase;
}

/// Turns all features off on two devices of class 53 with newer 32-bit systems.
void ClassRules::ApplyDecodeDeviceRule(CapabilityRecord& record) const {
    constexpr uint32_t kFirstNewerSystem = 5;  // after version 6.1
    const bool isDecodeDevice = gpu_.deviceId == 38995 || gpu_.deviceId == 38998;
    if (class_ != 53 || gpu_.family != 125 || !isDecodeDevice) return;
    if (gpu_.systemGeneration < kFirstNewerSystem) return;
    if (gpu_.is64Bit || gpu_.is32BitOn64Bit) return;
    TurnOff(record.features);
    record.mode.usable = kBasicUseCase;
}

/// Class 54: GPUs with a power floor support fewer features.
void ClassRules::AdjustSupported54(FeaturePart& features) const {
    if (!HasPowerFloor() || Signed(settings_, Setting::Cm_ApplyCorvalePowerFloor) <= 0) return;
    RestoreBasics(features);
    SetAll(features,
           {&Feature::mosquitoNR, &Feature::falseContour, &Feature::comprArtifRemov, &Feature::holisticAdapt,
            &Feature::frameRateConv},
           0);
    features.decodeSecond &= ~decode_class::kHdInterlaced;
    features.deinterlace = kMostMethods;
}

/// Class 58: small GPUs lack stabilisation and its demonstration. Others have them if the settings list web
/// sites whose videos need it. `CmCustomizedSetting` overrules some of that.
void ClassRules::AdjustSupported58(FeaturePart& features) const {
    const uint32_t overrides = settings_.GetValue(Setting::CmCustomizedSetting);
    const bool isSmall = IsLateRevision() || gpu_.deviceId == kSmallDevice;
    if (isSmall && !(overrides & kKeepDemo) && features.demoMode && features.cameraShake) {
        features.demoMode = features.cameraShake = 0;
    }
    const bool hasSites = settings_.GetText(TextSetting::url0).has_value();
    if (!isSmall && hasSites && !features.demoMode && !features.cameraShake) {
        features.demoMode = 3;
        features.cameraShake = 6;  // `ShakeModes::kAnyNewer`
    }
    if ((overrides & kForceGamma) && features.staticGamma == 0) features.staticGamma = 1;
}

/// Changes the modes that the class supports at all.
void ClassRules::AdjustSupported(CapabilityRecord& record) const {
    FeaturePart& features = record.features;
    LimitFrameRate(record);
    const bool hasNewerContrast = (class_ == 56 || class_ == 59) && HasNewerShaders();
    if (hasNewerContrast && (features.dynamicContrast & ContrastModes::kPlain))
        features.dynamicContrast |= ContrastModes::kByCurve;
    if (class_ == 59 && HasNewerShaders() && (features.scaling & ScalingModes::kAdaptive))
        features.scaling |= ScalingModes::kDirectional;
    if (IsConsolidated(features) && features.denoise && features.detailEnhance && features.dynamicContrast) {
        features.denoise |= DenoiseModes::kCombined;
        features.detailEnhance |= DetailModes::kCombined;
        features.dynamicContrast |= ContrastModes::kCombined;
    }
    ApplyDecodeDeviceRule(record);
    if (class_ == 54) AdjustSupported54(features);
    if (class_ == 58) AdjustSupported58(features);
}

/// Replaces the features of a use case on GPUs with a power floor, and removes its clocks, which don't count.
void ClassRules::ApplyPowerFloor(CapabilityRecord& record) const {
    FeaturePart& features = record.features;
    if (Signed(settings_, Setting::Cm_DisableCorvaleVQ) > 0) return TurnOff(features);
    if (Signed(settings_, Setting::Cm_ApplyCorvalePowerFloor) <= 0) return;
    record.mode.engineClockMHz = record.mode.memoryClockMHz = kCapabilityAny;
    // The clocks of the engines that process and decode video.
    record.mode.thirdClockMHz = record.mode.fourthClockMHz = kCapabilityAny;
    const uint32_t kind = record.mode.recordKind, shake = features.cameraShake;
    const bool hasRule = kind >= RecordKind::HdInterlaced && kind <= RecordKind::ComposedSd;
    if (!hasRule && shake == 0) return;  // other use cases only lose their features if they stabilise

    TurnOff(features);
    if (shake == 0) return ChooseFloorFeatures(record, gpu_.desktopArea);
    const bool isSdInterlaced = kind == RecordKind::SdInterlaced;
    const bool isSd = isSdInterlaced || kind == RecordKind::Sd || kind == RecordKind::ComposedSd;
    if (!isSd) return;  // stays off: such GPUs only stabilise SD
    features.cameraShake = shake;
    RestoreBasics(features);
    if (isSdInterlaced) {
        features.deinterlace = kMostMethods;
        features.pulldown = 1;
    }
}

/// Whether memory is too short for features beside a large desktop on several displays; never on class 58.
bool ClassRules::IsMemoryShort() const {
    if (settings_.IsOn(Setting::Cm_DisableMemorySizeLimitation) || class_ == 58) return false;
    uint64_t total = 0;
    for (const GpuFacts::Display& display : gpu_.displays) total += uint64_t{display.width} * display.height;
    const uint64_t needed = uint64_t{settings_.GetValue(Setting::Cm_MinimumMemorySizeForVqFeaturesMb)} << 20;
    return gpu_.memorySize < needed && gpu_.spansDisplays &&
           total > settings_.GetValue(Setting::Cm_MaximumDesktopAreaForVqFeatures);
}

/// The rules for all classes.
void ClassRules::ApplyCommonRules(CapabilityRecord& record, const UseCasePlanner& planner) const {
    constexpr uint32_t kMaxWidth = 9000, kMaxHeight = 6000;
    FeaturePart& features = record.features;
    planner.DropLesserFeatures(features);
    // Kernels only compose frames in YUV if the use case doesn't run while the system composes the desktop.
    const bool needsUncomposedDesktop = record.mode.gateWord == 0;
    features.yuvPcomShaders = record.mode.displayFlags == kComposedFrames && needsUncomposedDesktop;
    // Super resolution only runs for desktops that aren't larger than the first display.
    const GpuFacts::Display& display = gpu_.displays[0];
    if (features.superRes != 0 && display.width != 0) {
        record.mode.maxWidth = std::min(display.width, kMaxWidth);
        record.mode.maxHeight = std::min(display.height, kMaxHeight);
    }
    // A GPU that runs a method of deinterlacing also runs all simpler ones.
    constexpr uint32_t kMethods[][2] = {{2, 3}, {4, 7}, {8, 15}, {64, 79}};
    for (const auto& [method, mask] : kMethods) {
        if (features.deinterlace == method) {
            features.deinterlace = mask;
            break;
        }
    }
    if (!IsMemoryShort()) return;
    TurnOff(features);
    record.mode.usable = kBasicUseCase;
}

/// Changes a use case that `planner` has planned, by the rules for all classes and those for single ones.
void ClassRules::AdjustUseCase(CapabilityRecord& record, const UseCasePlanner& planner) const {
    FeaturePart& features = record.features;
    if (class_ == 56 && RecordKind::IsUhd(record.mode.recordKind)) {  // UHD only runs the simplest denoising
        if (features.denoise & DenoiseModes::kMotionCompensated) features.denoise = DenoiseModes::kPlain;
        features.holisticAdapt = 0;
    }
    ApplyDecodeDeviceRule(record);
    if (HasPowerFloor()) ApplyPowerFloor(record);
    ApplyCommonRules(record, planner);
    LimitFrameRate(record);
    AdjustMemoryClock(record);
    const bool forcesGamma = class_ == 58 && (settings_.GetValue(Setting::CmCustomizedSetting) & kForceGamma);
    if (forcesGamma && !features.staticGamma) features.staticGamma = 1;
    ChooseNewerModes(features);
}

/// Changes the memory clock of use cases that need much bandwidth: class 56 multiplies it, and class 58
/// replaces it by that of a setting, even if that is lower.
void ClassRules::AdjustMemoryClock(CapabilityRecord& record) const {
    const FeaturePart& features = record.features;
    const uint32_t kind = record.mode.recordKind;
    const bool isUhd = RecordKind::IsUhd(kind);
    if (class_ == 56 && isUhd) {  // for the memory's latency
        const uint32_t percent = OverrideOf(settings_, Setting::Cm_MemoryLatencyCoefficientTW).value_or(600);
        record.mode.memoryClockMHz =
            static_cast<uint32_t>(uint64_t{record.mode.memoryClockMHz} * percent / 100);
    }
    if (class_ == 58) {
        const bool isFast = kind == RecordKind::Hd && features.maxFps >= 30;
        if (kind == RecordKind::Stereo || isUhd || isFast || features.frameRateConv != 0)
            record.mode.memoryClockMHz = settings_.GetValue(Setting::Cm_ForceMclkForHighBWStreams);
    }
}

/// Replaces the modes of scaling, contrast, denoising and details by newer ones, where the GPU has these.
void ClassRules::ChooseNewerModes(FeaturePart& features) const {
    if (class_ == 59 && HasNewerShaders() && (features.scaling & ScalingModes::kAdaptive))
        features.scaling = ScalingModes::kDirectional;
    if ((class_ == 56 || class_ == 59) && HasNewerShaders() &&
        (features.dynamicContrast & ContrastModes::kPlain))
        features.dynamicContrast = ContrastModes::kByCurve;
    if (IsConsolidated(features)) {
        if (features.denoise) features.denoise = DenoiseModes::kCombined;
        if (features.detailEnhance) features.detailEnhance = DetailModes::kCombined;
        if (features.dynamicContrast) features.dynamicContrast = ContrastModes::kCombined;
    }
}

/// Class 58: no highest frame rate for use cases that aren't calculated, and more features on battery.
void ClassRules::Finish(CapabilityRecord& record) const {
    if (class_ != 58) return;
    const uint32_t kind = record.mode.recordKind;
    if (kind == RecordKind::OnBattery) {
        record.features.scaling = record.features.pulldown = 1;
        record.features.deinterlace = 4;  // `DeintMode::MA2`
    }
    // The kinds that the model adds to the calculated ones: `Basic`, and all from 100 on.
    if (kind == RecordKind::Basic || (kind >= RecordKind::OnBattery && kind <= RecordKind::SecondDecode))
        record.features.maxFps = 0;
}

/// Whether the GPU is fast enough for the fixed use cases with the most features. Settings limit the desktop.
bool ClassRules::HasGoldRecords() const {
    const uint64_t width = OverrideOf(settings_, Setting::CmForceGoldFeatureMaxDeskWidth).value_or(1920);
    const uint64_t height = OverrideOf(settings_, Setting::CmForceGoldFeatureMaxDeskHeight).value_or(1200);
    return class_ == 58 && HasNewerShaders() && IsFast(gpu_) && gpu_.desktopArea <= width * height;
}

}  // namespace mmd
