#include "encode/newer/settings/hevc102_properties.h"

#include <array>

#include "encode/newer/settings/hevc_common_properties.h"

namespace mmd {
namespace {

/// What this interface has besides the common properties: number, when it can be set, initial value, and the
/// choices, or minimum and maximum. Applications get the choices in this order; `Limit` leaves only the first
/// ones on GPUs that lack the others. Only the engine knows the flags, options and tuning values.
constexpr auto kProperties102 = [] {
    using enum Hevc102Property::Id;
    constexpr Settable kAlways = Settable::Always, kIdle = Settable::WhileIdle, kNever = Settable::Never;
    return WithHevcCommonProperties<Hevc102Property>(std::array{
        Choice(kInputKind, kIdle, 0, {0, 1, 4, 2, 3, 5, 6, 7, 8}),
        Range(kHeight, kIdle, 1088, 128, 4096),
        Flag(kInitFlag10, kIdle, 0, {1, 0}),
        Range(kOutputsPerPicture, kIdle, 1, 1, 1),
        Choice(kPeriodsByNumber, kIdle, 0, {0, 1}),
        Range(kIdrInterval, kIdle, 1, 0, 65535),
        Range(kKeyPeriod, kIdle, 0, 0, 4294967294),
        Range(kKeyNumberPeriod, kIdle, 0, 0, 4294967294),
        Range(kReserved19, kIdle, 16, 1, 4294967294),
        Choice(kHeaderRepeatMode, kIdle, 0, {0, 1, 2}),
        Flag(kReserved23, kIdle, 1, {1, 0}),
        Flag(kReserved24, kIdle, 1, {1, 0}),
        Flag(kMarkLongTerm, kAlways, 0, {1, 0}),
        Range(kLongTermMask, kAlways, 0, 0, 65535),
        Flag(kUseLongTermOnly, kAlways, 0, {1, 0}),
        PerLayer(Range(kFrameRateNumerator, kAlways, 30, 1, 65535)),
        PerLayer(Range(kFrameRateDenominator, kAlways, 1, 1, 65535)),
        PerLayer(Range(kTargetBitrate, kAlways, 10000000, 1, 2147483647)),
        PerLayer(Range(kPeakBitrate, kAlways, 10000000, 1, 2147483647)),
        PerLayer(Range(kRateBufferSize, kAlways, 0, 0, 2147483647)),
        Range(kInitialBufferLevel, kIdle, 0, 0, 100000000),
        Range(kReserved46, kIdle, 0, 0, 51),
        Choice(kAdaptiveQp, kIdle, 0, {0, 1}),
        Choice(kTuning66, kIdle, 2, {0, 2, 1, 3}),
        Flag(kTuning67, kIdle, 0),
        Flag(kCodingToolFlag68, kIdle, 1),
        Flag(kCodingToolFlag69, kIdle, 1),
        Flag(kTuning70, kIdle, 1),
        Flag(kTuning71, kIdle, 1),
        Flag(kTuning72, kIdle, 1),
        Range(kTuning73, kIdle, 4, 1, 255),
        Range(kTuning74, kIdle, 4, 1, 255),
        Range(kTuning75, kIdle, 8, 2, 255),
        Range(kTuning76, kIdle, 8, 2, 255),
        Range(kTuning77, kIdle, 12, 2, 255),
        Range(kTuning78, kIdle, 12, 2, 255),
        Range(kTuning79, kIdle, 16, 4, 255),
        Range(kTuning80, kIdle, 16, 4, 255),
        Choice(kTuning81, kIdle, 2, {2, 1, 0}),
        Range(kTuning82, kIdle, 0, 0, 65536),
        Range(kTuning83, kIdle, 0, 0, 65536),
        Range(kTuning84, kIdle, 0, 0, 65536),
        Range(kTuning85, kIdle, 0, 0, 65536),
        Flag(kTuning86, kIdle, 0),
        Flag(kTuning87, kIdle, 0),
        Flag(kTuning88, kIdle, 0),
        Flag(kTuning89, kIdle, 0),
        Flag(kTuning90, kIdle, 0),
        Flag(kTuning91, kIdle, 0),
        Flag(kTuning92, kIdle, 0),
        Flag(kTuning93, kIdle, 0),
        Range(kPictureNumber, kAlways, 0, 0, 4294967295),
        HandleOf(kReconstructed),
        Choice(kPictureTypeRequest, kAlways, 0, {0, 1, 2, 3, 4}),
        Flag(kReserved99, kAlways, 0),
        HandleOf(kReadBuffer),
        HandleOf(kQpMapBuffer),
        Choice(kQpMapMode, kAlways, 0, {0, 1, 2, 3, 4}),
        Range(kBlockRateLimit, kNever, 0, 0, 0),
        Choice(kInputOption, kIdle, 0, {0, 1, 2, 3, 4}),
        Choice(kInputFlagB, kIdle, 0, {0, 1}),
        Choice(kInputFlagC, kIdle, 0, {0, 1}),
        Choice(kInputDepth, kIdle, 0, {0, 1, 2}),
        Choice(kInputFlagA, kIdle, 0, {0, 1}),
        Choice(kOutputOption, kIdle, 0, {0, 1, 2, 3, 4}),
        Choice(kOutputFlagC, kIdle, 0, {0, 1}),
        Choice(kHasTenBits, kIdle, 0, {0, 1}),
        Choice(kOutputFlagA, kIdle, 0, {0, 1}),
        Flag(kSaoDisabled, kIdle, 1, {1, 0}),
        Range(kSessionWord, kIdle, 0, 0, 4294967295),
        Choice(kPreEncodeMode, kIdle, 0, {0, 1, 15}),
        Range(kAdaptiveQpStrength, kIdle, 6, 0, 10),
        Flag(kInsertDelimiters, kAlways, 1),
        Choice(kPictureFlag128, kAlways, 0, {0, 1}),
        HandleOf(kWrittenBuffer),
        Choice(kWritesBuffer, kAlways, 0, {0, 1}),
        HandleOf(kReadPicture),
        Choice(kLongTermMode, kIdle, 0, {0, 1}),
    });
}();

}  // namespace

constinit const SessionProperties::Description Hevc102Property::kDescription{
    .properties = kProperties102, .rules = kHevcRules<Hevc102Property>, .layerSelect = kLayerSelect};

/// Removes the choices that the GPU doesn't have, and adds those of large pictures.
void Hevc102Property::Limit(SessionProperties& session, const EncodeConfig& config) {
    const bool isNewer = config.generationC || config.generationD;
    if (!config.readsOtherFormats) {
        session.LimitChoices(kInputKind, config.generationC ? 3 : 2);
        session.LimitChoices(kInputOption, 1);
        session.LimitChoices(kOutputOption, 1);
        session.LimitChoices(kInputFlagB, 1);
        session.LimitChoices(kInputDepth, config.generationC ? 2 : 1);
        if (!config.generationC) session.LimitChoices(kHasTenBits, 1);
    }
    if (!config.qpMap) session.LimitChoices(kQpMapMode, 1);
    if (isNewer) {
        session.SetInitial(kSaoDisabled, 0);
    } else {
        session.LimitChoices(kSaoDisabled, 1);
    }
    if (config.encodes8K) {
        constexpr int64_t kMostTreeBlocks = 8704;  // of 64 x 64 samples, in 8192 x 4352
        session.LimitRange(kWidth, 192, 8192);
        session.LimitRange(kHeight, 128, 4352);
        session.LimitRange(kCtbsPerSlice, 1, kMostTreeBlocks);
        session.LimitRange(kCtbsPerSliceSegment, 1, kMostTreeBlocks);
    }
    if (config.multiSlice) session.LimitRange(kOutputsPerPicture, 1, 64);
    session.Fix(kBlockRateLimit, config.blocksPerSecond);
}

}  // namespace mmd
