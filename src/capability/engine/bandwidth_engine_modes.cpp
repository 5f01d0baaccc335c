// How the `BandwidthEngine` finds the modes (bit masks, 0 is off) in which video features run, and the clocks
// that they need. The `BandwidthModel` calculates the highest feature level that fits: 0 only deinterlaces, 1
// and 2 also scale and remove pulldown, 3 and 5 also stabilise, and those from 4 on enhance the picture.

#include <algorithm>
#include <numeric>

#include "capability/engine/activity_list.h"
#include "capability/engine/bandwidth_engine.h"
#include "capability/engine/deinterlacing.h"
#include "capability/engine/display_load.h"
#include "capability/engine/mode_overrides.h"
#include "capability/engine/vq_feature_rules.h"
#include "capability/quality_manager.h"
#include "module/adapter_core.h"
#include "power/computer_state.h"
#include "power/decode_power_queue.h"
#include "services/debug_print.h"
#include "services/setting_overrides.h"
#include "services/settings.h"

namespace mmd {
namespace {

using enum VqFeature;

/// The width of a single line with this area, which stands for several streams: the model only needs areas.
uint32_t LineOf(float pixels) {
    constexpr float kMost = 1u << 31;
    return pixels > 0 ? static_cast<uint32_t>(std::min(pixels, kMost)) : 0;
}

float PixelsIn(const PictureDescription& picture) {
    return static_cast<float>(uint64_t{picture.width} * picture.height);
}

/// Adds all simpler methods of deinterlacing to a single one, as a GPU that supports it supports these, too.
void NormalizeDeinterlace(FeatureModes& modes) {
    if (const uint32_t mask = DeinterlacingUpTo(modes[Deinterlace])) modes[Deinterlace] = mask;
}

/// Describes an 8-bit video that the decoder doesn't scale.
void SetSource(BandwidthInputs& inputs, uint32_t width, uint32_t height) {
    inputs.srcWidth = inputs.srcOutWidth = width;
    inputs.srcHeight = inputs.srcOutHeight = height;
    inputs.srcPixelDepth = inputs.dstPixelDepth = 8;
}

// Values of `BandwidthInputs::decodeOutputFormat`.
constexpr uint32_t kConvertedOutput = 2;  // YUY2
constexpr uint32_t kTenBitOutput = 1;

/// The modes of each feature level. Levels 1 and 2 run the same features, and so do levels 6 and 7: these
/// only differ in the videos for which the bandwidth model chooses them.
constexpr ModeRow kLevelModes[] = {
    // Level 0 to 7.
    {{1, 4, 4, 4, 4, 4, 8, 8}, Deinterlace},  // bits of `DeintMode`: `Bob`, `MA2`, `EdgeAdaptive`
    {{0, 1, 1, 1, 1, 1, 1, 1}, Scaling},
    {{0, 1, 1, 1, 1, 1, 1, 1}, Pulldown},
    {{0, 0, 0, 2, 0, 2, 0, 0}, CameraShake},      // `ShakeModes::kNewer`
    {{0, 0, 0, 2, 2, 2, 2, 2}, DemoMode},         // `DemoModes::kHalf`
    {{0, 0, 0, 0, 4, 4, 1, 1}, Denoise},          // `kCombined`, `kPlain`
    {{0, 0, 0, 0, 4, 4, 2, 2}, DynamicContrast},  // `kCombined`, `kByCurve`
    {{0, 0, 0, 0, 16, 16, 2, 2}, DetailEnhance},  // `kCombined`, `kByKernels`
    {{0, 0, 0, 0, 1, 1, 1, 1}, StaticGamma},
    {{0, 0, 0, 0, 0, 0, 2, 2}, FrameRateConv},  // `kGlobalMotion`
};
constexpr int kHighestLevel = 7;

void AddLevel(FeatureModes& modes, int level) {
    for (const ModeRow& row : kLevelModes) modes[row.feature] |= row.modes[static_cast<size_t>(level)];
}

/// The modes that a feature level of the bandwidth model runs.
FeatureModes FeaturesOfLevel(int level) {
    FeatureModes modes;
    if (level >= 0 && level <= kHighestLevel) AddLevel(modes, level);
    return modes;
}

/// The modes of this level and all lower ones together. None for a negative level.
FeatureModes FeaturesUpToLevel(int level) {
    FeatureModes modes;
    for (int i = 0; i <= std::min(level, kHighestLevel); ++i) AddLevel(modes, i);
    return modes;
}

}  // namespace

FeatureModes BandwidthEngine::ReadUserModes(const UserChoices& choices) const {
    FeatureModes modes = ModesOf(choices);  // which has no stabilisation, as that depends on the GPU
    modes.Set(CameraShake, choices.cameraShakeLevel ? uint32_t{ShakeModes::kNewer} : 0);
    return modes;
}

/// Finds the supported modes: those of all feature levels up to the GPU's highest one.
Status BandwidthEngine::UpdateSupportedModes(GpuDevice*) {
    DebugPrint("Enter UpdateSupportedModes\n");
    supported_ = FeaturesUpToLevel(model_.GetNativeMaxLevel());
    supported_[YUY2ToNV12] = 1;
    ApplyLevelOverrides(GetSettings(), supported_);
    NormalizeDeinterlace(supported_);
    supported_.MarkAllSet();
    pcomSupported_ = supported_;
    pcomSupported_.pcomLimits = {.width = 8192, .height = 8192, .depth = 32, .frameRate = 60};
    DebugPrint("Exit UpdateSupportedModes\n\n");
    return Status::Ok;
}

/// Whether the power scheme limits video quality, and the user hasn't overruled that in the control panel.
bool BandwidthEngine::IsLimitedByPowerScheme() const {
    constexpr uint32_t kFullQuality = 3;  // the power scheme's levels 1 and 2 save power
    return adapter_.Computer().PlaybackLevel() < kFullQuality &&
           adapter_.Quality().GetUserChoices().batteryMode != UserChoices::BatteryMode::All;
}

/// Finds the modes of frames that kernels compose ("PCOM"), which cost more than others.
void BandwidthEngine::UpdatePcomAvailableModes(BandwidthInputs inputs) {
    DebugPrint("+++Enter PCOM calculations (UpdateAvailableModes)\n");
    inputs.usePcom = 1;
    BandwidthTotals totals;
    if (const int level = model_.FindBestLevel(inputs, totals).level; level != pcomAvailableLevel_) {
        pcomAvailableLevel_ = level;
        pcomAvailable_ = FeaturesUpToLevel(level);
        ApplyLevelOverrides(GetSettings(), pcomAvailable_);
    }
    DebugPrint("+++Exit PCOM calculations (UpdateAvailableModes)\n");
}

/// Finds the highest level for frames that shaders draw, with or without stabilisation ("SV" in debug texts).
int BandwidthEngine::FindAvailableLevel(const BandwidthInputs& inputs) {
    BandwidthTotals totals;
    DebugPrint("+++Enter PCOM calculations (UpdateAvailableModes)\n");  // says "PCOM" here, too
    int level = model_.FindBestLevel(inputs, totals).level;
    DebugPrint("+++Exit PCOM calculations (UpdateAvailableModes)\n");
    DebugPrint("+++Enter SV calculations (UpdateAvailableModes)\n");
    BestLevel stabilized = model_.FindBestSvLevel(inputs, totals);
    DebugPrint("+++Exit SV calculations (UpdateAvailableModes)\n");
    if (IsLimitedByPowerScheme()) {
        // The highest levels that don't enhance the picture: without and with stabilisation.
        level = std::min(level, 1);
        stabilized.level = std::min(stabilized.level, 3);
    }
    return stabilized.passed ? std::max(level, stabilized.level) : level;
}

/// Finds the modes that the control panel offers: those that could run now for a small progressive video.
Status BandwidthEngine::UpdateAvailableModes(GpuDevice& device) {
    DebugPrint("Enter UpdateAvailableModes\n");
    if (inputs_.gpuClockHz == 0) RefreshSystemInfo(device);

    BandwidthInputs inputs = inputs_;
    SetSource(inputs, 720, 480);
    inputs.srcFps = 30;
    inputs.scanType = 0;  // progressive
    inputs.decodeOutputFormat = shown_.inputs.main.format == SurfaceFormat::YUY2 ? kConvertedOutput : 0;
    inputs.restrictLevels = inputs.forceLevel2 = inputs.usePcom = inputs.multipleStream = 0;
    FillDisplayInputs(inputs, adapter_.Info(), device);
    model_.ClearMaxLevelOverride();
    UpdatePcomAvailableModes(inputs);
    const int level = FindAvailableLevel(inputs);

    bool hasChanged = level != availableLevel_;
    if (hasChanged) {
        availableLevel_ = level;
        available_ = FeaturesUpToLevel(level);
    }
    hasChanged |= ApplyLevelOverrides(GetSettings(), available_);
    NormalizeDeinterlace(available_);
    const Status status = TellPanel(device, hasChanged);
    DebugPrint("Exit UpdateAvailableModes\n\n");
    return status;
}

/// The highest level that may run. That is 1 (basic features) for bypassed videos, and if the user, the power
/// scheme or a setting doesn't allow more. Another setting replaces all that.
int BandwidthEngine::FindLevelCap() const {
    const Settings& settings = GetSettings();
    const auto forced = OverrideOf(settings, Setting::RIR_supportedFeatureLevelOverride);
    if (forced) return static_cast<int>(*forced);
    const bool isRestricted = !IsVideoQualityAllowed() || IsLimitedByPowerScheme() ||
                              settings.GetValue(Setting::Cm_DisablePostProcessing) == 1;
    return isRestricted ? std::min(model_.GetNativeMaxLevel(), 1) : model_.GetNativeMaxLevel();
}

/// Finds the highest level for the shown streams, turns off the features that the user or the settings don't
/// want, and stores the clocks that the level needs.
Status BandwidthEngine::UpdateCurrentModes(GpuDevice& device) {
    DebugPrint("Enter UpdateCurrentModes\n");
    current_ = {};
    turnedOff_.Restart();
    const DecisionInputs& shown = shown_.inputs;
    if (shown.main.width == 0 || shown.main.height == 0) {
        DebugPrint(
            "Bailing out of UpdateCurrentModes(), invalid source stream info with width or height = 0.\n");
        DebugPrint("Exit UpdateCurrentModes\n\n");
        return Status::Ok;
    }
    const UserChoices choices = adapter_.Quality().GetUserChoices();
    const FeatureModes user = ReadUserModes(choices);
    const int cap = FindLevelCap();
    turnedOff_.Follow(FeaturesUpToLevel(cap));
    model_.SetMaxLevelOverride(cap);
    FillDisplayInputs(inputs_, adapter_.Info(), device);

    BandwidthTotals totals;
    const BestLevel best = FindCurrentLevel(device, user[CameraShake] != 0, totals);
    current_ = FeaturesOfLevel(best.level);
    turnedOff_.Follow(current_);
    // At levels 4 and 5, a single large program does these three, but not for interlaced videos.
    if (shown.isInterlaced && (best.level == 4 || best.level == 5)) {
        current_[Denoise] = DenoiseModes::kPlain;
        current_[DetailEnhance] = DetailModes::kDrawn;
        current_[DynamicContrast] = ContrastModes::kByCurve;
    }
    ApplyUserModes(choices, user);
    ApplyRunningOverrides(GetSettings(), choices, user, current_);
    turnedOff_.Follow(current_);
    current_.suitability = best.passed;
    current_.MarkAllSet();
    if (current_[CameraShake] != 0) AddFadingVideos(totals);
    StoreNeededClocks(totals);
    if (GetSettings().IsOn(Setting::RIR_ExportEnable)) {
        WriteSystemCsv(gpu_.family, gpu_.revision, adapter_.Info().Hardware().pciRevision, inputs_);
    }
    DebugPrint("Exit UpdateCurrentModes\n\n");
    return Status::Ok;
}

/// Finds the highest level that fits for all videos on the screen. Prefers a level with stabilisation if the
/// user wants that, only one video is shown, and none is protected. `totals` gets the clocks that it needs.
BestLevel BandwidthEngine::FindCurrentLevel(GpuDevice& device, bool wantsStabilization,
                                            BandwidthTotals& totals) {
    inputs_.restrictLevels = shown_.restrictsLevels;
    inputs_.forceLevel2 = shown_.forcesLevel2;
    FillSource(device);
    const float otherStreams = AreaOfOtherStreams(), otherVideos = AreaOfOtherVideos(otherStreams);
    if (otherStreams > 0 || otherVideos > 0) AddOtherVideos(otherStreams, otherVideos, totals);
    // Subtitles and fades don't end stabilisation: it zooms the video, whose size would jump at their
    // beginning and end.
    const bool isOnlyVideo = otherVideos <= 0 && (otherStreams <= 0 || !HasOtherVideos());
    if (isOnlyVideo && wantsStabilization && !shown_.isProtected) {
        const BestLevel stabilized = model_.FindBestSvLevel(inputs_, totals);
        if (stabilized.passed) return stabilized;
    }
    return model_.FindBestLevel(inputs_, totals);
}

/// The area of the blit's streams except the main one. With Direct3D 9, only composed frames report it.
float BandwidthEngine::AreaOfOtherStreams() const {
    const DecisionInputs& shown = shown_.inputs;
    if (source_ != Source::Direct3D11) return shown.substreamArea;
    return std::accumulate(shown.others.begin(), shown.others.end(), 0.0f,
                           [](float area, const auto& picture) { return area + PixelsIn(picture); });
}

/// Whether the blit shows videos besides the main one and what fades into that.
bool BandwidthEngine::HasOtherVideos() const {
    const DecisionInputs& shown = shown_.inputs;
    return source_ == Source::Direct3D11 ? shown.hasOtherVideos : shown.streamCount > 1;
}

/// The area of the videos that other blits show: of all active decode streams, less the area of this blit's.
float BandwidthEngine::AreaOfOtherVideos(float otherStreams) const {
    if (streams_.CountActive() < 2) return 0;
    float decoded = 0;
    for (const ActivityList::Stream& stream : streams_.Streams())
        if (stream.isActive) decoded += PixelsIn(stream.coded);
    return std::max(decoded - PixelsIn(shown_.inputs.main) - otherStreams, 0.0f);
}

/// Prepares the model's inputs for more than one video. What the blit's other streams need goes into
/// `totals`, to which the model then adds what the main stream needs (`multipleStream`). They run without
/// features, at level 0. Videos of other blits run the same features as the main one, which gets their area.
void BandwidthEngine::AddOtherVideos(float otherStreams, float otherVideos, BandwidthTotals& totals) {
    const bool allowsAnyLevel = model_.GetMaxLevel() >= 0 || inputs_.forceLevel;  // a setting may allow none
    if (otherStreams > 0 && allowsAnyLevel) {
        BandwidthInputs others = inputs_;
        SetSource(others, LineOf(otherStreams), /*height=*/1);
        others.decodeOutputFormat = 0;
        model_.RunModel(/*level=*/0, others, totals);
        inputs_.multipleStream = 1;
    }
    const DecisionInputs& shown = shown_.inputs;
    const float main = shown.usesPcom ? shown.mainArea : PixelsIn(shown.main);
    inputs_.srcWidth = inputs_.srcOutWidth = LineOf(main + otherVideos);  // only the area matters
    inputs_.srcHeight = inputs_.srcOutHeight = 1;
}

/// Adds the clocks that it takes to stabilise what fades into the main video, which `AddOtherVideos` counts
/// without features. The level is chosen before, or the main video could lose features during a fade.
void BandwidthEngine::AddFadingVideos(BandwidthTotals& totals) const {
    if (shown_.inputs.fadingArea <= 0) return;
    BandwidthInputs fading = inputs_;
    SetSource(fading, LineOf(shown_.inputs.fadingArea), /*height=*/1);
    fading.multipleStream = 0;
    BandwidthTotals plain, stabilized;  // level 3 is level 1 with stabilisation
    model_.RunModel(/*level=*/1, fading, plain);
    model_.RunModel(/*level=*/3, fading, stabilized);
    const auto add = [](uint32_t& clock, uint32_t more) { clock += std::min(more, UINT32_MAX - clock); };
    add(totals.gpuClockRequestHz, stabilized.gpuClockRequestHz - plain.gpuClockRequestHz);
    add(totals.memClockRequestHz, stabilized.memClockRequestHz - plain.memClockRequestHz);
}

/// The frame rate for the model. Interlaced videos have 60 fields per second.
uint32_t BandwidthEngine::SourceRateOf(GpuDevice& device) const {
    if (const uint32_t forced = GetSettings().GetValue(Setting::RIR_FREOverride)) return forced;
    return shown_.inputs.isInterlaced ? 60 : CadenceRateOf(device);
}

/// Describes the main stream to the model. Its depth and the size to which the decoder scales it come from
/// the newest decode stream, as blits don't say which stream they show.
void BandwidthEngine::FillSource(GpuDevice& device) {
    const DecisionInputs& shown = shown_.inputs;
    inputs_.multipleStream = 0;
    inputs_.scanType = shown.isInterlaced;
    inputs_.usePcom = shown.usesPcom;
    inputs_.srcFps = SourceRateOf(device);
    SetSource(inputs_, shown.main.width, shown.main.height);
    inputs_.decodeOutputFormat = shown.main.format == SurfaceFormat::YUY2 ? kConvertedOutput : 0;

    const std::vector<ActivityList::Stream> streams = streams_.Streams();
    if (shown.usesPcom || streams.empty()) return;
    const ActivityList::Stream& stream = streams.front();
    if (stream.coded.format == SurfaceFormat::P010) {
        inputs_.srcPixelDepth = 10;
        if (stream.output.format == SurfaceFormat::P010) {
            inputs_.dstPixelDepth = 10;
            inputs_.decodeOutputFormat = kTenBitOutput;
        }
    }
    inputs_.srcOutWidth = stream.output.width;
    inputs_.srcOutHeight = stream.output.height;
}

/// Turns off what the user doesn't want, and notes which improvements are left. `user`: `choices` as modes.
void BandwidthEngine::ApplyUserModes(const UserChoices& choices, const FeatureModes& user) {
    current_[TrueWhite] &= user[TrueWhite];
    for (const VqFeature feature : {BlueStretch, ColorStretch, ColorVibrance, ColorRange, FleshtoneEnhance,
                                    StaticGamma, ComprArtifRemov, DeBlock, FalseContour, MosquitoNR, Denoise,
                                    DetailEnhance, DynamicContrast, CameraShake, DemoMode, FrameRateConv}) {
        current_[feature] &= user[feature];
        current_.improvements |= current_[feature];
    }
    current_[Pulldown] &= user[Pulldown];
    if (!choices.isDeinterlaceAutomatic)
        current_[Deinterlace] = std::min(current_[Deinterlace], user[Deinterlace]);
    if (!shown_.inputs.isInterlaced) current_[Deinterlace] = 0;
}

/// Stores the calculated clocks, in units of 10 kHz: not above the GPU's own, nor below what decoding needs.
void BandwidthEngine::StoreNeededClocks(const BandwidthTotals& totals) {
    const auto unitsOf = [](uint32_t hz) { return static_cast<uint32_t>((uint64_t{hz} + 5000) / 10000); };
    const PictureDescription& main = shown_.inputs.main;
    needed_ = {.engine = unitsOf(std::min(totals.gpuClockRequestHz, inputs_.gpuClockHz)),
               .memory = unitsOf(std::min(totals.memClockRequestHz, inputs_.memClockHz)),
               .load = main.width * main.height};
    DebugPrint("sclk_wllib: %u\n", needed_.engine);
    DebugPrint("mclk_wllib: %u\n", needed_.memory);
    if (needed_.engine != 0 && needed_.memory != 0) needed_ = RaiseForDecoding(needed_);
}

/// Requests the stored clocks from the driver's power library ("WLLIB" in debug texts), if there are video
/// processors to need them. The newest GPUs adapt their clocks automatically.
void BandwidthEngine::RequestClocks(GpuDevice& device) {
    const uint32_t family = adapter_.Info().GetFamilyId(), revision = adapter_.Info().GetRevisionId();
    const bool adaptsClocks = family >= 143 || (family == 142 && revision >= 145 && revision <= 254);
    if (needed_.engine == 0 || needed_.memory == 0) {
        DebugPrint("sclk_wllib or mclk_wllib == 0. SKIPPED request to WLLIB.\n");
        return;
    }
    if (GetSettings().IsOn(Setting::RIR_DisableWLLIBReq) || adaptsClocks || videoProcessors_ == 0) {
        // The text only names the first of the three reasons.
        DebugPrint("Reg key to disable RIR clock requests enabled. SKIPPED request to WLLIB.\n");
        return;
    }
    const Status status = clocks_.HoldToShow(device, processor_, needed_);
    DebugPrint("Made request to WLLIB.\n");
    DebugPrint("WLLIB Result: %d\n", static_cast<int>(status));
}

}  // namespace mmd
