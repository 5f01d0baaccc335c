#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"

// Records of driver requests about clocks and power: parameters, which follow the `DriverRequestFrame`, and
// answers. The codes are in driver_codes.h. Clocks are in units of 10 kHz where nothing else is said.
// "Engine" without an addition means the shader units. `size` and `sizeAgain` hold the bytes that the driver
// expects; reserved fields hold what it expects there.

namespace mmd {

/// Kinds of power requests that a driver may accept: the parameter of `driver_request::kPowerSupport`.
enum class PowerCapability : uint32_t {
    Displays = 8,          ///< requests for a display
    QueueMode = 9,         ///< a mode in which video work is queued
    ContextRequests = 14,  ///< clocks requested for one context at a time
};

/// Answer to `driver_request::kPowerSupport`.
struct PowerSupportAnswer {
    /// Bytes of the answer. Only the one for displays has the last field.
    static constexpr size_t SizeFor(PowerCapability capability) {
        return capability == PowerCapability::Displays ? 28 : 24;
    }

    uint32_t size = 20;
    uint32_t sizeAgain = 20;
    std::array<uint32_t, 4> values{};  ///< not 0: the driver accepts such requests
    uint32_t reserved24 = 0;
};
static_assert(sizeof(PowerSupportAnswer) == 28 && offsetof(PowerSupportAnswer, values) == 8);

/// Parameters of `driver_request::kPowerState`: clocks that a context or a group of engines needs. They hold
/// until the next request with the same `handle`. The library doesn't release power states: the driver has to
/// end each with the last context that has its number (`HostContextRequest::flags`).
struct PowerStateRequest {
    /// Values of `kind`; groups count from `kFirstGroup`.
    static constexpr uint32_t kContext = 3, kFirstGroup = 9;

    uint32_t kind = kContext;
    uint32_t handle = 0;     ///< power state that is changed; 0: a new one
    uint32_t reserved8 = 0;  ///< 3 for contexts
    uint32_t lowestEngineClock = 0;
    uint32_t lowestMemoryClock = 0;
    uint32_t engineClock = 0;  ///< wanted clock; 0: any, as for all of these
    uint32_t memoryClock = 0;
    uint32_t reserved28[5]{};
    uint32_t reserved48 = 0;  ///< 1 for contexts
    uint32_t reserved52[3]{};
    uint32_t highestVideoClock = 0;
    uint32_t highestDecodeClock = 0;
    uint32_t fewestUnits = 0;  ///< fewest shader units that stay switched on
    uint32_t reserved76[14]{};
};
static_assert(sizeof(PowerStateRequest) == 132 && offsetof(PowerStateRequest, lowestEngineClock) == 12 &&
              offsetof(PowerStateRequest, reserved48) == 48 &&
              offsetof(PowerStateRequest, highestVideoClock) == 64);

/// Answer to `driver_request::kPowerState`.
struct PowerStateAnswer {
    uint32_t size = 136;
    uint32_t sizeAgain = 136;
    uint32_t reserved8 = 0;
    uint32_t handle = 0;  ///< the power state
    uint32_t reserved16[7]{};
    uint32_t result = 0;  ///< 0: success
    uint32_t reserved48[23]{};
};
static_assert(sizeof(PowerStateAnswer) == 140 && offsetof(PowerStateAnswer, handle) == 12 &&
              offsetof(PowerStateAnswer, result) == 44);

/// Clocks that an engine needs; 0: any.
struct ClockRequest {
    uint32_t engine = 0;
    uint32_t memory = 0;
    uint32_t decode = 0;
    uint32_t load = 0;  ///< pixels of a picture, or the clock that the engine needs for them

    bool operator==(const ClockRequest&) const = default;
};

/// Bounds within which the driver may choose an engine's clocks; 0: none.
struct ClockBounds {
    uint32_t lowestEngine = 0;
    uint32_t reserved4[3]{};
    uint32_t highestVideo = 0;
    uint32_t reserved20 = 0;
    uint32_t highestDecode = 0;
    uint32_t reserved28 = 0;
    uint32_t fewestUnits = 0;  ///< fewest shader units that stay switched on
};
static_assert(offsetof(ClockBounds, highestVideo) == 16 && offsetof(ClockBounds, highestDecode) == 24 &&
              offsetof(ClockBounds, fewestUnits) == 32);

/// Clocks that an encoder needs; 0: any.
struct EncoderClocks {
    uint32_t lowestEngine = 0;
    uint32_t lowestMemory = 0;
    uint32_t engine = 0;
    uint32_t memory = 0;
    uint32_t reserved16 = 0;
    uint32_t lowestEngineAgain = 0;  ///< the same as `lowestEngine`
};
static_assert(sizeof(EncoderClocks) == 24 && offsetof(EncoderClocks, lowestEngineAgain) == 20);

/// Parameters of `driver_request::kEngineClocks`, with one of the three records above. The driver answers an
/// `EngineClockAnswer`, or an `EngineActivityAnswer` if `kind` is about activity. Clocks hold until the next
/// request for the engine. Encoders don't release theirs: the driver has to end them with the engine's
/// context.
template <typename Clocks>
struct EngineClockRequest {
    /// Requests for clocks come in two modes; the second one's number follows.
    enum Kind : uint32_t {
        kRequest = 1,
        kStartActivity = 3,  ///< begins to measure how busy the GPU is
        kStopActivity = 4,
        kReadActivity = 5  ///< reads what was measured
    };
    static constexpr uint32_t kModes = 2;  ///< number of modes in which clocks can be requested

