// How the `BandwidthEngine` finds the modes (bit masks, 0 is off) in which video features run, and clocks.
// The `BandwidthModel` calculates the highest level, a fixed set of features, for these streams and displays.

#include <algorithm>
#include <numeric>

#include "capability/engine/activity_list.h"
#include "capability/engine/bandwidth_engine.h"
#include "capability/engine/bandwidth_overrides.h"
#include "capability/engine/deinterlacing.h"
#include "capability/engine/display_load.h"
#include "capability/engine/level_features.h"
#include "capability/engine/shown_streams.h"
#include "capability/engine/system_csv.h"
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

/// Converts the area of several streams to the width of a picture with one line: the model only needs areas.
uint32_t LineOf(float pixels) {
    constexpr float kMost = 1u << 31;
    return pixels > 0 ? static_cast<uint32_t>(std::min(pixels, kMost)) : 0;
}

float PixelsIn(const PictureDescription& picture) {
    return static_cast<float>(uint64_t{picture.width} * picture.height);
}

/// Adds all simpler methods of deinterlacing, as a GPU that supports one also supports these.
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

}  // namespace

FeatureModes BandwidthEngine::ReadUserModes(const UserChoices& choices) const {
    FeatureModes modes = ModesOf(choices);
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
    constexpr uint32_t kVideoQuality = 3;
    return adapter_.Computer().PlaybackLevel() < kVideoQuality &&
           adapter_.Quality().GetUserChoices().batteryMode != UserChoices::BatteryMode::All;
}

/// Finds the modes that could run for a small progressive video with the present clocks and displays, for the
/// control panel. Frames that kernels compose cost more, and have modes of their own.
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

    DebugPrint("+++Enter PCOM calculations (UpdateAvailableModes)\n");
    BandwidthInputs composed = inputs;
    composed.usePcom = 1;
    BandwidthTotals totals;
    if (const int level = model_.FindBestLevel(composed, totals).level; level != pcomAvailableLevel_) {
        pcomAvailableLevel_ = level;
        pcomAvailable_ = FeaturesUpToLevel(level);
        ApplyLevelOverrides(GetSettings(), pcomAvailable_);
    }
    DebugPrint("+++Exit PCOM calculations (UpdateAvailableModes)\n");

    totals = {};
    DebugPrint("+++Enter PCOM calculations (UpdateAvailableModes)\n");  // says "PCOM" here, too
    int level = model_.FindBestLevel(inputs, totals).level;
    DebugPrint("+++Exit PCOM calculations (UpdateAvailableModes)\n");
    DebugPrint("+++Enter SV calculations (UpdateAvailableModes)\n");
    BestLevel stabilized = model_.FindBestSvLevel(inputs, totals);  // "SV": with stabilisation
    DebugPrint("+++Exit SV calculations (UpdateAvailableModes)\n");
    if (IsLimitedByPowerScheme()) {
        // Allows deinterlacing, scaling and pulldown removal: level 1, or level 3 with stabilisation.
        level = std::min(level, 1);
        stabilized.level = std::min(stabilized.level, 3);
    }
    if (stabilized.passed) level = std::max(level, stabilized.level);

    bool hasChanged = level != availableLevel_;
    if (hasChanged) {
        availableLevel_ = level;
        available_ = FeaturesUpToLevel(level);
    }
    hasChanged |= ApplyLevelOverrides(GetSettings(), available_);
    NormalizeDeinterlace(available_);
    const Status status = TellPanel(listener_, device, hasChanged);
    DebugPrint("Exit UpdateAvailableModes\n\n");
    return status;
}

/// The highest feature level that may run: only 1 if permission, power or a setting doesn't allow more.
int BandwidthEngine::FindLevelCap() const {
    const Settings& settings = GetSettings();
    const auto forced = OverrideOf(settings, Setting::RIR_supportedFeatureLevelOverride);
    if (forced) return static_cast<int>(*forced);
    const bool isRestricted = !IsVideoQualityAllowed() || IsLimitedByPowerScheme() ||
                              settings.GetValue(Setting::Cm_DisablePostProcessing) == 1;
    return isRestricted ? std::min(model_.GetNativeMaxLevel(), 1) : model_.GetNativeMaxLevel();
}

