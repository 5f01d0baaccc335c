#pragma once

#include "encode/newer/settings/encode_properties.h"
#include "encode/newer/settings/encode_rates.h"
#include "encode/newer/settings/hevc_levels.h"

namespace mmd {

/// Numbers of the properties that both HEVC interfaces have: `Hevc` (102) and `DecodeEngineHevc` (106). With
/// them, `HevcSession` reads the properties of either one.
struct HevcPropertyIds {
    uint8_t width, height, tier, level, analysis;
    uint8_t sliceMode, treeBlocksPerSlice, treeBlocksPerSegment;
    uint8_t asymmetricPartitions, strongSmoothing, constrainedIntra, parallelMergeLevel;
    uint8_t cabacInitMode, maxMergeCandidates;
    uint8_t filtersAcrossSlices, deblockingDisabled, betaOffset, tcOffset, cbQpOffset, crQpOffset;
    uint8_t rateMethod;
    uint8_t layers, activeLayers, longTermSlots;
    uint8_t periodsByNumber, idrInterval, intraPeriod, numberPeriod, headerRepeatMode, refreshMode,
        refreshPeriod;
    // Set for single pictures. `number` is the application's own, which `numberPeriod` counts.
    uint8_t number, type, repeatHeaders;
    uint8_t marksLongTerm, longTermIndex, longTermMask, usesLongTerm;
    std::optional<uint8_t> saoDisabled{};  ///< only `Hevc` has it

    /// From `P`, the list of an interface's property numbers.
    template <class P>
    static constexpr HevcPropertyIds Of() {
        HevcPropertyIds ids{.width = P::kWidth,
                            .height = P::kHeight,
                            .tier = P::kTier,
                            .level = P::kLevel,
                            .analysis = P::kAnalysisMode,
                            .sliceMode = P::kSliceMode,
                            .treeBlocksPerSlice = P::kCtbsPerSlice,
                            .treeBlocksPerSegment = P::kCtbsPerSliceSegment,
                            .asymmetricPartitions = P::kAmpEnabled,
                            .strongSmoothing = P::kStrongIntraSmoothing,
                            .constrainedIntra = P::kConstrainedIntraPred,
                            .parallelMergeLevel = P::kParallelMergeLevel,
                            .cabacInitMode = P::kCabacInitMode,
                            .maxMergeCandidates = P::kMaxMergeCandidates,
                            .filtersAcrossSlices = P::kLoopFilterAcrossSlices,
                            .deblockingDisabled = P::kDeblockingDisabled,
                            .betaOffset = P::kBetaOffsetDiv2,
                            .tcOffset = P::kTcOffsetDiv2,
                            .cbQpOffset = P::kCbQpOffset,
                            .crQpOffset = P::kCrQpOffset,
                            .rateMethod = P::kRateControlMethod,
                            .layers = P::kTemporalLayerCount,
                            .activeLayers = P::kActiveTemporalLayers,
                            .longTermSlots = P::kLongTermCount,
                            .periodsByNumber = P::kPeriodsByNumber,
                            .idrInterval = P::kIdrInterval,
                            .intraPeriod = P::kKeyPeriod,
                            .numberPeriod = P::kKeyNumberPeriod,
                            .headerRepeatMode = P::kHeaderRepeatMode,
                            .refreshMode = P::kRefreshMode,
                            .refreshPeriod = P::kRefreshPeriod,
                            .number = P::kPictureNumber,
                            .type = P::kPictureTypeRequest,
                            .repeatHeaders = P::kRepeatHeaders,
                            .marksLongTerm = P::kMarkLongTerm,
                            .longTermIndex = P::kLongTermIndex,
                            .longTermMask = P::kLongTermMask,
                            .usesLongTerm = P::kUseLongTermOnly};
        if constexpr (requires { P::kSaoDisabled; }) ids.saoDisabled = P::kSaoDisabled;
        return ids;
    }
};

/// The properties that both HEVC interfaces have. The rows of `kOwn` have the number, when the property can
/// be set, its initial value, and either its choices or its minimum and maximum.
template <class P>
constexpr auto HevcCommonProperties() {
    constexpr Settable kAlways = Settable::Always, kIdle = Settable::WhileIdle;
    constexpr std::array kOwn{
        Range(P::kOutputsPerPicture, kIdle, 1, 1, 1),
        Range(P::kIdrInterval, kIdle, 1, 0, 65535),
        Choice(P::kAdaptiveQp, kIdle, 0, {0, 1}),
        Range(P::kWidth, kIdle, 1920, 192, 4096),
        Choice(P::kProfile, kIdle, 1, {1}),
        Choice(P::kTier, kIdle, 0, {0, 1}),
        // general_level_idc: 30 times the level.
        Choice(P::kLevel, kIdle, 186, {30, 60, 63, 90, 93, 120, 123, 150, 153, 156, 180, 183, 186}),
        Range(P::kReserved6, kIdle, 1, 1, 16),
        Choice(P::kCtbSize, kIdle, 64, {64}),
        Choice(P::kMinCuSize, kIdle, 8, {8}),
        Range(P::kCtbsPerSlice, kAlways, 510, 1, 2176),
        Range(P::kCtbsPerSliceSegment, kIdle, 510, 1, 2176),
        Flag(P::kAmpEnabled, kIdle, 1),
        Flag(P::kStrongIntraSmoothing, kIdle, 0),
        Choice(P::kParallelMergeLevel, kIdle, 4, {64, 32, 16, 8, 4}),
        Choice(P::kCabacInitMode, kIdle, 0, {0, 1, 2}),
        Range(P::kMaxMergeCandidates, kIdle, 5, 1, 5),
        Choice(P::kRateControlMethod, kIdle, 0, {0, 1, 2, 3}),
        PerLayer(Range(P::kLayerRateOption, kAlways, 0, 0, 2)),
        Flag(P::kLoopFilterAcrossSlices, kIdle, 0),
        SignedRange(P::kBetaOffsetDiv2, -6, 6),
        SignedRange(P::kTcOffsetDiv2, -6, 6),
        SignedRange(P::kCbQpOffset, -12, 12),
        SignedRange(P::kCrQpOffset, -12, 12),
    };
    return Join(CommonProperties<P>(), kOwn);
}

/// How level and size limit each other, as a level allows only so many samples.
template <class P>
inline constexpr PropertyRule kHevcRules[] = {
    {.id = P::kWidth, .bounds = BoundHevcSide<P::kLevel, P::kHeight>},
    {.id = P::kHeight, .bounds = BoundHevcSide<P::kLevel, P::kWidth>},
    {.id = P::kLevel, .allows = HoldsHevcPicture<P::kWidth, P::kHeight>},
};

}  // namespace mmd
