#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace mmd {

/// A computer that a program describes, to learn which features of video quality would run there. Clocks are
/// in units of 10 kHz.
struct SystemDescription {
    static constexpr uint32_t kVersion = 1;
    /// Bits of `platform`.
    static constexpr uint32_t kExclusive = 1 << 1, kComposesFrames = 1 << 3, kStereoDisplay = 1 << 12;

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
    // The streams that it decodes: the codec's flag and the size of each.
    std::array<uint32_t, 2> codecs{};
    std::array<uint32_t, 2> widths{};
    std::array<uint32_t, 2> heights{};
    std::array<uint32_t, 4> reserved188{};
    // The part of the picture that it shows.
    float shownBottom = 0;
    float shownTop = 0;
    float shownRight = 0;
    uint32_t shownLeft = 0;
    uint32_t isInterlaced = 0;
    std::array<uint32_t, 3> reserved224{};
    uint32_t capabilityClass = 0;
};
static_assert(sizeof(SystemDescription) == 240);
static_assert(offsetof(SystemDescription, memorySize) == 88 && offsetof(SystemDescription, codecs) == 164 &&
              offsetof(SystemDescription, shownBottom) == 204 &&
              offsetof(SystemDescription, isInterlaced) == 220);

/// Which features of video quality run on a described computer.
struct SystemReport {
    uint32_t version = 1;
    uint32_t size = sizeof(SystemReport);
    uint32_t isRefused = 0;                   ///< the description has another form; nothing follows
    std::array<uint32_t, 2> decodeClasses{};  ///< of a first stream, and of one beside it
    uint32_t composesPictures = 0;
    uint32_t reserved24 = 0;
    std::array<uint32_t, 4> largestOutput{};  ///< of composed pictures: width, height, depth and rate
    // Each a word with all features: those that the computer supports, that it offers now, and that run.
    uint32_t supported = 0;
    uint32_t available = 0;
    uint32_t running = 0;
    SystemDescription system{};
};
static_assert(sizeof(SystemReport) == 296 && offsetof(SystemReport, system) == 56);

/// What the command for such reports carries. Neither record need be aligned.
struct SystemReportRequest {
    const void* system = nullptr;
    void* report = nullptr;
};

}  // namespace mmd
