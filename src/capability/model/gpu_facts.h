#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "mmd/driver_answers.h"
#include "module/adapter_info.h"
#include "power/decode_power_queue.h"

namespace mmd {

class AdapterCore;
class GpuDevice;

/// What use cases are judged by: the GPU, its memory, the platform and the displays, all read at one moment.
/// Without a device, the facts that only the kernel-mode driver knows are missing. Clocks are in units of 10
/// kHz.
struct GpuFacts {
    struct Display {
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t refreshRate = 0;   ///< Hz; 0 when the host has not told it
        uint32_t bitsPerPixel = 0;  ///< 0 likewise

        bool operator==(const Display&) const = default;
    };

    static GpuFacts Read(const AdapterCore& adapter, GpuDevice* device);
    /// Clocks that the driver refused to tell now are those that it told before.
    void KeepClocksOf(const GpuFacts& earlier);

    // The GPU.
    uint32_t family = 0;
    uint32_t revision = 0;
    uint32_t deviceId = 0;
    uint32_t subvendorId = 0;
    uint32_t capabilityClass = 0;
    uint32_t computeUnits = 0;
    uint32_t renderBackends = 0;
    uint32_t powerLimit = 0;
    uint32_t memoryFigure = 0;

    // Its memory.
    uint64_t memorySize = 0;             ///< bytes
    uint32_t memoryWidth = 0;            ///< bits
    std::optional<uint32_t> memoryKind;  ///< 1 DDR2, 2 DDR3, 4 GDDR2, 8 GDDR3, 16 GDDR4, 32 GDDR5, then newer
    uint32_t memoryChannels = 0;
    uint32_t sharedMemoryClock = 0;
    uint32_t sidePortClock = 0;
    uint32_t sidePortSize = 0;
    uint32_t linkClock = 0;  ///< to the processor
    uint32_t linkWidth = 0;

    // Clocks that the driver offers.
    std::optional<EngineClocks> currentClocks;
    std::optional<LevelClocks> playbackClocks;  ///< of the level for playback
    std::optional<LevelClocks> highestClocks;
    std::optional<SustainableClocks> sustainableClocks;  ///< in MHz

    // The platform.
    uint32_t systemGeneration = 0;  ///< 3 to 6; newer systems have higher numbers
    uint32_t servicePack = 0;
    uint32_t platformYear = 0;  ///< a year
    uint32_t processorCores = 0;
    bool hasOwnProcessor = false;  ///< of the GPU's own maker
    bool is64Bit = false;          ///< the process
    bool is32BitOn64Bit = false;
    bool isComposed = false;              ///< the desktop is
    bool isHybrid = false;                ///< a second GPU can take over
    uint32_t playbackLevel = 0;           ///< that the user's power scheme asks for
    bool allowsQualityOnBattery = false;  ///< the user decides what runs then

    // What developers set for the capability model. Percentages of a picture's time; 1 to 99 count.
    float integratedBudget = -1;
    float hybridBudget = -1;
    float discreteBudget = -1;
    uint32_t lowestMemoryClock = 0;  ///< MHz, in use cases

    // The displays.
    std::array<Display, kDisplayTargetCount> displays{};
    uint32_t desktopArea = 0;  ///< pixels
    uint32_t areaAt60Hz = 0;   ///< as if each display were drawn 60 times a second
    bool spansDisplays = false;

    size_t CountDisplays() const;
    uint64_t GetLargestDisplay() const;  ///< pixels
    /// The only display shows the desktop smaller or larger than it is.
    bool HasScaledDesktop() const;
};

}  // namespace mmd
