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

/// What decides which use cases a GPU can run, all read at the same time. Clocks are in units of 10 kHz.
struct GpuFacts {
    /// All 0 for a display that isn't there.
    struct Display {
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t refreshRate = 0;   ///< Hz; 0 if the host hasn't reported it
        uint32_t bitsPerPixel = 0;  ///< 0 if unknown

        bool operator==(const Display&) const = default;
    };

    /// Without a device (null), clocks and displays are missing, which only the kernel-mode driver knows.
    static GpuFacts Read(const AdapterCore& adapter, GpuDevice* device);
    /// Copies the clocks from `earlier` that the driver hasn't reported this time.
    void KeepClocksOf(const GpuFacts& earlier);

    // The GPU.
    uint32_t family = 0;
    uint32_t revision = 0;
    uint32_t deviceId = 0;
    uint32_t subvendorId = 0;      ///< the maker of the board
    uint32_t capabilityClass = 0;  ///< the group of GPUs with the same rules for video quality
    uint32_t computeUnits = 0;
    uint32_t renderBackends = 0;
    uint32_t powerLimit = 0;   ///< configured thermal design power
    uint32_t memorySpeed = 0;  ///< the memory's speed, in a unit of the host's; fast GPUs have 3500 or more

    // Its memory.
    uint64_t memorySize = 0;             ///< bytes
    uint32_t memoryWidth = 0;            ///< bits
    std::optional<uint32_t> memoryKind;  ///< 1 DDR2, 2 DDR3, 4 GDDR2, 8 GDDR3, 16 GDDR4, 32 GDDR5, then newer
    uint32_t memoryChannels = 0;
    uint32_t sharedMemoryClock = 0;  ///< of the computer's memory, for integrated GPUs
    uint32_t sidePortClock = 0;      ///< of memory that only an integrated GPU uses
    uint32_t sidePortSize = 0;
    uint32_t linkClock = 0;  ///< of the link between an integrated GPU and the processor
    uint32_t linkWidth = 0;

    // Clocks; empty if the driver doesn't report them.
    std::optional<EngineClocks> currentClocks{};
    std::optional<LevelClocks> playbackClocks{};  ///< of the power level for playback
    std::optional<LevelClocks> highestClocks{};
    std::optional<SustainableClocks> sustainableClocks{};  ///< in MHz

    // The platform.
    uint32_t systemGeneration = 0;  ///< of the operating system: 3 to 6, from old to new
    uint32_t servicePack = 0;
    uint32_t platformYear = 0;  ///< when the platform came out
    uint32_t processorCores = 0;
    bool hasOwnProcessor = false;         ///< the processor comes from the GPU's maker
    bool is64Bit = false;                 ///< the process is
    bool is32BitOn64Bit = false;          ///< a 32-bit process on a 64-bit system
    bool isComposed = false;              ///< desktop composition is on
    bool isHybrid = false;                ///< a second GPU can take over
    uint32_t playbackLevel = 0;           ///< see `ComputerState::PlaybackLevel`
    bool allowsQualityOnBattery = false;  ///< the user decides which features run on battery

    // Settings for developers. Budgets are what features may take of a picture's time, in percent (1 to 99).
    float integratedBudget = -1;  ///< on integrated GPUs
    float hybridBudget = -1;      ///< if a second GPU can take over
    float discreteBudget = -1;
    uint32_t lowestMemoryClock = 0;  ///< that use cases request, in MHz

    std::array<Display, kDisplayTargetCount> displays{};
    uint32_t desktopArea = 0;    ///< pixels
    uint32_t areaAt60Hz = 0;     ///< pixels of all displays, each multiplied by its refresh rate / 60 Hz
    bool spansDisplays = false;  ///< one desktop extends over several displays

    size_t CountDisplays() const;
    uint64_t GetLargestDisplay() const;  ///< pixels
    /// Whether the only display shows a desktop of another size.
    bool HasScaledDesktop() const;
};

}  // namespace mmd
