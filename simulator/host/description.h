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

/// A GPU as the host driver knows it.
struct Chip {
    uint32_t family = 0;
    uint32_t revision = 0;
    uint32_t deviceId = 0;
    uint32_t pciRevision = 0;
    uint32_t addressingEngine = 0;
    uint32_t addressingRegister = 0;  ///< what register 0x263E holds
    std::span<const uint8_t> engines{};
    uint32_t shaderEngines = 2;
    uint32_t arraysPerEngine = 2;
};

/// For messages.
inline std::string NameOf(const Chip& chip) {
    return "on " + std::to_string(chip.family) + "." + std::to_string(chip.revision);
}

namespace detail {
inline constexpr std::array<uint8_t, 9> kSeparateEngines{3, 4, 8, 9, 19, 20, 22, 23, 33};
inline constexpr std::array<uint8_t, 10> kPairedEngines{4, 8, 9, 19, 28, 29, 30, 31, 32, 33};
inline constexpr std::array<uint8_t, 7> kCombinedEngines{4, 8, 9, 19, 29, 33, 41};
}  // namespace detail

constexpr Chip ChipFor(uint32_t family, uint32_t revision) {
    Chip chip{.family = family,
              .revision = revision,
              .deviceId = 0x7000 + family,
              .addressingEngine = family < 141 ? 10u : 13u,
              .addressingRegister = family < 141 ? 0u : 0x040830C2u,
              .engines = detail::kSeparateEngines};
    if (family == 142 || family == 143 || family == 146) {
        const bool paired =
            (family == 142 && revision <= 130) || (family == 143 && (revision < 40 || revision >= 208));
        chip.engines = paired ? std::span<const uint8_t>(detail::kPairedEngines) : detail::kCombinedEngines;
    }
    return chip;
}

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

/// Clocks in MHz.
struct Clocks {
    uint32_t engine = 1200;
    uint32_t memory = 1750;
    uint32_t video = 600;
    uint32_t decode = 600;
    uint32_t units = 16;
};

std::vector<mmd::platform::DisplayMode> UsualDisplays();
std::map<std::string, std::string> UsualDriverValues();

/// The computer that the library meets. Each member is a fact that a test may change on its own.
struct HostDescription {
    ~HostDescription();  // Not inline, as those of `Machine`.

    Chip chip = kChip130;
    uint64_t visibleMemory = 256_MiB;
    uint64_t hiddenMemory = 3840_MiB;
    std::string memoryType = "GDDR5";
    uint32_t memoryBusBits = 256;
    uint32_t memoryChannels = 8;
    Clocks clocks{};
    std::vector<mmd::platform::DisplayMode> displays = UsualDisplays();
    std::vector<uint32_t> displayTurns{};  ///< clockwise, in quarters; displays without a value are upright
    /// Text values of the device's settings key.
    std::vector<std::pair<std::string, std::string>> settings{};
    bool overlay = true;
    bool underlay = false;
    bool syncObjects = true;
    bool cachedClocks = false;
    bool decodeForbidden = false;
    /// Pictures lie in tiles wherever nobody has asked for rows, as most hosts keep them.
    bool tilesPictures = false;
    /// The texts in the driver's own registry key.
    std::map<std::string, std::string> driverValues = UsualDriverValues();
    /// Registers of the GPU as the driver reads them, besides the chip's own; all others are 0.
    std::map<uint32_t, uint32_t> registers{};
    /// What the driver keeps for applications, by their names.
    std::map<std::string, std::vector<std::byte>> profiles{};
    /// Anything else of the computer.
    mmd::platform::Machine machine{};
    FaultPlan faults{};
};

}  // namespace sim
