#include "encode/newer/settings/hevc_properties.h"

#include <array>

#include "encode/newer/settings/hevc_common_properties.h"

namespace mmd {
namespace {

/// All properties of a session: those that other interfaces have as well, and `kOwn`. Its rows have the
/// number, when the property can be set, its initial value, and either its choices or its minimum and
/// maximum. `Limit` adapts some of them to the GPU. Only the engine knows what flags and tuning values do.
/// Reserved properties have no effect.
constexpr auto kProperties102 = [] {
    using enum Hevc102Property::Id;
    constexpr Settable kAlways = Settable::Always, kIdle = Settable::WhileIdle, kNever = Settable::Never;
    constexpr std::array kOwn{
        Choice(kInputKind, kIdle, 0, {0, 1, 4, 2, 3, 5, 6, 7, 8}),
        Range(kHeight, kIdle, 1088, 128, 4096),
        Range(kReserved19, kIdle, 16, 1, 4294967294),
        Flag(kReserved23, kIdle, 1, {1, 0}),
        Flag(kReserved24, kIdle, 1, {1, 0}),
        Range(kReserved46, kIdle, 0, 0, 51),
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
        Choice(kPictureTypeRequest, kAlways, 0, {0, 1, 2, 3, 4}),
        Flag(kReserved99, kAlways, 0),
        Range(kBlockRateLimit, kNever, 0, 0, 0),
        Choice(kHasTenBits, kIdle, 0, {0, 1}),
        Flag(kSaoDisabled, kIdle, 1, {1, 0}),
    };
    return Join(HevcCommonProperties<Hevc102Property>(), EncodeEngineProperties<Hevc102Property>(), kOwn);
}();

/// All properties of a session: those that `Hevc102Property` has as well, and `kOwn`. Its rows have the
/// number, when the property can be set, its initial value, and either its choices or its minimum and
/// maximum. Only the engine knows what flags and tuning values do. Reserved properties have no effect.
constexpr auto kProperties106 = [] {
    using enum Hevc106Property::Id;
    constexpr Settable kAlways = Settable::Always, kIdle = Settable::WhileIdle;
    constexpr std::array kOwn{
        Choice(kReserved0, kIdle, 0, {0}),
        Range(kHeight, kIdle, 1088, 128, 2176),
        Range(kKeyPeriod, kIdle, 0, 0, 65535),
        Range(kKeyNumberPeriod, kIdle, 0, 0, 65535),
        Range(kReserved18, kIdle, 16, 1, 65535),
        Flag(kReserved22, kIdle, 1),
        Flag(kReserved23, kIdle, 1),
        Flag(kMarkLongTerm, kAlways, 0),
        Flag(kUseLongTermOnly, kAlways, 0),
        PerLayer(Range(kFrameRateNumerator, kIdle, 0, 0, 65535)),
        PerLayer(Range(kFrameRateDenominator, kIdle, 0, 0, 65535)),
        PerLayer(Range(kTargetBitrate, kAlways, 0, 0, 2147483647)),
        PerLayer(Range(kPeakBitrate, kAlways, 0, 0, 2147483647)),
        PerLayer(Range(kRateBufferSize, kIdle, 0, 0, 2147483647)),
        Range(kInitialBufferLevel, kIdle, 0, 0, 2147483647),
        Choice(kTuning64, kIdle, 2, {0, 2, 1, 3}),
        Flag(kTuning65, kIdle, 0),
        Flag(kTuning66, kIdle, 1),
        Flag(kTuning67, kIdle, 1),
        Flag(kTuning68, kIdle, 1),
        Flag(kTuning69, kIdle, 1),
        Flag(kTuning70, kIdle, 1),
        Range(kTuning71, kIdle, 4, 1, 255),
        Range(kTuning72, kIdle, 4, 1, 255),
        Range(kTuning73, kIdle, 8, 2, 255),
        Range(kTuning74, kIdle, 8, 2, 255),
        Range(kTuning75, kIdle, 16, 4, 255),
        Range(kTuning76, kIdle, 16, 4, 255),
        Range(kTuning77, kIdle, 12, 3, 255),
        Range(kTuning78, kIdle, 12, 3, 255),
        Choice(kTuning79, kIdle, 2, {2, 1, 0}),
        Range(kTuning80, kIdle, 0, 0, 65536),
        Range(kTuning81, kIdle, 0, 0, 65536),
        Range(kTuning82, kIdle, 0, 0, 65536),
        Range(kTuning83, kIdle, 0, 0, 65536),
        Flag(kTuning84, kIdle, 0),
        Flag(kTuning85, kIdle, 0),
        Flag(kTuning86, kIdle, 0),
        Flag(kTuning87, kIdle, 0),
        Flag(kTuning88, kIdle, 0),
        Flag(kTuning89, kIdle, 0),
        Choice(kPictureTypeRequest, kAlways, 0, {0, 1, 2, 3}),
        Flag(kReserved95, kAlways, 0),
        Flag(kInitFlag105, kIdle, 0),
        Flag(kInitFlag106, kIdle, 0),
        Flag(kTuning107, kIdle, 0),
        Flag(kTuning108, kIdle, 0),
    };
    return Join(HevcCommonProperties<Hevc106Property>(), kOwn);
}();

}  // namespace

constinit const SessionProperties::Description Hevc102Property::kDescription{
    .properties = kProperties102, .rules = kHevcRules<Hevc102Property>, .layerSelect = kLayerSelect};

/// Removes the choices that the GPU doesn't have, and allows larger pictures where it can encode them.
void Hevc102Property::Limit(SessionProperties& session, const EncodeConfig& config) {
    if (!config.readsOtherFormats) {
        // Generation C can encode ten bits even so, and has further choices for that.
        const bool canHaveTenBits = config.generationC;
        session.LimitChoices(kInputKind, canHaveTenBits ? 3 : 2);
        session.LimitChoices(kInputDepth, canHaveTenBits ? 2 : 1);
        if (!canHaveTenBits) session.LimitChoices(kHasTenBits, /*count=*/1);
        for (const Id id : {kInputOption, kInputFlagB, kOutputOption}) session.LimitChoices(id, /*count=*/1);
    }
    if (!config.qpMap) session.LimitChoices(kQpMapMode, /*count=*/1);
    // Only generations C and D have sample adaptive offset. On others, the flag's first choice remains, 1.
    if (config.generationC || config.generationD) {
        session.SetInitial(kSaoDisabled, 0);
    } else {
        session.LimitChoices(kSaoDisabled, /*count=*/1);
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

constinit const SessionProperties::Description Hevc106Property::kDescription{
    .properties = kProperties106,
    .rules = kHevcRules<Hevc106Property>,
    .layerSelect = kLayerSelect,
    .ignoresEqualValues = true};

}  // namespace mmd
