#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace mmd {

/// A computer that a program describes, to learn which features of video quality would run there. Clocks are
/// in units of 10 kHz.
struct SystemDescription {
    static constexpr uint32_t kVersion = 1;

    uint32_t version = kVersion;
    uint32_t size = sizeof(SystemDescription);
    uint32_t choices = 0;
    uint32_t furtherChoices = 0;
    std::array<char, 12> memoryKind{};
    uint32_t engineClock = 0;
    uint32_t memoryClock = 0;
    uint32_t videoClock = 0;
    uint32_t decodeClock = 0;
    uint32_t desktopWidth = 0;
    uint32_t desktopHeight = 0;
    uint32_t overlaysInUse = 0;
    uint32_t memoryRateFactor = 0;
    uint32_t activeDecoders = 0;
    float tuningScale = 0;
    float memoryBandwidth = 0;
    uint32_t platform = 0;
    uint32_t deviceId = 0;
    uint32_t family = 0;
    uint32_t revision = 0;
    uint64_t memorySize = 0;
    uint32_t memoryWidth = 0;
    uint32_t word9 = 0;
    uint32_t word10 = 0;
    uint32_t linkClock = 0;
    uint32_t linkWidth = 0;
    uint32_t sharedMemoryClock = 0;
    uint32_t memoryChannels = 0;
    uint32_t sidePortClock = 0;
    uint32_t sidePortSize = 0;
    uint32_t word17 = 0;
    uint32_t renderBackends = 0;
    uint32_t computeUnits = 0;
    uint32_t powerLimit = 0;
    uint32_t word19 = 0;
    uint32_t word20 = 0;
    uint32_t processorCores = 0;
    uint32_t subvendorId = 0;
    std::array<uint32_t, 18> streams{};  ///< for the program's own command
    uint32_t capabilityClass = 0;
};
static_assert(sizeof(SystemDescription) == 240);
static_assert(offsetof(SystemDescription, memorySize) == 88 && offsetof(SystemDescription, streams) == 164);

}  // namespace mmd
