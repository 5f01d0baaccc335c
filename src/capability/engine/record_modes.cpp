#include "capability/engine/record_modes.h"

#include <algorithm>
#include <initializer_list>

#include "capability/engine/vq_feature_rules.h"
#include "capability/model/decode_classes.h"

namespace mmd {
namespace {

// Modes are bit masks, 0 is off. A use case (`CapabilityRecord`) has those of features for certain streams.
using enum VqFeature;

bool IsWanted(const FeatureModes& wanted, VqFeature feature) {
    return wanted.IsSet(feature) && wanted[feature] != 0;
}

/// Copies whether the use case runs with desktop composition, without decode streams, and with them.
void TakeSwitches(const CapabilityRecord& record, FeatureModes& modes) {
    modes.dwmSupport = record.mode.gateWord == kCapabilityAny || record.mode.gateWord == 1;
    modes.decodeTypeLow = (record.features.decodeType & 1) != 0;
    modes.decodeTypeHigh = (record.features.decodeType & 2) != 0;
}

/// The first mode of the list that `modes` has; `modes` if it has none of them.
uint32_t BestOf(uint32_t modes, std::initializer_list<uint32_t> bestFirst) {
    for (const uint32_t mode : bestFirst) {
        if (modes & mode) return mode;
    }
    return modes;
}

}  // namespace

/// Replaces `modes` by those of the use case, except for features about which it says nothing.
void TakeModes(const CapabilityRecord& record, FeatureModes& modes) {
    const FeaturePart& features = record.features;
    for (const VqFeatureRule& rule : kVqFeatureRules) {
        if (rule.recordWord && features.*rule.recordWord != kCapabilityAny)
            modes.Set(rule.feature, features.*rule.recordWord);
    }
    const auto take = [](uint32_t& limit, uint32_t value) {
        if (value != 0) limit = value;
    };
    take(modes.pcomLimits.width, features.maxResWidth);
    take(modes.pcomLimits.height, features.maxResHeight);
    take(modes.pcomLimits.depth, features.maxResBpp);
    take(modes.pcomLimits.frameRate, features.maxFps);
    modes.usable = record.mode.usable;
    modes.pipelineId = record.mode.recordKind;
    TakeSwitches(record, modes);
}

/// Adds the modes of the use case to `modes`. Its decode classes only count if it runs with decode streams.
void AddModes(const CapabilityRecord& record, FeatureModes& modes) {
    constexpr uint32_t kBesideDecoding = 2;  // the use case runs with decode streams
    const FeaturePart& features = record.features;
    for (const VqFeatureRule& rule : kVqFeatureRules) {
        const bool isDecoding = rule.feature == Decode1stStream || rule.feature == Decode2ndStream;
        if (!rule.recordWord || features.*rule.recordWord == kCapabilityAny) continue;
        if (isDecoding && !(features.decodeType & kBesideDecoding)) continue;
        modes.Set(rule.feature, modes[rule.feature] | features.*rule.recordWord);
    }
    FeatureModes::ComposingLimits& limits = modes.pcomLimits;
    limits.width = std::max(limits.width, features.maxResWidth);
    limits.height = std::max(limits.height, features.maxResHeight);
    limits.depth = std::max(limits.depth, features.maxResBpp);
    limits.frameRate = std::max(limits.frameRate, features.maxFps);
    // Keeps the last `usable` that isn't 0. Once a use case had 1, that stays.
    if (modes.usable != 1 && record.mode.usable != 0) modes.usable = record.mode.usable;
    TakeSwitches(record, modes);
}

/// Copies the features that are set in `from`, and the limits that aren't 0.
void CopySetModes(const FeatureModes& from, FeatureModes& modes) {
    for (const VqFeatureRule& rule : kVqFeatureRules) {
        if (from.IsSet(rule.feature)) modes.Set(rule.feature, from[rule.feature]);
    }
    const auto take = [](uint32_t& limit, uint32_t value) {
        if (value != 0) limit = value;
    };
    take(modes.pcomLimits.width, from.pcomLimits.width);
    take(modes.pcomLimits.height, from.pcomLimits.height);
    take(modes.pcomLimits.depth, from.pcomLimits.depth);
    take(modes.pcomLimits.frameRate, from.pcomLimits.frameRate);
    modes.usable = from.usable;
    modes.pipelineId = from.pipelineId;
    modes.dwmSupport = from.dwmSupport;
    modes.decodeTypeLow = from.decodeTypeLow;
    modes.decodeTypeHigh = from.decodeTypeHigh;
}

/// Whether the use case runs all wanted features, and those with several modes in a wanted one. For
/// stabilisation, `kNewerLast` also does. Deinterlacing and pulldown only matter for interlaced streams.
bool IsCompatible(const FeatureModes& wanted, const CapabilityRecord& record) {
    const FeaturePart& features = record.features;
    const bool isInterlaced = (features.decode & decode_class::kInterlaced) != 0;
    if (isInterlaced && IsWanted(wanted, Deinterlace) && features.deinterlace < wanted[Deinterlace])
        return false;
    if (isInterlaced && IsWanted(wanted, Pulldown) && wanted[Pulldown] == 1 && features.pulldown != 1)
        return false;
    if (IsWanted(wanted, Denoise) && !(features.denoise & wanted[Denoise])) return false;
    if (IsWanted(wanted, DetailEnhance) && !(features.detailEnhance & wanted[DetailEnhance])) return false;
    if (IsWanted(wanted, Scaling) && features.scaling != wanted[Scaling]) return false;
    if (IsWanted(wanted, CameraShake) && features.cameraShake != wanted[CameraShake] &&
        ((wanted[CameraShake] & ShakeModes::kOlder) || !(features.cameraShake & ShakeModes::kNewerLast))) {
        return false;
    }
    return std::ranges::all_of(
        std::initializer_list<VqFeature>{ColorVibrance, DynamicContrast, FleshtoneEnhance, YUY2ToNV12,
                                         ComprArtifRemov, BlueStretch, StaticGamma, ColorRange, MosquitoNR,
                                         DeBlock, DecodeTile, FalseContour, HolisticAdapt, ColorStretch},
        [&](VqFeature feature) {
            return !IsWanted(wanted, feature) || wanted[feature] != 1 ||
                   features.*RuleOf(feature).recordWord == 1;
        });
}

/// Turns off what isn't wanted, and leaves the best of several modes. Features that aren't set in `wanted`
/// keep theirs, except for stabilisation, which is off then. `activeMask` gets the modes that are left.
void CutToWanted(const FeatureModes& wanted, FeatureModes& chosen) {
    const auto isCut = [&](VqFeature feature) { return wanted.IsSet(feature) && chosen[feature] != 0; };
    chosen.activeMask = 0;
    if (wanted.IsSet(Deinterlace)) chosen[Deinterlace] = std::min(chosen[Deinterlace], wanted[Deinterlace]);
    for (const VqFeature feature :
         {Denoise, ColorVibrance, DynamicContrast, FleshtoneEnhance, ComprArtifRemov, FrameRateConv,
          BlueStretch, StaticGamma, ColorRange, DemoMode, MosquitoNR, DeBlock, FalseContour, SuperRes,
          HolisticAdapt, ColorStretch}) {
        if (isCut(feature)) chosen.activeMask |= chosen[feature] &= wanted[feature];
    }
    for (const VqFeature feature : {Pulldown, YUY2ToNV12, DecodeTile}) {  // aren't in `activeMask`
        if (isCut(feature)) chosen[feature] &= wanted[feature];
    }
    if (isCut(DetailEnhance)) {
        chosen[DetailEnhance] = BestOf(chosen[DetailEnhance] & wanted[DetailEnhance],
                                       {DetailModes::kFurther, DetailModes::kByKernels});
        chosen.activeMask |= chosen[DetailEnhance];
    }
    if (isCut(Scaling))
        chosen[Scaling] = BestOf(chosen[Scaling], {ScalingModes::kAdaptive, ScalingModes::kSmooth});
    if (isCut(Smrhd)) chosen.activeMask |= chosen[Smrhd];

    // Shake detection runs if the use case has the newer stabilisation, even if that isn't on.
    const bool canStabilize =
        chosen[CameraShake] == ShakeModes::kNewer || chosen[CameraShake] == ShakeModes::kNewerLast;
    const uint32_t detection = wanted.IsSet(ShakeDetection) && canStabilize ? wanted[ShakeDetection] : 0;
    chosen.Set(ShakeDetection, detection);
    chosen.activeMask |= detection;
    if (!IsWanted(wanted, CameraShake)) chosen[CameraShake] = 0;
    chosen.activeMask |= chosen[CameraShake];
}

}  // namespace mmd
