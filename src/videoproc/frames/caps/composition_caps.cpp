#include "videoproc/frames/caps/composition_caps.h"

#include <algorithm>
#include <initializer_list>

#include "capability/control_panel.h"
#include "capability/engine/deinterlacing.h"
#include "capability/engine/feature_modes.h"
#include "capability/engine/stream_descriptions.h"
#include "capability/quality_manager.h"
#include "gpu/surface_format.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "videoproc/compose/frame_composer.h"
#include "videoproc/features/frc/rate_conversion.h"

namespace mmd {
namespace {

using Caps = CompositionCaps;

Caps::Numbers ListOf(std::initializer_list<uint32_t> numbers) {
    Caps::Numbers list{.count = static_cast<uint32_t>(numbers.size())};
    std::ranges::copy(numbers, list.entries.begin());
    return list;
}

/// Whether the capability engine would choose features that improve 1080 interlaced lines: `kImprovements`,
/// or better deinterlacing than bob. To find out, describes such a video to it.
bool ImprovesVideos(GpuDevice& device) {
    using enum VqFeature;
    constexpr uint32_t kBob = 1;  // its bit in the modes; better deinterlacers have higher ones
    constexpr VqFeature kImprovements[] = {Denoise,     DetailEnhance, ColorVibrance, FleshtoneEnhance,
                                           BlueStretch, MosquitoNR,    DeBlock};
    QualityManager& features = QualityOf(device);
    // Until the function returns, this thread's queries get the modes for the video that is described here.
    const QualityManager::ScopedModes trial(features);
    StreamDescriptor video;
    video.isShown = false;  // requests no clocks
    video.streamCount = 1;
    video.main = video.streams[0] = {1920, 1080, SurfaceFormat::NV12};
    video.deinterlaceMode = HighestDeinterlacing(features.QueryAvailable(Deinterlace));
    const bool isKnown = features.SetStreamInfoDX9(device, video) == Status::Ok;
    const auto modes = [&](VqFeature feature) {
        return isKnown ? features.QueryCurrent(feature) : features.QueryAvailable(feature);
    };
    return modes(Deinterlace) > kBob ||
           std::ranges::any_of(kImprovements, [&](VqFeature feature) { return modes(feature) != 0; });
}

/// Whether an application that asks for five frames for two pictures gets interpolated ones.
bool ConvertsRates(const AdapterCore& adapter) {
    // On newer GPUs, those with a bandwidth engine, the user must have switched it on, too.
    const bool isAllowed =
        !QualityManager::UsesBandwidthEngine(adapter) || adapter.Panel().GetUserChoices().frameRateConv;
    return isAllowed && adapter.Quality().QueryAvailable(VqFeature::FrameRateConv) != 0;
}

}  // namespace

bool HasDeepOverlay(GpuDevice& device) {
    const AdapterCore& adapter = device.Adapter();
    return adapter.Quality().QueryAvailable(VqFeature::YuvPcomShaders) == 1 && !ComposesByKernels(adapter);
}

CompositionCaps DescribeComposition(GpuDevice& device) {
    QualityManager& features = QualityOf(device);
    const bool hasOverlay = InfoOf(device).Hardware().hasOverlays;
    Caps caps;
    caps.flags |= ImprovesVideos(device) ? Caps::kImproves : Caps::kOnlyComposes;
    if (hasOverlay) caps.flags |= Caps::kHasOverlay;
    if (HasDeepOverlay(device)) caps.flags |= Caps::kHasDeepOverlay;
    features.WithEngine([&](const CapabilityEngine& engine) {  // `Pcom` stands for frame composition
        const FeatureModes::ComposingLimits& limits = engine.GetPcomSupportedModes().pcomLimits;
        caps.mostFrames = limits.frameRate;  // per second
        caps.mostPixels = limits.width * limits.height;
    });
    caps.videoFormats = caps.secondVideoFormats = ListOf({Fourcc("NV12"), Fourcc("YUY2")});
    caps.planeFormats = caps.memoryFormats = ListOf({Fourcc("ARGB")});
    // Modes 1 and 7 have a picture for each eye, for overlays only. Others combine both, as in alternate
    // rows.
    caps.stereoModes = hasOverlay ? ListOf({1, 2, 3, 4, 7, 9}) : ListOf({2, 3, 4, 9});
    if (ConvertsRates(device.Adapter()))
        caps.rateConversions = {.count = 1, .entries = {static_cast<uint32_t>(RateRatio::FiveForTwo)}};
    return caps;
}

}  // namespace mmd
