#pragma once

#include <algorithm>
#include <array>
#include <cstddef>

#include "encode/newer/settings/encode_rates.h"
#include "encode/newer/settings/hevc_levels.h"

namespace mmd {

/// Numbers of the properties that both HEVC interfaces have (102, and 106, the decode engine's own).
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
    std::optional<uint8_t> saoDisabled{};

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

/// The properties that both HEVC interfaces have: number (from `P`, the interface's list), when it can be
/// set, initial value, and choices or bounds. `kLevel` is general_level_idc, 30 times the level.
template <class P>
constexpr auto HevcCommonProperties() {
    constexpr Settable kAlways = Settable::Always, kIdle = Settable::WhileIdle;
    return std::array{
        Range(P::kWidth, kIdle, 1920, 192, 4096),
        Choice(P::kProfile, kIdle, 1, {1}),
        Choice(P::kTier, kIdle, 0, {0, 1}),
        Choice(P::kLevel, kIdle, 186, {30, 60, 63, 90, 93, 120, 123, 150, 153, 156, 180, 183, 186}),
        Range(P::kReserved6, kIdle, 1, 1, 16),
        Choice(P::kCtbSize, kIdle, 64, {64}),
        Choice(P::kMinCuSize, kIdle, 8, {8}),
        Choice(P::kAnalysisMode, kIdle, 0, {0, 1, 2, 4}),
        Choice(P::kSliceMode, kIdle, 0, {0}),
        Range(P::kCtbsPerSlice, kAlways, 510, 1, 2176),
        Range(P::kCtbsPerSliceSegment, kIdle, 510, 1, 2176),
        Range(P::kTemporalLayerCount, kIdle, 1, 1, 4),
        Range(P::kActiveTemporalLayers, kAlways, 1, 1, 4),
        Range(P::kLayerSelect, kAlways, 0, 0, 3),
        Range(P::kLongTermCount, kIdle, 0, 0, 16),
        Range(P::kLongTermIndex, kAlways, 0, 0, 15),
        Choice(P::kRefreshMode, kIdle, 0, {0, 1, 2}),
        Range(P::kRefreshPeriod, kIdle, 8, 1, 65535),
        Flag(P::kAmpEnabled, kIdle, 1),
        Flag(P::kStrongIntraSmoothing, kIdle, 0),
        Flag(P::kConstrainedIntraPred, kIdle, 0),
        Choice(P::kParallelMergeLevel, kIdle, 4, {64, 32, 16, 8, 4}),
        Choice(P::kCabacInitMode, kIdle, 0, {0, 1, 2}),
        Range(P::kMaxMergeCandidates, kIdle, 5, 1, 5),
        Choice(P::kRateControlMethod, kIdle, 0, {0, 1, 2, 3}),
        PerLayer(Range(P::kMaxPictureSize, kAlways, 0, 0, 2147483647)),
        PerLayer(Range(P::kMaxQpIntra, kAlways, 51, 0, 51)),
        PerLayer(Range(P::kMinQpIntra, kAlways, 0, 0, 51)),
        PerLayer(Range(P::kQpIntra, kAlways, 26, 0, 51)),
        PerLayer(Range(P::kMaxQpInter, kAlways, 51, 0, 51)),
        PerLayer(Range(P::kMinQpInter, kAlways, 0, 0, 51)),
        PerLayer(Range(P::kQpInter, kAlways, 26, 0, 51)),
        PerLayer(Range(P::kLayerRateOption, kAlways, 0, 0, 2)),
        PerLayer(Flag(P::kLayerRateFlagA, kAlways, 0)),
        PerLayer(Flag(P::kLayerRateFlagB, kAlways, 1)),
        Range(P::kRatePercentage, kIdle, 0, 0, 100),
        Range(P::kRateSessionQp, kIdle, 0, 0, 51),
        Flag(P::kDeblockingDisabled, kIdle, 0),
        Flag(P::kLoopFilterAcrossSlices, kIdle, 0),
        SignedRange(P::kBetaOffsetDiv2, -6, 6),
        SignedRange(P::kTcOffsetDiv2, -6, 6),
        SignedRange(P::kCbQpOffset, -12, 12),
        SignedRange(P::kCrQpOffset, -12, 12),
        HandleOf(P::kInputPicture),
        Flag(P::kRepeatHeaders, kAlways, 0),
    };
}

/// The common properties followed by an interface's `own`.
template <class P, size_t kCount>
constexpr auto WithHevcCommonProperties(const std::array<Property, kCount>& own) {
    constexpr auto kCommon = HevcCommonProperties<P>();
    std::array<Property, kCommon.size() + kCount> all;
    std::copy(own.begin(), own.end(), std::copy(kCommon.begin(), kCommon.end(), all.begin()));
    return all;
}

/// Level and size limit each other: a level allows only so many samples.
template <class P>
inline constexpr PropertyRule kHevcRules[] = {
    {.id = P::kWidth, .bounds = BoundHevcSide<P::kLevel, P::kHeight>},
    {.id = P::kHeight, .bounds = BoundHevcSide<P::kLevel, P::kWidth>},
    {.id = P::kLevel, .allows = HoldsHevcPicture<P::kWidth, P::kHeight>},
};

}  // namespace mmd
