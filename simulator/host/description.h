#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "platform/machine.h"
#include "simulator/host/faults.h"

namespace sim {

constexpr uint64_t operator""_MiB(unsigned long long count) { return count << 20; }

/// A model of GPU, as the host driver identifies it.
struct Chip {
    uint32_t family = 0;
    uint32_t revision = 0;
    uint32_t deviceId = 0;
    uint32_t pciRevision = 0;
    uint32_t addressingEngine = 0;
    uint32_t addressingRegister = 0;     ///< value of register 0x263E, which describes the memory layout
    std::span<const uint8_t> engines{};  ///< the host's numbers for its engines (`mmd/adapter_fields.h`)
    uint32_t shaderEngines = 2;
    uint32_t arraysPerEngine = 2;
};

/// "on 130.80", for test messages.
inline std::string NameOf(const Chip& chip) {
    return "on " + std::to_string(chip.family) + "." + std::to_string(chip.revision);
}

namespace detail {
/// Numbers of the engines that a GPU has. 3 and 28 decode video; 41 both decodes and encodes.
inline constexpr std::array<uint8_t, 9> kSeparateEngines{3, 4, 8, 9, 19, 20, 22, 23, 33};
inline constexpr std::array<uint8_t, 10> kPairedEngines{4, 8, 9, 19, 28, 29, 30, 31, 32, 33};
inline constexpr std::array<uint8_t, 7> kCombinedEngines{4, 8, 9, 19, 29, 33, 41};
}  // namespace detail

/// Describes the GPU of this family and revision, with the engines that such GPUs have.
constexpr Chip ChipFor(uint32_t family, uint32_t revision) {
    Chip chip{.family = family,
              .revision = revision,
              .deviceId = 0x7000 + family,
              .addressingEngine = family < 141 ? 10u : 13u,
              .addressingRegister = family < 141 ? 0u : 0x040830C2u,
              .engines = detail::kSeparateEngines};
    if (family >= 142) {
        const bool paired =
            (family == 142 && revision <= 130) || (family == 143 && (revision < 40 || revision >= 208));
        chip.engines = paired ? std::span<const uint8_t>(detail::kPairedEngines) : detail::kCombinedEngines;
    }
    return chip;
}

/// A typical GPU of each family.
inline constexpr Chip kChip110 = ChipFor(110, 0);
inline constexpr Chip kChip120 = ChipFor(120, 20);
inline constexpr Chip kChip125 = ChipFor(125, 1);
inline constexpr Chip kChip130 = ChipFor(130, 80);
inline constexpr Chip kChip135 = ChipFor(135, 97);
inline constexpr Chip kChip141 = ChipFor(141, 0);
inline constexpr Chip kChip142 = ChipFor(142, 1);
inline constexpr Chip kChip143 = ChipFor(143, 0);
inline constexpr Chip kChip146 = ChipFor(146, 1);
inline constexpr std::array kChipOfEachFamily{kChip110, kChip120, kChip125, kChip130, kChip135,
                                              kChip141, kChip142, kChip143, kChip146};

/// Highest clocks in MHz, and the number of compute units.
struct Clocks {
    uint32_t engine = 1200;
    uint32_t memory = 1750;
    uint32_t video = 600;
    uint32_t decode = 600;
    uint32_t units = 16;
};

std::vector<mmd::platform::DisplayMode> UsualDisplays();
std::map<std::string, std::string> UsualDriverValues();

/// The simulated computer: its GPU, displays, settings and driver. Tests change what matters to them.
struct HostDescription {
    ~HostDescription();  // Not inline, as those of `Machine`.

    Chip chip = kChip130;
    uint64_t visibleMemory = 256_MiB;  ///< video memory that the CPU can access
    uint64_t hiddenMemory = 3840_MiB;
    std::string memoryType = "GDDR5";
    uint32_t memoryBusBits = 256;
    uint32_t memoryChannels = 8;
    Clocks clocks{};
    std::vector<mmd::platform::DisplayMode> displays = UsualDisplays();
    std::vector<uint32_t> displayTurns{};  ///< clockwise rotation in quarter turns; missing values are 0
    /// Text values of the device's settings key.
    std::vector<std::pair<std::string, std::string>> settings{};
    bool overlay = true;    ///< displays can show an overlay above the desktop
    bool underlay = false;  ///< and a plane below it
    bool syncObjects = true;
    bool cachedClocks = false;     ///< record B has a table of clock levels
    bool decodeForbidden = false;  ///< the kernel-mode driver forbids decoding
    /// The host tiles pictures unless the library has asked for linear surfaces, as most real hosts do.
    bool tilesPictures = false;
    /// Text values of the driver's own registry key.
    std::map<std::string, std::string> driverValues = UsualDriverValues();
    /// Registers of the GPU as the driver reads them, in addition to the one that `chip` has. All others are
    /// 0.
    std::map<uint32_t, uint32_t> registers{};
    /// Profiles that the driver keeps for applications, by the application's name.
    std::map<std::string, std::vector<std::byte>> profiles{};
    /// What the library sees of the operating system.
    mmd::platform::Machine machine{};
    FaultPlan faults{};
};

}  // namespace sim
