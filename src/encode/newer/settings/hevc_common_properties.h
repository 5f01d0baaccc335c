#pragma once

#include <algorithm>
#include <array>
#include <cstddef>

#include "encode/newer/settings/encode_rates.h"
#include "encode/newer/settings/hevc_levels.h"

namespace mmd {

/// The numbers of the properties that both interfaces have.
struct HevcPropertyIds {
    uint8_t width, height, tier, level, analysis;
    uint8_t sliceMode, treeBlocksPerSlice, treeBlocksPerSegment;
    uint8_t asymmetricPartitions, strongSmoothing, constrainedIntra, mergeLevel;
    uint8_t arithmeticTable, mergeCandidates;
    uint8_t filtersAcrossSlices, deblockingDisabled, betaOffset, tcOffset, cbQuantizer, crQuantizer;
    uint8_t rateMethod;
    uint8_t layers, activeLayers, longTermSlots;
    uint8_t intraByNumber, idrInterval, intraPeriod, numberPeriod, repeatMode, refreshMode, refreshPeriod;
    // Of each picture.
    uint8_t number, type, repeatsSets;
    uint8_t marksLongTerm, longTermIndex, longTermMask, usesLongTerm;
};

// Both HEVC interfaces offer most of a stream's properties alike, each under numbers of its own: `P` is an
// interface's property list.

template <class P>
constexpr auto HevcCommonProperties() {
    constexpr Settable kAlways = Settable::Always, kIdle = Settable::WhileIdle;
    return std::array{
        Range(P::kPictureWidth, kIdle, 1920, 192, 4096),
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
        Range(P::kLongTermSlotCount, kIdle, 0, 0, 16),
        Range(P::kLongTermSlotIndex, kAlways, 0, 0, 15),
        Choice(P::kRefreshMode, kIdle, 0, {0, 1, 2}),
        Range(P::kRefreshPeriod, kIdle, 8, 1, 65535),
        Flag(P::kAmpEnabled, kIdle, 1),
        Flag(P::kStrongIntraSmoothing, kIdle, 0),
        Flag(P::kConstrainedIntraPred, kIdle, 0),
        Choice(P::kParallelMergeLevel, kIdle, 4, {64, 32, 16, 8, 4}),
        Choice(P::kCabacInitMode, kIdle, 0, {0, 1, 2}),
        Range(P::kMaxMergeCandidates, kIdle, 5, 1, 5),
        Choice(P::kRateControlMode, kIdle, 0, {0, 1, 2, 3}),
        PerLayer(Range(P::kMaxPictureSize, kAlways, 0, 0, 2147483647)),
        PerLayer(Range(P::kMaxQpA, kAlways, 51, 0, 51)),
        PerLayer(Range(P::kMinQpA, kAlways, 0, 0, 51)),
        PerLayer(Range(P::kQpA, kAlways, 26, 0, 51)),
        PerLayer(Range(P::kMaxQpB, kAlways, 51, 0, 51)),
        PerLayer(Range(P::kMinQpB, kAlways, 0, 0, 51)),
        PerLayer(Range(P::kQpB, kAlways, 26, 0, 51)),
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

/// These and what the interface has for itself.
template <class P, size_t kCount>
constexpr auto WithHevcCommonProperties(const std::array<Property, kCount>& own) {
    constexpr auto kCommon = HevcCommonProperties<P>();
    std::array<Property, kCommon.size() + kCount> all;
    std::copy(own.begin(), own.end(), std::copy(kCommon.begin(), kCommon.end(), all.begin()));
    return all;
}

template <class P>
inline constexpr PropertyRule kHevcRules[] = {
    {.id = P::kPictureWidth, .bounds = BoundHevcSide<P::kLevel, P::kPictureHeight>},
    {.id = P::kPictureHeight, .bounds = BoundHevcSide<P::kLevel, P::kPictureWidth>},
    {.id = P::kLevel, .allows = HoldsHevcPicture<P::kPictureWidth, P::kPictureHeight>},
};

/// Without those whose meaning differs.
template <class P>
constexpr HevcPropertyIds HevcCommonIds() {
    HevcPropertyIds ids{};
    ids.width = P::kPictureWidth;
    ids.height = P::kPictureHeight;
    ids.tier = P::kTier;
    ids.level = P::kLevel;
    ids.analysis = P::kAnalysisMode;
    ids.sliceMode = P::kSliceMode;
    ids.treeBlocksPerSlice = P::kCtbsPerSlice;
    ids.treeBlocksPerSegment = P::kCtbsPerSliceSegment;
    ids.asymmetricPartitions = P::kAmpEnabled;
    ids.strongSmoothing = P::kStrongIntraSmoothing;
    ids.constrainedIntra = P::kConstrainedIntraPred;
    ids.mergeLevel = P::kParallelMergeLevel;
    ids.arithmeticTable = P::kCabacInitMode;
    ids.mergeCandidates = P::kMaxMergeCandidates;
    ids.filtersAcrossSlices = P::kLoopFilterAcrossSlices;
    ids.deblockingDisabled = P::kDeblockingDisabled;
    ids.betaOffset = P::kBetaOffsetDiv2;
    ids.tcOffset = P::kTcOffsetDiv2;
    ids.cbQuantizer = P::kCbQpOffset;
    ids.crQuantizer = P::kCrQpOffset;
    ids.rateMethod = P::kRateControlMode;
    ids.layers = P::kTemporalLayerCount;
    ids.activeLayers = P::kActiveTemporalLayers;
    ids.longTermSlots = P::kLongTermSlotCount;
    ids.refreshMode = P::kRefreshMode;
    ids.refreshPeriod = P::kRefreshPeriod;
    ids.type = P::kPictureTypeRequest;
    ids.repeatsSets = P::kRepeatHeaders;
    ids.marksLongTerm = P::kMarkLongTerm;
    ids.longTermIndex = P::kLongTermSlotIndex;
    return ids;
}

template <class P>
constexpr RateProperties HevcCommonRates() {
    return {.layers = P::kTemporalLayerCount,
            .method = P::kRateControlMode,
            .bufferLevel = P::kInitialBufferLevel,
            .adaptiveQp = 0,
            .percentage = P::kRatePercentage,
            .sessionQp = P::kRateSessionQp,
            .preEncode = {},
            .adaptiveStrength = {},
            .pictureFlag = {},
            .numerator = P::kFrameRateNumerator,
            .denominator = P::kFrameRateDenominator,
            .target = P::kTargetBitrate,
            .peak = P::kPeakBitrate,
            .bufferSize = P::kRateBufferSize,
            .intra = {.value = P::kQpA, .minimum = P::kMinQpA, .maximum = P::kMaxQpA},
            .predicted = {.value = P::kQpB, .minimum = P::kMinQpB, .maximum = P::kMaxQpB},
            .mostBytes = P::kMaxPictureSize,
            .option = P::kLayerRateOption,
            .firstFlag = P::kLayerRateFlagA,
            .secondFlag = P::kLayerRateFlagB};
}

}  // namespace mmd
