#pragma once

#include <algorithm>
#include <array>
#include <cstddef>

#include "encode/newer/settings/session_properties.h"

// Properties that several encoder interfaces have. `P` is an interface's list of property numbers, as these
// differ. Each row has the number, when the property can be set, its initial value, and either its choices or
// its minimum and maximum. Applications get the choices in this order. A `SignedRange` is 0 at first and can
// be set while the session is idle; a `HandleOf` a surface can always be set. Only the engine knows what
// options and flags without a telling name do.

namespace mmd {

/// The properties that all interfaces have.
template <class P>
constexpr auto CommonProperties() {
    constexpr Settable kAlways = Settable::Always, kIdle = Settable::WhileIdle;
    return std::array{
        Choice(P::kAnalysisMode, kIdle, 0, {0, 1, 2, 4}),
        Choice(P::kSliceMode, kIdle, 0, {0}),
        Choice(P::kPeriodsByNumber, kIdle, 0, {0, 1}),
        Choice(P::kHeaderRepeatMode, kIdle, 0, {0, 1, 2}),
        Range(P::kTemporalLayerCount, kIdle, 1, 1, 4),
        Range(P::kActiveTemporalLayers, kAlways, 1, 1, 4),
        Range(P::kLayerSelect, kAlways, 0, 0, 3),
        Range(P::kLongTermCount, kIdle, 0, 0, 16),
        Range(P::kLongTermIndex, kAlways, 0, 0, 15),
        Range(P::kLongTermMask, kAlways, 0, 0, 65535),
        Choice(P::kRefreshMode, kIdle, 0, {0, 1, 2}),
        Range(P::kRefreshPeriod, kIdle, 8, 1, 65535),
        Flag(P::kConstrainedIntraPred, kIdle, false),
        PerLayer(Range(P::kMaxPictureSize, kAlways, 0, 0, 2147483647)),
        PerLayer(Range(P::kMaxQpIntra, kAlways, 51, 0, 51)),
        PerLayer(Range(P::kMinQpIntra, kAlways, 0, 0, 51)),
        PerLayer(Range(P::kQpIntra, kAlways, 26, 0, 51)),
        PerLayer(Range(P::kMaxQpInter, kAlways, 51, 0, 51)),
        PerLayer(Range(P::kMinQpInter, kAlways, 0, 0, 51)),
        PerLayer(Range(P::kQpInter, kAlways, 26, 0, 51)),
        PerLayer(Flag(P::kLayerRateFlagA, kAlways, false)),
        PerLayer(Flag(P::kLayerRateFlagB, kAlways, true)),
        Range(P::kRatePercentage, kIdle, 0, 0, 100),
        Range(P::kRateSessionQp, kIdle, 0, 0, 51),
        Flag(P::kDeblockingDisabled, kIdle, false),
        HandleOf(P::kInputPicture),
        HandleOf(P::kReconstructed),
        Range(P::kPictureNumber, kAlways, 0, 0, UINT32_MAX),
        Flag(P::kRepeatHeaders, kAlways, false),
    };
}

/// Further properties that `H264` and `Hevc` have. `DecodeEngineHevc` lacks them, or has other limits.
template <class P>
constexpr auto EncodeEngineProperties() {
    constexpr Settable kAlways = Settable::Always, kIdle = Settable::WhileIdle;
    return std::array{
        Flag(P::kInitFlag10, kIdle, false, {1, 0}),
        Range(P::kKeyPeriod, kIdle, 0, 0, UINT32_MAX - 1),
        Range(P::kKeyNumberPeriod, kIdle, 0, 0, UINT32_MAX - 1),
        Flag(P::kMarkLongTerm, kAlways, false, {1, 0}),
        Flag(P::kUseLongTermOnly, kAlways, false, {1, 0}),
        Choice(P::kLongTermMode, kIdle, 0, {0, 1}),
        PerLayer(Range(P::kFrameRateNumerator, kAlways, 30, 1, 65535)),
        PerLayer(Range(P::kFrameRateDenominator, kAlways, 1, 1, 65535)),
        PerLayer(Range(P::kTargetBitrate, kAlways, 10000000, 1, 2147483647)),
        PerLayer(Range(P::kPeakBitrate, kAlways, 10000000, 1, 2147483647)),
        PerLayer(Range(P::kRateBufferSize, kAlways, 0, 0, 2147483647)),
        Range(P::kInitialBufferLevel, kIdle, 0, 0, 100000000),
        Range(P::kAdaptiveQpStrength, kIdle, 6, 0, 10),
        Choice(P::kPreEncodeMode, kIdle, 0, {0, 1, 15}),  // off, on, automatic
        HandleOf(P::kQpMapBuffer),
        Choice(P::kQpMapMode, kAlways, 0, {0, 1, 2, 3, 4}),
        HandleOf(P::kReadPicture),
        HandleOf(P::kReadBuffer),
        HandleOf(P::kWrittenBuffer),
        Choice(P::kWritesBuffer, kAlways, 0, {0, 1}),
        Choice(P::kInputOption, kIdle, 0, {0, 1, 2, 3, 4}),
        Choice(P::kInputDepth, kIdle, 0, {0, 1, 2}),
        Choice(P::kInputFlagA, kIdle, 0, {0, 1}),
        Choice(P::kInputFlagB, kIdle, 0, {0, 1}),
        Choice(P::kInputFlagC, kIdle, 0, {0, 1}),
        Choice(P::kOutputOption, kIdle, 0, {0, 1, 2, 3, 4}),
        Choice(P::kOutputFlagA, kIdle, 0, {0, 1}),
        Choice(P::kOutputFlagC, kIdle, 0, {0, 1}),
        Range(P::kSessionWord, kIdle, 0, 0, UINT32_MAX),
        Flag(P::kInsertDelimiters, kAlways, true),
        Choice(P::kPictureFlag128, kAlways, 0, {0, 1}),
    };
}

/// One list with the properties of all `lists`.
template <size_t... kCounts>
constexpr auto Join(const std::array<Property, kCounts>&... lists) {
    std::array<Property, (kCounts + ...)> all;
    auto end = all.begin();
    ((end = std::copy(lists.begin(), lists.end(), end)), ...);
    return all;
}

}  // namespace mmd
