#include "capability/system_report.h"

#include <algorithm>
#include <cmath>

#include "capability/engine/activity_list.h"
#include "capability/engine/deinterlacing.h"
#include "capability/engine/stream_descriptions.h"
#include "capability/quality_manager.h"
#include "capability/sysinfo/described_system.h"
#include "capability/try_outs.h"
#include "module/device_services.h"

namespace mmd {
namespace {

using enum VqFeature;

/// The bits that a feature has in a report, which describes all features in one 32-bit value.
struct ReportedFeature {
    VqFeature feature;
    uint32_t bit;        ///< the lowest one
    uint32_t modes = 1;  ///< the modes that are reported; 1 for a single bit that says whether there are any
};
constexpr ReportedFeature kReportedFeatures[] = {
    {Deinterlace, 0, 0xFF}, {Denoise, 8},          {Pulldown, 9},         {Scaling, 10},
    {DetailEnhance, 11},    {ColorVibrance, 12},   {DynamicContrast, 13}, {FleshtoneEnhance, 14},
    {TrueWhite, 15},        {ComprArtifRemov, 16}, {LCDOverdrive, 17},    {FrameRateConv, 18},
    {BlueStretch, 19},      {StaticGamma, 20},     {MosquitoNR, 21},      {DeBlock, 22},
    {ColorRange, 23, 3},    {DemoMode, 25, 3},     {ComprArtifRemov, 27},  // as bit 16
};

/// Packs the modes of all features into a report's 32-bit value. `runs`: they run, and aren't only possible.
uint32_t Pack(const QualityManager& manager, const FeatureModes& modes, bool runs) {
    uint32_t word = 0;
    for (const auto& [feature, bit, reported] : kReportedFeatures) {
        // Super resolution enhances details after scaling.
        const bool isSuperResolution = runs && feature == DetailEnhance && modes[SuperRes] != 0;
        const uint32_t value = manager.AskProvider(
            ProviderIdOf(feature), isSuperResolution ? uint32_t{DetailModes::kAfterScaling} : modes[feature],
            !runs);
        word |= (reported == 1 ? uint32_t{value != 0} : value & reported) << bit;
    }
    return word;
}

/// The distance between two coordinates of a description, which may be any float. 0 if it isn't finite.
uint32_t LengthOf(float from, float to) {
    constexpr float kMost = 65536;
    const float length = to - from;
    return std::isfinite(length) ? static_cast<uint32_t>(std::clamp(length, 0.0f, kMost)) : 0;
}

/// The described video, as a capability engine needs it.
DecisionInputs InputsOf(const SystemDescription& system, SurfaceFormat format) {
    constexpr auto kLastMethod =
        static_cast<uint32_t>(DeintMode::EdgeAdaptive);  // that descriptions may have
    const uint32_t method = system.choices >> 6 & 0xFF;  // bits 6 to 13: of deinterlacing
    // The left edge is the only one that the description has as an integer.
    StreamDescriptor shown{.main = {LengthOf(static_cast<float>(system.shownLeft), system.shownRight),
                                    LengthOf(system.shownTop, system.shownBottom), format},
                           .streamCount = 1};
    shown.streams[0] = shown.main;
    if (system.isInterlaced != 0 && method <= kLastMethod) shown.deinterlaceMode = kDeintBits[method];
    DecisionInputs inputs = InputsOf(shown);
    // `kExclusive`, a player that has the whole screen, has no influence on decisions.
    inputs.usesPcom = (system.platform & SystemDescription::kComposesFrames) != 0;
    inputs.isStereo = (system.platform & SystemDescription::kStereoDisplay) != 0;
    return inputs;
}

/// Registers the described decoders as active streams.
void AddDecoders(const SystemDescription& system, GpuDevice& device, ActivityList& streams) {
    for (uint32_t i = 0; i < std::min<size_t>(system.activeDecoders, system.codecs.size()); ++i) {
        const DecodeStreamInfo info{.width = system.widths[i],
                                    .height = system.heights[i],
                                    .codec = static_cast<CodecFlag>(system.codecs[i])};
        streams.Add(device, info, i + 1);
        streams.Touch(i + 1);  // or it would count as idle
    }
}

}  // namespace

/// Finds out which features would run on the described computer, with a temporary capability engine.
SystemReport PredictFeatures(const SystemDescription& system, SurfaceFormat format, GpuDevice& device) {
    QualityManager& manager = QualityOf(device);
    FeatureModes supported, available, running;
    FeatureModes::ComposingLimits largest;
    // Runs with the temporary engine, which decides as for a real computer.
    const auto decide = [&](CapabilityEngine& engine, ActivityList& streams) {
        AddDecoders(system, device, streams);
        engine.FindUseCases(device);
        engine.UpdateSupportedModes(&device);
        engine.UpdateAvailableModes(device);
        if (engine.SetDecisionInputs(InputsOf(system, format))) engine.UpdateCurrentModes(device);
        supported = engine.GetSupportedModes();
        available = engine.GetAvailableModes();
        running = engine.GetCurrentModes();
        largest = engine.GetPcomSupportedModes().pcomLimits;  // of frames that kernels compose ("PCOM")
    };
    TryComputer(manager, FactsOf(system), ChoicesOf(system), decide);

    // The capability provider, an external program, may change the modes. The engine itself never calls it.
    const uint32_t decodeId = ProviderIdOf(Decode1stStream);
    return {.decodeClasses = {manager.AskProvider(decodeId, supported[Decode1stStream], /*offered=*/true),
                              manager.AskProvider(decodeId, supported[Decode2ndStream], /*offered=*/true)},
            .composesPictures = manager.AskProvider(ProviderIdOf(MCOM), supported[MCOM], /*offered=*/true),
            .largestOutput = {largest.width, largest.height, largest.depth, largest.frameRate},
            .supported = Pack(manager, supported, /*runs=*/false),
            .available = Pack(manager, available, /*runs=*/false),
            .running = Pack(manager, running, /*runs=*/true),
            .system = system};
}

}  // namespace mmd