/// Finds the highest level for the shown streams, removes unwanted features, and stores the level's clocks.
Status BandwidthEngine::UpdateCurrentModes(GpuDevice& device) {
    DebugPrint("Enter UpdateCurrentModes\n");
    current_ = {};
    const DecisionInputs& shown = shown_.inputs;
    if (shown.main.width == 0 || shown.main.height == 0) {
        DebugPrint(
            "Bailing out of UpdateCurrentModes(), invalid source stream info with width or height = 0.\n");
        DebugPrint("Exit UpdateCurrentModes\n\n");
        return Status::Ok;
    }
    const UserChoices choices = adapter_.Quality().GetUserChoices();
    const FeatureModes user = ReadUserModes(choices);
    model_.SetMaxLevelOverride(FindLevelCap());
    FillDisplayInputs(inputs_, adapter_.Info(), device);

    BandwidthTotals totals;
    const BestLevel best = FindCurrentLevel(device, user[CameraShake] != 0, totals);
    current_ = FeaturesOfLevel(best.level);
    // Interlaced videos don't use the large program of these levels, but simpler modes.
    if (shown.isInterlaced && (best.level == 4 || best.level == 5)) {
        current_[Denoise] = current_[DetailEnhance] = 1;  // `kPlain` and `kDrawn`
        current_[DynamicContrast] = 2;                    // `kByCurve`
    }
    ApplyUserModes(choices, user);
    ApplyRunningOverrides(GetSettings(), choices, user, current_);
    current_.usable = best.passed;
    current_.MarkAllSet();
    StoreNeededClocks(totals);
    if (GetSettings().IsOn(Setting::RIR_ExportEnable)) {
        WriteSystemCsv(gpu_.family, gpu_.revision, adapter_.Info().Hardware().pciRevision, inputs_);
    }
    DebugPrint("Exit UpdateCurrentModes\n\n");
    return Status::Ok;
}

/// Finds the highest level for all streams, stabilised if wanted and possible. `totals` gets what they need.
BestLevel BandwidthEngine::FindCurrentLevel(GpuDevice& device, bool wantsStabilization,
                                            BandwidthTotals& totals) {
    inputs_.restrictLevels = shown_.restrictsLevels;
    inputs_.forceLevel2 = shown_.forcesLevel2;
    FillSource(device);
    const float otherStreams = AreaOfOtherStreams(), otherVideos = AreaOfOtherVideos(otherStreams);
    if (otherStreams > 0 || otherVideos > 0) AddOtherVideos(otherStreams, otherVideos, totals);
    // Graphics layers don't end stabilisation: it zooms the video, which would jump with each subtitle.
    const bool isOnlyVideo = otherVideos <= 0 && (otherStreams <= 0 || AreOtherStreamsGraphics());
    if (isOnlyVideo && wantsStabilization && !shown_.isProtected) {
        const BestLevel stabilized = model_.FindBestSvLevel(inputs_, totals);
        if (stabilized.passed) return stabilized;
    }
    return model_.FindBestLevel(inputs_, totals);
}

/// The area of all streams of the blit except the main one, in pixels.
float BandwidthEngine::AreaOfOtherStreams() const {
    const DecisionInputs& shown = shown_.inputs;
    if (source_ != Source::Direct3D11) return shown.substreamArea;
    return std::accumulate(shown.others.begin(), shown.others.end(), 0.0f,
                           [](float area, const auto& picture) { return area + PixelsIn(picture); });
}

/// Whether the main stream is the only video of the blit. Others are subtitles or menus, in RGB.
bool BandwidthEngine::AreOtherStreamsGraphics() const {
    const DecisionInputs& shown = shown_.inputs;
    if (source_ != Source::Direct3D11) return shown.streamField <= 1;  // the number of videos
    return std::ranges::none_of(shown.others, [](const PictureDescription& picture) {
        return PixelsIn(picture) > 0 && IsYuv(picture.format);
    });
}

