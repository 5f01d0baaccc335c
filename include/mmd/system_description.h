#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace mmd {

/// A computer that a program describes to learn which features of video quality would run there. Fields are
/// those that the library finds out about its own computer; "word" fields aren't read. Clocks are in units of
/// 10 kHz.
struct SystemDescription {
    static constexpr uint32_t kVersion = 1;
    /// Bits of `platform`: an application uses the display exclusively; frames are composed; the display
    /// shows stereo pictures.
    static constexpr uint32_t kExclusive = 1 << 1, kComposesFrames = 1 << 3, kStereoDisplay = 1 << 12;

    uint32_t version = kVersion;
    uint32_t size = sizeof(SystemDescription);
    uint32_t choices = 0;               ///< what the user has chosen in the control panel, in groups of bits
    uint32_t furtherChoices = 0;        ///< the same
    std::array<char, 12> memoryKind{};  ///< such as "GDDR5"
    uint32_t engineClock = 0;           ///< of the shader units
    uint32_t memoryClock = 0;
    uint32_t videoClock = 0;    ///< of the engine that processes video
    uint32_t decodeClock = 0;   ///< of the engine that decodes
    uint32_t desktopWidth = 0;  ///< pixels
    uint32_t desktopHeight = 0;
    uint32_t overlaysInUse = 0;
    uint32_t memoryRateFactor = 0;  ///< transfers in a clock cycle
    uint32_t activeDecoders = 0;    ///< at the moment
    float tuningScale = 0;
    float memoryBandwidth = 0;
    uint32_t platform = 0;
    uint32_t deviceId = 0;
    uint32_t family = 0;
    uint32_t revision = 0;
    uint64_t memorySize = 0;   ///< bytes
    uint32_t memoryWidth = 0;  ///< bits of the memory bus
    uint32_t word9 = 0;
    uint32_t word10 = 0;
    uint32_t linkClock = 0;
    uint32_t linkWidth = 0;          ///< lanes of the bus between GPU and CPU
    uint32_t sharedMemoryClock = 0;  ///< of system memory that the GPU uses as its own
    uint32_t memoryChannels = 0;
    uint32_t sidePortClock = 0;  ///< of memory that such a GPU has besides
    uint32_t sidePortSize = 0;
    uint32_t word17 = 0;
    uint32_t renderBackends = 0;
    uint32_t computeUnits = 0;
    uint32_t powerLimit = 0;
    uint32_t word19 = 0;
    uint32_t word20 = 0;
    uint32_t processorCores = 0;  ///< of the CPU
    uint32_t subvendorId = 0;
    // The streams that it decodes: flag of the codec, and size of the pictures. 0: none.
    std::array<uint32_t, 2> codecs{};
    std::array<uint32_t, 2> widths{};
    std::array<uint32_t, 2> heights{};
    std::array<uint32_t, 4> reserved188{};
    // The part of the picture that it shows, in pixels.
    float shownBottom = 0;
    float shownTop = 0;
    float shownRight = 0;
    uint32_t shownLeft = 0;
    uint32_t isInterlaced = 0;
    std::array<uint32_t, 3> reserved224{};
    uint32_t capabilityClass = 0;  ///< class of GPUs with the same use cases (`ModePart::classId`)
};
static_assert(sizeof(SystemDescription) == 240);
static_assert(offsetof(SystemDescription, memorySize) == 88 && offsetof(SystemDescription, codecs) == 164 &&
              offsetof(SystemDescription, shownBottom) == 204 &&
              offsetof(SystemDescription, isInterlaced) == 220);

/// Which features of video quality run on the described computer.
struct SystemReport {
    uint32_t version = 1;
    uint32_t size = sizeof(SystemReport);
    uint32_t isRefused = 0;  ///< 1: the description has another version or size; all other fields are 0
    /// Classes of streams that can be decoded: of a first stream, and of a second one.
    std::array<uint32_t, 2> decodeClasses{};
    uint32_t composesPictures = 0;  ///< 1: frames of several layers can be composed
    uint32_t reserved24 = 0;
    /// Of composed frames: width, height, bits per pixel, frames per second.
    std::array<uint32_t, 4> largestOutput{};
    // Features, as bits: those that the computer supports, those that can run now, and those that run.
    uint32_t supported = 0;
    uint32_t available = 0;
    uint32_t running = 0;
    SystemDescription system{};  ///< the description, unchanged
};
static_assert(sizeof(SystemReport) == 296 && offsetof(SystemReport, system) == 56);

/// The `data` of the command, to a device of `private_device::kCapabilityReport`. Neither record need be
/// aligned.
struct SystemReportRequest {
    const void* system = nullptr;  ///< a `SystemDescription`
    void* report = nullptr;        ///< gets a `SystemReport`
};

}  // namespace mmd
