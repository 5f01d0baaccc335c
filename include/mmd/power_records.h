#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"

// What the kernel-mode driver is asked about clocks and power: the parameters of driver requests, which lie
// behind their frame, and the answers. Clocks are in units of 10 kHz.

namespace mmd {

/// What can be asked of the kernel-mode driver's power management.
enum class PowerCapability : uint32_t {
    Displays = 8,
    QueueMode = 9,
    ContextRequests = 14,  ///< clocks requested for one context at a time
};

/// The answer to `driver_request::kPowerSupport`, whose one parameter is a `PowerCapability`.
struct PowerSupportAnswer {
    /// Only the answer for displays has the last word.
    static constexpr size_t SizeFor(PowerCapability capability) {
        return capability == PowerCapability::Displays ? 28 : 24;
    }

    uint32_t size = 20;
    uint32_t sizeAgain = 20;
    std::array<uint32_t, 4> values{};
    uint32_t reserved24 = 0;
};
static_assert(sizeof(PowerSupportAnswer) == 28 && offsetof(PowerSupportAnswer, values) == 8);

/// For `driver_request::kPowerState`: clocks for one context, or for a group of engines.
struct PowerStateRequest {
    static constexpr uint32_t kContext = 3, kFirstGroup = 9;

    uint32_t kind = kContext;
    uint32_t handle = 0;     ///< 0 makes a new state
    uint32_t reserved8 = 0;  ///< 3 for contexts
    uint32_t lowestEngineClock = 0;
    uint32_t lowestMemoryClock = 0;
    uint32_t engineClock = 0;
    uint32_t memoryClock = 0;
    uint32_t reserved28[5]{};
    uint32_t reserved48 = 0;  ///< 1 for contexts
    uint32_t reserved52[3]{};
    uint32_t highestVideoClock = 0;
    uint32_t highestDecodeClock = 0;
    uint32_t fewestUnits = 0;
    uint32_t reserved76[14]{};
};
static_assert(sizeof(PowerStateRequest) == 132 && offsetof(PowerStateRequest, lowestEngineClock) == 12 &&
              offsetof(PowerStateRequest, reserved48) == 48 &&
              offsetof(PowerStateRequest, highestVideoClock) == 64);

struct PowerStateAnswer {
    uint32_t size = 136;
    uint32_t sizeAgain = 136;
    uint32_t reserved8 = 0;
    uint32_t handle = 0;
    uint32_t reserved16[7]{};
    uint32_t result = 0;  ///< 0: done
    uint32_t reserved48[23]{};
};
static_assert(sizeof(PowerStateAnswer) == 140 && offsetof(PowerStateAnswer, handle) == 12 &&
              offsetof(PowerStateAnswer, result) == 44);

/// Clocks that an engine is to get; 0 asks for none.
struct ClockRequest {
    uint32_t engine = 0;
    uint32_t memory = 0;
    uint32_t decode = 0;
    uint32_t load = 0;  ///< the pixels of a picture, or the clock that the engine needs for them

    bool operator==(const ClockRequest&) const = default;
};

/// Bounds between which the driver may choose the clocks of an engine.
struct ClockBounds {
    uint32_t lowestEngine = 0;
    uint32_t reserved4[3]{};
    uint32_t highestVideo = 0;
    uint32_t reserved20 = 0;
    uint32_t highestDecode = 0;
    uint32_t reserved28 = 0;
    uint32_t fewestUnits = 0;
};
static_assert(offsetof(ClockBounds, highestVideo) == 16 && offsetof(ClockBounds, highestDecode) == 24 &&
              offsetof(ClockBounds, fewestUnits) == 32);

/// The clocks that an encoder needs.
struct EncoderClocks {
    uint32_t lowestEngine = 0;
    uint32_t lowestMemory = 0;
    uint32_t engine = 0;
    uint32_t memory = 0;
    uint32_t reserved16 = 0;
    uint32_t lowestEngineAgain = 0;
};
static_assert(sizeof(EncoderClocks) == 24 && offsetof(EncoderClocks, lowestEngineAgain) == 20);

/// For `driver_request::kEngineClocks`, with one of the three records above. Its answer is one of the two
/// below.
template <typename Clocks>
struct EngineClockRequest {
    /// Requests for clocks come in two modes; the second one's number follows.
    enum Kind : uint32_t { kRequest = 1, kStartActivity = 3, kStopActivity = 4, kReadActivity = 5 };
    static constexpr uint32_t kModes = 2;

