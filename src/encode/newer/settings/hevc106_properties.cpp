#include "encode/newer/settings/hevc106_properties.h"

#include <array>

#include "encode/newer/settings/hevc_common_properties.h"

namespace mmd {
namespace {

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

constinit const SessionProperties::Description Hevc106Property::kDescription{
    .properties = kProperties106,
    .rules = kHevcRules<Hevc106Property>,
    .layerSelect = kLayerSelect,
    .ignoresEqualValues = true};

}  // namespace mmd
