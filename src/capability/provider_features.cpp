#include "capability/provider_features.h"

#include <array>

#include "services/trace.h"

namespace mmd {
namespace {

using enum VqFeature;

/// A feature as providers know it: external programs that may change in which modes it runs.
struct ProviderFeature {
    std::optional<VqFeature> feature{};  ///< empty for a number without a feature
    uint32_t modes = 0;                  ///< a mask of those that providers know, as in `vq_feature.h`
};
constexpr uint32_t kAllModes = 0xFFFFFFFF;
/// The number of `Decode1stStream`. Its modes are classes of streams, of which providers get to know more
/// than they may choose: those of HEVC and VP9 can't be chosen.
constexpr uint32_t kDecodeId = 27;
constexpr uint32_t kAnsweredDecodeClasses = 0x01FFFFFF;

/// The features in the order of the provider's numbers, from 1 on.
constexpr std::array<ProviderFeature, kProviderFeatureCount> kProviderFeatures{{
    {Deinterlace, 0x4F},  // all methods, see `kDeintBits`
    {Denoise, 3},         // all modes but `kCombined`
    {Pulldown, 1},
    {DetailEnhance, 0xF},  // all modes but `kCombined`
    {ColorVibrance, 1},
    {FleshtoneEnhance, 1},
    {DynamicContrast, 1},
    {TrueWhite, 1},        // white balance
    {ComprArtifRemov, 1},  // removes artefacts of scaling
    {LCDOverdrive, 1},
    {FrameRateConv, 3},
    {MCOM, 1},            // kernels compose frames
    {YuvPcomShaders, 1},  // and do so in YUV
    {BlueStretch, 1},
    {StaticGamma, 1},
    {ColorRange, 1},
    {DemoMode, 3},
    {MosquitoNR, 3},
    {DeBlock, 1},
    {DecodeTile, 1},
    {Scaling, 0x3F},  // all modes but `kDirectional`
    {CameraShake, 7},
    {ShakeDetection, 1},
    {FalseContour, 3},
    {{}, 3},                        // `kUsableId`: `FeatureModes::suitability`
    {Smrhd, 0},                     // filters of other makers: providers know the number, but no mode
    {Decode1stStream, 0x37FFFFFF},  // all classes of streams but UHD and AV1
    {YUY2ToNV12, 1},
    {{}, kAllModes},  // super resolution, which providers can't change
    {ColorStretch, 1},
    {HolisticAdapt, 1},
}};

/// Removes all but these modes from `value`. Traces if nothing is left.
uint32_t Keep(uint32_t modes, uint32_t value) {
    if (value != 0 && (value & modes) == 0) TraceFailure(TraceCategory::CapabilityValues);
    return value & modes;
}

uint32_t ModesOfId(uint32_t id) {
    return id >= 1 && id <= kProviderFeatureCount ? kProviderFeatures[id - 1].modes : kAllModes;
}

}  // namespace

std::optional<VqFeature> FeatureOfProviderId(uint32_t id) {
    return id >= 1 && id <= kProviderFeatureCount ? kProviderFeatures[id - 1].feature : std::nullopt;
}

uint32_t ProviderIdOf(VqFeature feature) {
    for (uint32_t id = 1; id <= kProviderFeatureCount; ++id)
        if (kProviderFeatures[id - 1].feature == feature) return id;
    return 0;
}

uint32_t MapFeatureValueToProvider(uint32_t id, uint32_t value) { return Keep(ModesOfId(id), value); }

uint32_t MapFeatureValueFromProvider(uint32_t id, uint32_t value) {
    return Keep(id == kDecodeId ? kAnsweredDecodeClasses : ModesOfId(id), value);
}

}  // namespace mmd