    uint32_t reserved0 = 92;
    uint32_t reserved4[2]{};
    uint32_t engine = 0;  ///< as the driver numbers them
    uint32_t kind = kRequest;
    uint32_t reserved20 = 0;  ///< 2 for two kinds of encoders
    uint32_t reserved24 = 0;
    Clocks clocks{};
    uint32_t reserved[24 - sizeof(Clocks) / 4]{};
};
static_assert(sizeof(EngineClockRequest<ClockRequest>) == 124 &&
              sizeof(EngineClockRequest<ClockBounds>) == 124 &&
              sizeof(EngineClockRequest<EncoderClocks>) == 124 &&
              offsetof(EngineClockRequest<ClockRequest>, engine) == 12 &&
              offsetof(EngineClockRequest<ClockRequest>, clocks) == 28);

struct EngineClockAnswer {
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

/// How busy the GPU was between two of its ticks. Here clocks are in MHz.
struct EngineActivityAnswer {
    static constexpr uint32_t kLeastFilled = 56;

    uint32_t size = 64;
    uint32_t filled = 64;  ///< bytes; the values are valid from `kLeastFilled` on
    uint32_t total = 0;
    uint32_t graphics = 0;
    uint32_t video = 0;
    uint32_t result = EngineClockAnswer::kDone;
    uint32_t engineClock = 0;
    uint32_t decodeClock = 0;
    uint32_t videoClock = 0;
    Packed<uint64_t> start;
    Packed<uint64_t> end;
    uint32_t reserved52[4]{};
};
static_assert(sizeof(EngineActivityAnswer) == 68 && offsetof(EngineActivityAnswer, result) == 20 &&
              offsetof(EngineActivityAnswer, start) == 36 && offsetof(EngineActivityAnswer, end) == 44);

/// The answer to `driver_request::kSustainableClocks`. Drivers fill the first two values or the others.
struct SustainableClocksAnswer {
    uint32_t size = 32;
    uint32_t sizeAgain = 32;
    uint32_t engine = 0;
    uint32_t units = 0;  ///< that are active
    uint32_t otherEngine = 0;
    uint32_t otherMemory = 0;
    uint32_t otherUnits = 0;
    uint32_t reserved28[2]{};
};
static_assert(sizeof(SustainableClocksAnswer) == 36 && offsetof(SustainableClocksAnswer, otherUnits) == 24);

/// The answer to `driver_request::kCountClockLevels`.
struct ClockLevelCount {
    uint32_t size = 4;
    uint32_t count = 0;
};
static_assert(sizeof(ClockLevelCount) == 8);

/// The answer to `driver_request::kClockLevels` begins with this; the levels follow.
struct ClockLevelList {
    uint32_t size = 48;
    uint32_t sizeAgain = 48;
    uint32_t count = 0;
    uint32_t reserved12[2]{};
};
static_assert(sizeof(ClockLevelList) == 20 && offsetof(ClockLevelList, count) == 8);

struct ClockLevel {
    uint32_t engine = 0;
    uint32_t memory = 0;
    uint32_t lowestEngine = 0;
    uint32_t lowestMemory = 0;
    uint32_t reserved16[4]{};
};
static_assert(sizeof(ClockLevel) == 32 && offsetof(ClockLevel, lowestEngine) == 8);

}  // namespace mmd
