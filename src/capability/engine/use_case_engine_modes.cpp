// How the `UseCaseEngine` chooses the modes (bit masks, 0 is off) of video features. The `ModeSelector` finds
// a use case, a list of features that run for certain streams. Then the user's choices, the settings and
// rules for some GPUs and operating systems ("platform rules") turn some of the features off.

#include <algorithm>
#include <iterator>

#include "capability/app_detector.h"
#include "capability/control_panel.h"
#include "capability/engine/activity_list.h"
#include "capability/engine/deinterlacing.h"
#include "capability/engine/display_load.h"
#include "capability/engine/mode_overrides.h"
#include "capability/engine/use_case_engine.h"
#include "capability/engine/vq_feature_rules.h"
#include "capability/model/capability_class.h"
#include "capability/model/gpu_facts.h"
#include "capability/quality_manager.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "power/bandwidth_model.h"
#include "power/computer_state.h"
#include "services/bytes.h"
#include "services/setting_overrides.h"
#include "services/settings.h"
#include "services/tweak_parameters.h"

namespace mmd {
namespace {

using enum VqFeature;
using Paths = ModeSelector::Paths;

/// The features in the control panel.
constexpr VqFeature kShownFeatures[] = {
    Deinterlace,   Pulldown,         DetailEnhance, Denoise,     DynamicContrast, LCDOverdrive,
    ColorVibrance, FleshtoneEnhance, BlueStretch,   ColorRange,  MosquitoNR,      DeBlock,
    CameraShake,   FalseContour,     DemoMode,      StaticGamma, TrueWhite,       ColorStretch,
    FrameRateConv, ComprArtifRemov,  HolisticAdapt,
};
bool AreShownAlike(const FeatureModes& a, const FeatureModes& b) {
    return std::ranges::all_of(kShownFeatures, [&](VqFeature feature) { return a[feature] == b[feature]; });
}

/// The features that are off for videos from the internet, unless the user wants them there.
constexpr VqFeature kOffOnInternet[] = {
    ColorVibrance, FleshtoneEnhance, DetailEnhance, Denoise,      DynamicContrast, Pulldown,
    BlueStretch,   StaticGamma,      MosquitoNR,    DeBlock,      LCDOverdrive,    ColorRange,
    Scaling,       CameraShake,      SuperRes,      ColorStretch, HolisticAdapt,   FalseContour};

/// Leaves the best method of deinterlacing, but none that is better than the application wants. Turns
/// pulldown removal off if the method isn't motion-adaptive: others can't detect pulldown.
void LimitDeinterlacing(FeatureModes& modes, const DecisionInputs& shown) {
    modes[Deinterlace] = std::min(HighestDeinterlacing(modes[Deinterlace]), shown.deinterlaceMode);
    if (!(modes[Deinterlace] & kAdaptiveDeinterlacing)) modes[Pulldown] = 0;
}

/// Turns off the features for which GPUs of older families have no shaders with Direct3D 11.
void CutForDx11(uint32_t family, FeatureModes& modes) {
    constexpr uint32_t kFirstWithFeatures = 105, kFirstWithAll = 120;
    if (family < kFirstWithFeatures) {
        for (const VqFeatureRule& rule : kVqFeatureRules) {
            if (rule.feature != Deinterlace && rule.feature != DemoMode) modes.Set(rule.feature, 0);
        }
        modes.suitability = 0;
    } else if (family < kFirstWithAll) {
        for (const VqFeature feature : {DynamicContrast, HolisticAdapt, ComprArtifRemov, FleshtoneEnhance})
            modes[feature] = 0;
    }
}

/// The modes of frame rate conversion for a `ComposingReport::frameRateConversion`.
uint32_t ConversionOf(uint32_t rates) {
    switch (rates) {
        case 2460:  // from 24 to 60 frames per second
            return FrameRateModes::kPlain | FrameRateModes::kGlobalMotion;
        case 3060:  // from 30 to 60
            return FrameRateModes::kGlobalMotion;
        default: return 0;
    }
}

}  // namespace

/// Whether stabilisation may stay on when the computer runs on battery. There are two kinds of it: the newer
/// one may do so always, the older one only on two GPUs.
bool UseCaseEngine::CanStabilizeOnBattery() const {
    constexpr uint32_t kDevices[] = {0x9806, 0x9808};  // PCI device ids of GPUs in class 41
    const Stabilization kind = StabilizationOf(class_);
    if (kind != Stabilization::Older) return kind == Stabilization::Newer;
    return class_ == 41 &&
           std::ranges::find(kDevices, adapter_.Info().GetDeviceIdLow()) != std::end(kDevices);
}

bool UseCaseEngine::HasNewPrograms() const {
    constexpr uint32_t kFirstClass = 50;
    return class_ >= kFirstClass || adapter_.Tweaks().GetBool("CM_Tweak_IsExtendedClass", false);
}

bool UseCaseEngine::IsVideoQualityAllowed() const {
    return !shown_.isBypassed && AllowsVideoQuality(adapter_, needsPermission_);
}

/// Converts the user's choices to modes. The mode of stabilisation depends on the kind that the GPU has.
FeatureModes UseCaseEngine::ReadUserModes(const UserChoices& choices) const {
    FeatureModes modes = ModesOf(choices);
    switch (StabilizationOf(class_)) {
        case Stabilization::None: modes.Set(CameraShake, 0); break;
        case Stabilization::Older:
            modes.Set(CameraShake, choices.cameraShake ? uint32_t{ShakeModes::kOlder} : 0);
            break;
        case Stabilization::Newer:
            modes.Set(CameraShake, choices.cameraShakeLevel ? uint32_t{ShakeModes::kNewer} : 0);
            break;
    }
    return modes;
}

/// Turns stabilisation off on slow GPUs, and on those whose users may choose what runs on battery. GPUs of
/// class 56 keep it, and so do those whose maker also made the processor. Without a device, `gpu` lacks some
/// of these facts, so stabilisation stays on. On a single operating system, kernels always compose in YUV.
void UseCaseEngine::ApplyPlatformRules(FeatureModes& modes, const GpuFacts& gpu, bool hasDevice) const {
    constexpr uint32_t kYuvComposingSystem = 5, kAlwaysStabilizingClass = 56;
    const bool isFastEnough = (class_ >= 37 && class_ <= 39) || class_ >= 50;
    const bool canStabilize = gpu.hasOwnProcessor || class_ == kAlwaysStabilizingClass ||
                              (isFastEnough && !gpu.allowsQualityOnBattery);
    if (hasDevice && !canStabilize) modes[CameraShake] = 0;
    if (gpu.systemGeneration == kYuvComposingSystem) modes[YuvPcomShaders] = 1;
}

/// Applies settings and platform rules to supported or available modes. Adds all simpler methods of
/// deinterlacing, so that the control panel offers them, too.
void UseCaseEngine::FinishOffered(FeatureModes& modes, const FeatureModes& user, const GpuFacts& gpu,
                                  bool hasDevice) const {
    ApplySupportOverrides(GetSettings(), modes);
    modes[Deinterlace] = DeinterlacingUpTo(HighestDeinterlacing(modes[Deinterlace]));
    const auto isAdaptive = [](uint32_t methods) { return (methods & kAdaptiveDeinterlacing) != 0; };
    if (!isAdaptive(modes[Deinterlace]) || (user.IsSet(Deinterlace) && !isAdaptive(user[Deinterlace])))
        modes[Pulldown] = 0;
    ApplyPlatformRules(modes, gpu, hasDevice);
}

/// Finds the modes that the GPU's use cases have.
Status UseCaseEngine::UpdateSupportedModes(GpuDevice* device) {
    const GpuFacts gpu = adapter_.Quality().GetFacts(device);
    const FeatureModes user = ReadUserModes(adapter_.Quality().GetUserChoices());
    FeatureModes composed = selector_.GetSupportedModes(Paths::Pcom, /*wanted=*/{}, gpu);
    FeatureModes supported = selector_.GetSupportedModes(Paths::All, user, gpu);
    FinishOffered(composed, user, gpu, device != nullptr);
    FinishOffered(supported, user, gpu, device != nullptr);
    isPanelTold_ &= AreShownAlike(supported, supported_);
    pcomSupported_ = composed;
    supported_ = supported;
    return Status::Ok;
}

ModeSelector::Situation UseCaseEngine::SituationOf(GpuDevice& device, const GpuFacts& gpu,
                                                   const UserChoices& choices) const {
    return {.gpu = gpu,
            .choices = choices,
            .streams = streams_,
            .hasFullPower = adapter_.Computer().HasFullPower(),
            .hasNewPrograms = HasNewPrograms(),
            .frameRate = CadenceRateOf(device)};
}

/// Finds the modes of use cases that fit the present power and displays, and tells the control panel.
Status UseCaseEngine::UpdateAvailableModes(GpuDevice& device) {
    if (isModelDue_) FindUseCases(device);
    const GpuFacts gpu = adapter_.Quality().GetFacts(&device);
    const UserChoices choices = adapter_.Quality().GetUserChoices();
    const ModeSelector::Situation situation = SituationOf(device, gpu, choices);
    const FeatureModes user = ReadUserModes(choices);
    FeatureModes available = selector_.GetAvailableModes(Paths::All, user, situation);
    FeatureModes composed = selector_.GetAvailableModes(Paths::Pcom, user, situation);
    for (FeatureModes* const modes : {&available, &composed}) {
        FinishOffered(*modes, user, gpu);
        if (gpu.spansDisplays) (*modes)[LCDOverdrive] = 0;
    }
    const bool isChanged = !AreShownAlike(available, available_);
    available_ = available;
    pcomAvailable_ = composed;
    return TellPanel(device, isChanged);
}

/// The modes that the user and the application want for the shown streams. Without the user's permission,
/// which Direct3D 11 applications may need, that is only deinterlacing.
FeatureModes UseCaseEngine::WantedModes(const UserChoices& choices) const {
    const DecisionInputs& shown = shown_.inputs;
    FeatureModes wanted;
    if (needsPermission_ && !choices.direct3D11) {
        wanted.MarkAllSet();  // all are 0, so off
        wanted[Deinterlace] = DeinterlacingFor(shown.deinterlaceMode, choices);
    } else {
        // Composed frames' conversion is wanted even if the user turned it off. From 24 to 60 frames per
        // second, GPUs without `kGlobalMotion`, the user's mode, still convert with `kPlain`.
        wanted = ReadUserModes(choices);
        wanted[FrameRateConv] |= ConversionOf(shown.frameRateConversion);
    }
    if (shown.internetVideoMode != 0 && !choices.internetVideo) {
        wanted.Set(Deinterlace, DeintBit(DeintMode::Bob));
        for (const VqFeature feature : kOffOnInternet) wanted.Set(feature, 0);
    }
    if (shown.deinterlaceMode < wanted[Deinterlace]) wanted.Set(Deinterlace, shown.deinterlaceMode);
    return wanted;
}

/// Applies settings, the application's method of deinterlacing and platform rules to the modes that will run.
void UseCaseEngine::FinishCurrent(FeatureModes& modes, const FeatureModes& wanted, const GpuFacts& gpu) {
    ApplyModeOverrides(GetSettings(), wanted, modes);
    turnedOff_.Follow(modes);
    LimitDeinterlacing(modes, shown_.inputs);
    if (gpu.spansDisplays) modes[LCDOverdrive] = 0;
    ApplyPlatformRules(modes, gpu, /*hasDevice=*/true);
    turnedOff_.Follow(modes);
    if (shown_.source == Source::Direct3D11) CutForDx11(gpu.family, modes);
    turnedOff_.Follow(modes);
}

/// Whether features may run for the shown video. If they need the user's permission, `ChooseModes` tests that
/// later, as the video is deinterlaced even without it.
bool UseCaseEngine::IsProcessed() const {
    return (shown_.isProcessed || needsPermission_) &&
           GetSettings().GetValue(Setting::Cm_DisablePostProcessing) != 1;
}

/// Calculates the clocks in MHz that the main stream needs at least, with the bandwidth model. The use case
/// isn't enough for that: some have no clocks, few consider several displays, and a stream may have none.
EngineClocks UseCaseEngine::FindLeastClocks(GpuDevice& device, const GpuFacts& gpu) const {
    constexpr uint32_t kMHz = 1'000'000;
    const PictureDescription& video = shown_.inputs.main;
    BandwidthInputs inputs;
    inputs.memWidthPerChannel = gpu.memoryWidth;  // of all channels, which count as one below
    inputs.gpuEngines = std::max(gpu.computeUnits, 1u);
    inputs.srcFps = 60;  // the highest rate, as a change of the rate doesn't always lead to a new decision
    inputs.scanType = shown_.inputs.isInterlaced;
    inputs.srcWidth = inputs.srcOutWidth = video.width;
    inputs.srcHeight = inputs.srcOutHeight = video.height;
    inputs.srcPixelDepth = inputs.dstPixelDepth = 8;
    // Except for the channels, these only decide whether the stream fits, but the model refuses values of 0.
    inputs.memChannels = inputs.memSizeMB = inputs.memClockHz = inputs.gpuClockHz = 1;
    FillDisplayInputs(inputs, adapter_.Info(), device);
    constexpr int kBasicLevel = 1;  // deinterlacing, scaling and pulldown removal
    BandwidthTotals totals{};
    BandwidthModel(gpu.family, gpu.revision).RunModel(kBasicLevel, inputs, totals);
    const LevelClocks highest = gpu.highestClocks.value_or(LevelClocks{.engine = ~0u, .memory = ~0u});
    const auto limited = [](uint32_t hz, uint32_t limit) {
        return std::min(static_cast<uint32_t>(DivideUp(hz, kMHz)), limit / kClockUnitsPerMHz);
    };
    return {limited(totals.gpuClockRequestHz, highest.engine),
            limited(totals.memClockRequestHz, highest.memory)};
}

/// Raises the main stream's clocks in proportion to the area of all decoded videos, up to the GPU's highest.
EngineClocks UseCaseEngine::AddOtherVideos(EngineClocks clocks, const GpuFacts& gpu) const {
    uint64_t largest = 0, all = 0;
    for (const ActivityList::Stream& stream : streams_.Streams()) {
        const uint64_t area = stream.isActive ? uint64_t{stream.coded.width} * stream.coded.height : 0;
        largest = std::max(largest, area);
        all += area;
    }
    if (all == largest) return clocks;
    const auto scale = [&](uint32_t& clock, uint32_t highest) {
        const uint64_t limit = std::max(clock, highest / kClockUnitsPerMHz);
        clock = static_cast<uint32_t>(std::min(clock * all / largest, limit));
    };
    const LevelClocks highest = gpu.highestClocks.value_or(LevelClocks{});
    scale(clocks.engine, highest.engine);
    scale(clocks.memory, highest.memory);
    return clocks;
}

/// The clocks in MHz for all videos, if the use case of the shown one needs `own`.
EngineClocks UseCaseEngine::FindClocks(GpuDevice& device, const GpuFacts& gpu,
                                       const EngineClocks& own) const {
    const EngineClocks least = FindLeastClocks(device, gpu);
    return AddOtherVideos({std::max(own.engine, least.engine), std::max(own.memory, least.memory)}, gpu);
}

/// Chooses the use case for the shown streams, and returns the modes that are left of it after all rules.
/// Stores the clocks that it needs. Returns no modes if the video is shown without improvements.
FeatureModes UseCaseEngine::ChooseModes(GpuDevice& device) {
    turnedOff_.Restart();
    if (!IsProcessed()) {
        turnedOff_.Follow({});
        needed_ = {};
        return {};
    }
    if (shown_.isBypassed || IsVideoQualityForbidden(adapter_) || !isShownKnown_) {
        turnedOff_.Follow({});
        return {};
    }

    const GpuFacts gpu = adapter_.Quality().GetFacts(&device);
    const UserChoices choices = adapter_.Quality().GetUserChoices();
    const ModeSelector::Situation situation = SituationOf(device, gpu, choices);
    FeatureModes wanted = WantedModes(choices);
    turnedOff_.Follow(wanted);
    ModeSelector::Choice choice = selector_.ChooseCurrentModes(wanted, shown_.inputs, situation);
    turnedOff_.Follow(choice.modes);
    // Without the user's permission, the video is only deinterlaced, which needs no clocks.
    const bool isAllowed = IsVideoQualityAllowed();
    needed_ = isAllowed ? FindClocks(device, gpu, choice.clocks.value_or(EngineClocks{})) : EngineClocks{};

    FeatureModes modes = choice.modes;
    // While these GPUs convert the frame rate, the simplest detail enhancement replaces super resolution.
    if ((class_ == 50 || class_ == 51) && modes[FrameRateConv] != 0 && wanted[SuperRes] != 0) {
        wanted.Unset(SuperRes);
        wanted.Set(DetailEnhance, DetailModes::kDrawn);
        modes[DetailEnhance] = std::min(modes[DetailEnhance], uint32_t{DetailModes::kDrawn});
    }
    // The older stabilisation is only in use cases for progressive streams, but works after deinterlacing.
    if (StabilizationOf(class_) == Stabilization::Older && shown_.inputs.isInterlaced) {
        DecisionInputs progressive = shown_.inputs;
        progressive.isInterlaced = false;
        progressive.deinterlaceMode = 0;
        modes[CameraShake] = selector_.ChooseCurrentModes(wanted, progressive, situation).modes[CameraShake];
    }

    // "Holistic" adaptation: other features adapt to the picture's content.
    const bool isHolistic = modes.IsSet(HolisticAdapt) && modes[HolisticAdapt] != 0;
    holisticOptions_ = OverrideOf(GetSettings(), Setting::CmMode_HolisticAdaptOptions)
                           .value_or(isHolistic ? choices.holisticOptions : 0);

    FinishCurrent(modes, wanted, gpu);
    if (isAllowed) return modes;
    FeatureModes onlyDeinterlaced;
    onlyDeinterlaced.Set(Deinterlace, modes[Deinterlace]);
    turnedOff_.Follow(onlyDeinterlaced);
    return onlyDeinterlaced;
}

Status UseCaseEngine::UpdateCurrentModes(GpuDevice& device) {
    current_ = ChooseModes(device);
    return Status::Ok;
}

/// Collects what a state report contains.
SystemState UseCaseEngine::DescribeState(GpuDevice& device) const {
    const GpuFacts gpu = adapter_.Quality().GetFacts(&device);
    const UserChoices choices = adapter_.Panel().GetUserChoices();
    SystemState state{.shown = shown_.inputs,
                      .streams = streams_.Streams(),
                      .source = static_cast<uint32_t>(shown_.source),
                      .modelVersion = selector_.HasModel() ? 2u : 1u,
                      .blits = blits_,
                      .heatPaceEvents = heatPaceEvents_,
                      .underlayState = underlayState_,
                      .requested = clocks_.Granted(),
                      .supported = supported_,
                      .pcomSupported = pcomSupported_,
                      .available = available_,
                      .pcomAvailable = pcomAvailable_,
                      .current = current_,
                      .wanted = ReadUserModes(choices),
                      .useCase = selector_.DescribeMode(current_.useCaseNumber)};
    state.otherSupported = selector_.GetSupportedModes(Paths::Others, state.wanted, gpu);
    state.otherAvailable =
        selector_.GetAvailableModes(Paths::Others, state.wanted, SituationOf(device, gpu, choices));
    FinishOffered(state.otherSupported, state.wanted, gpu);
    FinishOffered(state.otherAvailable, state.wanted, gpu);
    return state;
}

/// Whether decoded pictures may be shown without a blit. Only video conferences do that.
bool UseCaseEngine::UpdateDecodeModes(GpuDevice& device) {
    isVideoConference_ |= device.Get<AppDetector>().IsLyncHost();
    return isVideoConference_;
}

}  // namespace mmd
