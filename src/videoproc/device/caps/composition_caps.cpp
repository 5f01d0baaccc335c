/*
 * Gathers what a host asks about before it composes into one CompositionCaps record.
 * DescribeComposition takes the limits from the capability engine and the optional abilities from
 * what the CapManager reports for each feature, while the lists of formats and stereo modes are
 * fixed here and go through ListOf.
 */
#include "videoproc/device/caps/composition_caps.h"

#include <algorithm>
#include <initializer_list>

#include "capability/cap_manager.h"
#include "capability/engine/cm_mode_state.h"
#include "gpu/surface_format.h"
#include "mmd/extension_records.h"
#include "module/adapter_core.h"
#include "module/device_base.h"

namespace mmd {
namespace {

using Caps = CompositionCaps;

// The copy writes over entries that are there already and doesn't make room, so there must not be
// more numbers than entries.
Caps::Numbers ListOf(std::initializer_list<uint32_t> numbers) {
    Caps::Numbers list{.count = static_cast<uint32_t>(numbers.size())};
    std::ranges::copy(numbers, list.entries.begin());
    return list;
}

/// Whether videos get better than fields put together.
bool ImprovesVideos(const CapManager& features) {
    using enum VqFeature;
    // Deinterlacing counts only above this value: 1 is no improvement yet, 2 is. For the other
    // features, anything but 0 will do.
    constexpr uint32_t kBob = 1;
    constexpr VqFeature kImprovements[] = {Denoise,     DetailEnhance, ColorVibrance, FleshtoneEnhance,
                                           BlueStretch, MosquitoNR,    DeBlock};
    return features.QueryAvailable(Deinterlace) > kBob ||
           std::ranges::any_of(kImprovements,
                               [&](VqFeature feature) { return features.QueryAvailable(feature) != 0; });
}

}  // namespace

CompositionCaps DescribeComposition(MmdDeviceBase& device) {
    CapManager& features = device.Adapter().Manager();
    Caps caps;
    caps.flags |= Caps::kHasOverlay | (ImprovesVideos(features) ? Caps::kImproves : Caps::kOnlyComposes);
    features.WithEngine([&](const CapabilityEngine& engine) {
        const CmModeState::PcomLimits& limits = engine.GetPcomSupportedModes().pcomLimits;
        caps.mostFrames = limits.frameRate;
        // The limit is an area, not a shape: 3840 by 2160 gives 8294400.
        caps.mostPixels = limits.width * limits.height;
    });
    caps.videoFormats = caps.secondVideoFormats = ListOf({FourCc("NV12"), FourCc("YUY2")});
    caps.planeFormats = caps.memoryFormats = ListOf({FourCc("ARGB")});
    caps.stereoModes = ListOf({2, 3, 4, 9});  // those that need one picture
    constexpr uint32_t kDoublesRate = 1;
    if (features.QueryAvailable(VqFeature::FrameRateConv) != 0)
        caps.rateConversions = {.count = 1, .entries = {kDoublesRate}};
    return caps;
}

}  // namespace mmd
