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

FeatureModes::ComposingLimits LimitsOf(const FeaturePart& features) {
    return {features.maxResWidth, features.maxResHeight, features.maxResBpp, features.maxFps};
}

/// Replaces limits, except by 0, which says nothing.
void TakeLimits(const FeatureModes::ComposingLimits& from, FeatureModes::ComposingLimits& limits) {
    using Limits = FeatureModes::ComposingLimits;
    for (const auto limit : {&Limits::width, &Limits::height, &Limits::depth, &Limits::frameRate})
        if (from.*limit != 0) limits.*limit = from.*limit;
}

/// Copies whether the use case also runs with desktop composition, and with decode streams.
void TakeConditions(const CapabilityRecord& record, FeatureModes& modes) {
    modes.runsComposed = record.mode.gateWord == kCapabilityAny || record.mode.gateWord == 1;
    modes.runsBesideDecoding = (record.features.decodeType & kBesideDecoding) != 0;
}

/// The first mode of the list that `modes` has; `modes` if it has none of them.
uint32_t BestOf(uint32_t modes, std::initializer_list<uint32_t> bestFirst) {
    for (const uint32_t mode : bestFirst) {
        if (modes & mode) return mode;
    }
    return modes;
}

}  // namespace

void TakeModes(const CapabilityRecord& record, FeatureModes& modes) {
    for (const VqFeatureRule& rule : kVqFeatureRules) {
        if (!rule.useCaseField) continue;
        const uint32_t mode = record.features.*rule.useCaseField;
        if (mode != kCapabilityAny) modes.Set(rule.feature, mode);
    }
    TakeLimits(LimitsOf(record.features), modes.pcomLimits);
    modes.suitability = record.mode.usable;
    modes.useCaseNumber = record.mode.recordKind;
    TakeConditions(record, modes);
}

void AddModes(const CapabilityRecord& record, FeatureModes& modes) {
    for (const VqFeatureRule& rule : kVqFeatureRules) {
        if (!rule.useCaseField) continue;
        const uint32_t mode = record.features.*rule.useCaseField;
        // What can be decoded only counts if the use case runs with decode streams.
        const bool isDecoding = rule.feature == Decode1stStream || rule.feature == Decode2ndStream;
        const bool counts = !isDecoding || (record.features.decodeType & kBesideDecoding);
        if (mode != kCapabilityAny && counts) modes.Set(rule.feature, modes[rule.feature] | mode);
    }
    FeatureModes::ComposingLimits& limits = modes.pcomLimits;
    const FeatureModes::ComposingLimits own = LimitsOf(record.features);
    limits = {std::max(limits.width, own.width), std::max(limits.height, own.height),
              std::max(limits.depth, own.depth), std::max(limits.frameRate, own.frameRate)};
    // All use cases together get a single value: 1 if any has that, or else the last one that isn't 0.
    if (modes.suitability != 1 && record.mode.usable != 0) modes.suitability = record.mode.usable;
    TakeConditions(record, modes);
}

void CopySetModes(const FeatureModes& from, FeatureModes& modes) {
    for (const VqFeatureRule& rule : kVqFeatureRules) {
        if (from.IsSet(rule.feature)) modes.Set(rule.feature, from[rule.feature]);
    }
    TakeLimits(from.pcomLimits, modes.pcomLimits);
    modes.suitability = from.suitability;
    modes.useCaseNumber = from.useCaseNumber;
    modes.runsComposed = from.runsComposed;
    modes.runsBesideDecoding = from.runsBesideDecoding;
}

/// Tests one wanted feature after the other. Those that aren't wanted may have any mode.
bool IsCompatible(const FeatureModes& wanted, const CapabilityRecord& record) {
    const FeaturePart& features = record.features;
    const auto lacksWantedModes = [&](VqFeature feature, uint32_t modes) {
        return IsWanted(wanted, feature) && !(modes & wanted[feature]);
    };
    // Only interlaced streams are deinterlaced. Better methods, which have higher bits, will do as well.
    if (features.decode & decode_class::kInterlaced) {
        if (IsWanted(wanted, Deinterlace) && features.deinterlace < wanted[Deinterlace]) return false;
        if (IsWanted(wanted, Pulldown) && wanted[Pulldown] == 1 && features.pulldown != 1) return false;
    }
    if (lacksWantedModes(Denoise, features.denoise)) return false;
    if (lacksWantedModes(DetailEnhance, features.detailEnhance)) return false;
    if (IsWanted(wanted, Scaling) && features.scaling != wanted[Scaling]) return false;
    if (IsWanted(wanted, CameraShake) && features.cameraShake != wanted[CameraShake]) {
        // Users who want the newer stabilisation ask for `kNewer`, but `kNewerAsFallback` does the same.
        const bool wantsOlder = (wanted[CameraShake] & ShakeModes::kOlder) != 0;
        if (wantsOlder || !(features.cameraShake & ShakeModes::kNewerAsFallback)) return false;
    }
    // These only have to agree if exactly mode 1 is wanted. Where several modes are wanted, any will do.
    return std::ranges::all_of(
        std::initializer_list<VqFeature>{ColorVibrance, DynamicContrast, FleshtoneEnhance, YUY2ToNV12,
                                         ComprArtifRemov, BlueStretch, StaticGamma, ColorRange, MosquitoNR,
                                         DeBlock, DecodeTile, FalseContour, HolisticAdapt, ColorStretch},
        [&](VqFeature feature) {
            return !IsWanted(wanted, feature) || wanted[feature] != 1 ||
                   features.*RuleOf(feature).useCaseField == 1;
        });
}

void CutToWanted(const FeatureModes& wanted, FeatureModes& chosen) {
    if (wanted.IsSet(Deinterlace)) chosen[Deinterlace] = std::min(chosen[Deinterlace], wanted[Deinterlace]);
    for (const VqFeature feature :
         {Denoise,         DetailEnhance, ColorVibrance, DynamicContrast, FleshtoneEnhance,
          ComprArtifRemov, FrameRateConv, BlueStretch,   StaticGamma,     ColorRange,
          DemoMode,        MosquitoNR,    DeBlock,       FalseContour,    SuperRes,
          HolisticAdapt,   ColorStretch,  Pulldown,      YUY2ToNV12,      DecodeTile}) {
        if (wanted.IsSet(feature)) chosen[feature] &= wanted[feature];
    }
    // Of several modes, the best one runs.
    if (wanted.IsSet(DetailEnhance))
        chosen[DetailEnhance] =
            BestOf(chosen[DetailEnhance], {DetailModes::kByWideKernels, DetailModes::kByKernels});
    if (wanted.IsSet(Scaling))
        chosen[Scaling] = BestOf(chosen[Scaling], {ScalingModes::kAdaptive, ScalingModes::kSmooth});

    // Shake detection runs if the use case has the newer stabilisation, even if the user has that off.
    const bool canStabilize =
        chosen[CameraShake] == ShakeModes::kNewer || chosen[CameraShake] == ShakeModes::kNewerAsFallback;
    chosen.Set(ShakeDetection, wanted.IsSet(ShakeDetection) && canStabilize ? wanted[ShakeDetection] : 0);
    // Stabilisation isn't only off if it is set to 0, but also if `wanted` doesn't set it.
    if (!IsWanted(wanted, CameraShake)) chosen[CameraShake] = 0;
}

}  // namespace mmd