    uint32_t reserved0 = 92;
    uint32_t reserved4[2]{};
    uint32_t engine = 0;       ///< the driver's number
    uint32_t kind = kRequest;  ///< requests clocks; in the driver's second mode the number is one higher
    uint32_t reserved20 = 0;   ///< 2 for two kinds of encoders
    uint32_t reserved24 = 0;
    Clocks clocks{};
    uint32_t reserved[24 - sizeof(Clocks) / 4]{};
};
static_assert(sizeof(EngineClockRequest<ClockRequest>) == 124 &&
              sizeof(EngineClockRequest<ClockBounds>) == 124 &&
              sizeof(EngineClockRequest<EncoderClocks>) == 124 &&
              offsetof(EngineClockRequest<ClockRequest>, engine) == 12 &&
              offsetof(EngineClockRequest<ClockRequest>, clocks) == 28);

/// Answer to a request for clocks.
struct EngineClockAnswer {
    /// Values of `result`; with `kOffersOthers` the driver offers other clocks.
    static constexpr uint32_t kDone = 0, kOffersOthers = 20;

    uint32_t size = 64;
    uint32_t reserved4 = 64;
    uint32_t reserved8[3]{};
    uint32_t result = kDone;
    uint32_t reserved24 = 0;
    uint32_t offeredEngine = 0;
    uint32_t offeredMemory = 0;
    uint32_t reserved36[8]{};
};
static_assert(sizeof(EngineClockAnswer) == 68 && offsetof(EngineClockAnswer, result) == 20 &&
              offsetof(EngineClockAnswer, offeredEngine) == 28);

/// How busy the GPU was between two times. Clocks are in MHz.
struct EngineActivityAnswer {
    static constexpr uint32_t kLeastFilled = 56;  ///< `filled` must be at least this for a valid answer

    uint32_t size = 64;
    uint32_t filled = 64;  ///< bytes that the driver has filled in
    uint32_t total = 0;    ///< load of the whole GPU, as the driver measures it
    uint32_t graphics = 0;
    uint32_t video = 0;
    uint32_t result = EngineClockAnswer::kDone;
    uint32_t engineClock = 0;
    uint32_t decodeClock = 0;
    uint32_t videoClock = 0;
    Packed<uint64_t> start;  ///< first time, in ticks of the GPU's clock
    Packed<uint64_t> end;    ///< second time
    uint32_t reserved52[4]{};
};
static_assert(sizeof(EngineActivityAnswer) == 68 && offsetof(EngineActivityAnswer, result) == 20 &&
              offsetof(EngineActivityAnswer, start) == 36 && offsetof(EngineActivityAnswer, end) == 44);

/// Answer to `driver_request::kSustainableClocks`: clocks that the GPU can sustain. Drivers fill in either
/// the first two values or the other three.
struct SustainableClocksAnswer {
    uint32_t size = 32;
    uint32_t sizeAgain = 32;
    uint32_t engine = 0;
    uint32_t units = 0;  ///< active shader units
    uint32_t otherEngine = 0;
    uint32_t otherMemory = 0;
    uint32_t otherUnits = 0;
    uint32_t reserved28[2]{};
};
static_assert(sizeof(SustainableClocksAnswer) == 36 && offsetof(SustainableClocksAnswer, otherUnits) == 24);

/// Answer to `driver_request::kCountClockLevels`.
struct ClockLevelCount {
    uint32_t size = 4;
    uint32_t count = 0;
};
static_assert(sizeof(ClockLevelCount) == 8);

/// Start of the answer to `driver_request::kClockLevels`. `count` records follow.
struct ClockLevelList {
    uint32_t size = 48;
    uint32_t sizeAgain = 48;
    uint32_t count = 0;
    uint32_t reserved12[2]{};
};
static_assert(sizeof(ClockLevelList) == 20 && offsetof(ClockLevelList, count) == 8);

/// Highest and lowest clocks of a power level.
struct ClockLevel {
    uint32_t engine = 0;
    uint32_t memory = 0;
    uint32_t lowestEngine = 0;
    uint32_t lowestMemory = 0;
    uint32_t reserved16[4]{};
};
static_assert(sizeof(ClockLevel) == 32 && offsetof(ClockLevel, lowestEngine) == 8);

}  // namespace mmd