/// The pixels of videos that other blits show: those of all active decode streams but not of this blit's.
float BandwidthEngine::AreaOfOtherVideos(float otherStreams) const {
    if (streams_.CountActive() < 2) return 0;
    float decoded = 0;
    for (const ActivityList::Stream& stream : streams_.Streams())
        if (stream.isActive) decoded += PixelsIn(stream.coded);
    return std::max(decoded - PixelsIn(shown_.inputs.main) - otherStreams, 0.0f);
}

/// Adds the other streams and videos to what the model calculates for the main one. The blit's other streams
/// run without features (level 0), and their needs go into `totals` first. Videos of other blits run the same
/// features as the main one, so their area is added to its area.
void BandwidthEngine::AddOtherVideos(float otherStreams, float otherVideos, BandwidthTotals& totals) {
    if (otherStreams > 0 && (model_.GetMaxLevel() >= 0 || inputs_.forceLevel)) {
        BandwidthInputs small = inputs_;
        SetSource(small, LineOf(otherStreams), /*height=*/1);
        small.decodeOutputFormat = 0;
        model_.RunModel(/*level=*/0, small, totals);
        inputs_.multipleStream = 1;
    }
    const DecisionInputs& shown = shown_.inputs;
    const float main = shown.usesPcom ? shown.mainArea : PixelsIn(shown.main);
    inputs_.srcWidth = inputs_.srcOutWidth = LineOf(main + otherVideos);
    inputs_.srcHeight = inputs_.srcOutHeight = 1;
}

/// The frame rate for the model. Interlaced videos have 60 fields per second.
uint32_t BandwidthEngine::SourceRateOf(GpuDevice& device) const {
    if (const uint32_t forced = GetSettings().GetValue(Setting::RIR_FREOverride)) return forced;
    return shown_.inputs.isInterlaced ? 60 : CadenceRateOf(device);
}

/// Describes the main stream. Ten bits or scaled output of the newest decode stream count for it, too.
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

/// Turns off what the user doesn't want. `user` holds the user's choices as modes.
void BandwidthEngine::ApplyUserModes(const UserChoices& choices, const FeatureModes& user) {
    current_[TrueWhite] &= user[TrueWhite];
    for (const VqFeature feature : {BlueStretch, ColorStretch, ColorVibrance, ColorRange, FleshtoneEnhance,
                                    StaticGamma, ComprArtifRemov, DeBlock, FalseContour, MosquitoNR, Denoise,
                                    DetailEnhance, DynamicContrast, CameraShake, DemoMode, FrameRateConv}) {
        current_[feature] &= user[feature];
        current_.activeMask |= current_[feature];
    }
    current_[Pulldown] &= user[Pulldown];
    if (!choices.isDeinterlaceAutomatic)
        current_[Deinterlace] = std::min(current_[Deinterlace], user[Deinterlace]);
    if (!shown_.inputs.isInterlaced) current_[Deinterlace] = 0;
}

/// Stores the clocks that the model has found, no higher than the GPU can run, in units of 10 kHz.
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

/// Requests clocks from the driver's power library ("WLLIB" in debug texts) if there are video processors
/// (`holders_`). The newest GPUs adapt theirs automatically.
void BandwidthEngine::RequestClocks(GpuDevice& device) {
    const uint32_t family = adapter_.Info().GetFamilyId();
    const uint32_t revision = adapter_.Info().GetRevisionId();
    const bool isNewest = family >= 143 || (family == 142 && revision >= 145 && revision <= 254);
    if (needed_.engine == 0 || needed_.memory == 0) {
        DebugPrint("sclk_wllib or mclk_wllib == 0. SKIPPED request to WLLIB.\n");
        return;
    }
    if (GetSettings().IsOn(Setting::RIR_DisableWLLIBReq) || isNewest || holders_ == 0) {
        DebugPrint("Reg key to disable RIR clock requests enabled. SKIPPED request to WLLIB.\n");
        return;
    }
    const Status status = clocks_.HoldToShow(device, processor_, needed_);
    DebugPrint("Made request to WLLIB.\n");
    DebugPrint("WLLIB Result: %d\n", static_cast<int>(status));
}

}  // namespace mmd
