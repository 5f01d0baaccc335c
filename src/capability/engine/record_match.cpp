#include "capability/engine/record_match.h"

#include <algorithm>
#include <array>
#include <bit>
#include <iterator>

#include "capability/model/decode_classes.h"
#include "capability/model/gpu_facts.h"

namespace mmd {
namespace {

// A use case says what certain features need of the computer. `kCapabilityAny` in a field: no requirement.

constexpr uint32_t kGddr5 = 32;  ///< as in `GpuFacts::memoryKind`

bool IsAtLeast(uint64_t value, uint32_t needed) { return needed == kCapabilityAny || value >= needed; }

/// `clock` is in units of 10 kHz, and may be 2.5 % too low.
bool IsClockAtLeast(uint32_t clock, uint32_t neededMHz) {
    const auto tolerated = static_cast<uint64_t>(static_cast<float>(clock) * 1.025f + 0.5f);
    return neededMHz == kCapabilityAny || tolerated >= uint64_t{neededMHz} * kClockUnitsPerMHz;
}

/// Whether the use cases of a capability class also need clocks for video and decode engines.
bool HasFourClocks(uint32_t capabilityClass) {
    return (capabilityClass >= 27 && capabilityClass <= 30) ||
           (capabilityClass >= 32 && capabilityClass <= 0x0FFFFFFE);
}

}  // namespace

/// Finds out whether the table has use cases for this very GPU, or for boards of this maker.
RecordMatch::RecordMatch(std::span<const CapabilityRecord> table, const GpuFacts& gpu)
    : gpu_(gpu),
      namesDevice_(std::ranges::any_of(
          table, [&](const CapabilityRecord& record) { return record.mode.deviceId == gpu.deviceId; })),
      namesSubvendor_(std::ranges::any_of(table, [&](const CapabilityRecord& record) {
          return record.mode.subvendorId == gpu.subvendorId && gpu.subvendorId != kCapabilityAny;
      })) {}

/// Checks the requirements for integrated GPUs (`platformKind` 1 and 2): channels of the shared memory, clock
/// and size of the memory at the GPU's side port, clock and width of the link to the processor.
bool RecordMatch::IsForPlatform(const ModePart& mode) const {
    const uint32_t* needs = mode.platformNeeds;
    const auto isClockMet = [](uint32_t clock, uint32_t needed) {
        return needed == kCapabilityAny || clock >= uint64_t{needed} * kClockUnitsPerMHz;
    };
    if (mode.platformKind != 1 && mode.platformKind != 2) return true;
    if (!IsAtLeast(gpu_.memoryChannels, needs[0])) return false;
    return mode.platformKind == 2 ||
           (isClockMet(gpu_.sidePortClock, needs[1]) && IsAtLeast(gpu_.sidePortSize, needs[2]) &&
            isClockMet(gpu_.linkClock, needs[3]) && IsAtLeast(gpu_.linkWidth, needs[4]));
}

/// Whether the use case is for this operating system. The mask has a bit for each generation of systems, for
/// each service pack, and for 32-bit processes on 64-bit systems.
bool RecordMatch::IsForSystem(uint32_t mask) const {
    constexpr uint32_t kFirstServicePack = 1 << 16, k32BitOn64Bit = 1 << 30;
    // By generation, as in `GpuFacts::systemGeneration`; the two newest share a bit.
    constexpr uint32_t kSystems[] = {0, 1 << 1, 1 << 3, 1 << 5, 1 << 7, 1 << 9, 1 << 9};
    if (mask == kCapabilityAny) return true;
    if (!(mask & kFirstServicePack << (gpu_.servicePack <= 3 ? gpu_.servicePack : 0))) return false;
    if (gpu_.is32BitOn64Bit && !(mask & k32BitOn64Bit)) return false;
    return gpu_.systemGeneration < std::size(kSystems) && (mask & kSystems[gpu_.systemGeneration]) != 0;
}

/// Checks hardware and system. If the table has use cases for this GPU or board maker, others don't count.
bool RecordMatch::IsForHardware(const CapabilityRecord& record) const {
    const ModePart& mode = record.mode;
    if (mode.deviceId != (namesDevice_ ? gpu_.deviceId : kCapabilityAny) ||
        mode.subvendorId != (namesSubvendor_ ? gpu_.subvendorId : kCapabilityAny) ||
        !IsAtLeast(gpu_.memorySize >> 20, mode.minMemoryMB) || !IsForPlatform(mode) ||
        !IsForSystem(mode.osMask) || !IsAtLeast(gpu_.processorCores, mode.minProcessorCores)) {
        return false;
    }
    // Only the use cases of these capability classes, and of newer ones, say how many units they need.
    constexpr uint32_t kUnitClasses[] = {32, 33, 34, 37, 38, 39, 43, 44, 45, 46};
    const bool isNewer = mode.classId >= 50 && mode.classId <= 0x0FFFFFFE;  // 0x0FFFFFFF: any class
    const bool isOlder = std::ranges::find(kUnitClasses, mode.classId) != std::end(kUnitClasses);
    if (!isNewer && !isOlder) return true;
    return IsAtLeast(gpu_.renderBackends, mode.minRenderBackends) &&
           IsAtLeast(gpu_.computeUnits, mode.minComputeUnits) &&
           (isNewer || mode.powerLimit == kCapabilityAny || mode.powerLimit == gpu_.powerLimit);
}

/// Whether the memory has one of the types in the use case's mask. Unknown types pass, and so do integrated
/// GPUs of `platformKind` 1 in the oldest classes.
bool RecordMatch::IsForMemoryType(const ModePart& mode) const {
    const bool isTested =
        mode.platformKind == 0 || mode.platformKind == 2 || (mode.platformKind == 1 && mode.classId >= 13);
    const uint32_t kind = gpu_.memoryKind.value_or(0);
    const bool isKnown = std::has_single_bit(kind) && kind <= 128;
    return mode.memoryTypeMask == kCapabilityAny || !isTested || !isKnown || (mode.memoryTypeMask & kind);
}

bool RecordMatch::HasMemoryWidth(const CapabilityRecord& record) const {
    return IsAtLeast(gpu_.memoryWidth, record.mode.minMemoryWidth);
}

/// Checks the requirements for clocks and the memory's type.
bool RecordMatch::HasClocks(const CapabilityRecord& record) const {
    constexpr uint32_t kStereoDisplay = 1 << 4;
    const ModePart& mode = record.mode;
    const auto hasHdInterlaced = [](uint32_t decode) {
        return decode != kCapabilityAny && (decode & decode_class::kHdInterlaced);
    };
    // Stereo and two interlaced HD streams run at the highest power level, so its clocks count.
    const bool isDemanding =
        (mode.displayFlags & kStereoDisplay) ||
        (hasHdInterlaced(record.features.decode) && hasHdInterlaced(record.features.decodeSecond));
    const EngineClocks current = gpu_.currentClocks.value_or(EngineClocks{});
    const LevelClocks playback = gpu_.playbackClocks.value_or(LevelClocks{});
    const LevelClocks highest = gpu_.highestClocks.value_or(LevelClocks{});
    std::array<uint32_t, 4> clocks{current.engine, current.memory, playback.video, playback.decode};
    if (HasFourClocks(mode.classId)) {
        if (isDemanding) clocks = {highest.engine, highest.memory, highest.video, highest.decode};
        if (!IsClockAtLeast(clocks[2], mode.thirdClockMHz) || !IsClockAtLeast(clocks[3], mode.fourthClockMHz))
            return false;
    }
    const uint32_t memoryClock = mode.platformKind != 0 ? gpu_.sharedMemoryClock : clocks[1];
    return IsClockAtLeast(clocks[0], mode.engineClockMHz) &&
           IsClockAtLeast(memoryClock, mode.memoryClockMHz) && IsForMemoryType(mode);
}

/// Checks the engine clock and the memory's bandwidth.
bool RecordMatch::HasBandwidth(const CapabilityRecord& record) const {
    const ModePart& mode = record.mode;
    const EngineClocks current = gpu_.currentClocks.value_or(EngineClocks{});
    if (mode.engineClockMHz != kCapabilityAny &&
        uint64_t{mode.engineClockMHz} * kClockUnitsPerMHz > current.engine) {
        return false;
    }
    if (mode.memoryClockMHz == kCapabilityAny || mode.minMemoryWidth == kCapabilityAny) return true;
    // Compares bus width times clock. GDDR5 transfers twice as much per clock cycle.
    const uint64_t width = mode.minMemoryWidth != 0 ? mode.minMemoryWidth : gpu_.memoryWidth;
    const bool wantsGddr5 = mode.memoryTypeMask != kCapabilityAny && (mode.memoryTypeMask & kGddr5);
    const uint64_t needed = width * mode.memoryClockMHz * (wantsGddr5 ? 2 : 1);
    const uint32_t clock = mode.platformKind != 0 ? gpu_.sharedMemoryClock : current.memory;
    const uint64_t available =
        uint64_t{gpu_.memoryWidth} * (clock / kClockUnitsPerMHz) * (gpu_.memoryKind == kGddr5 ? 2 : 1);
    return available >= needed;
}

}  // namespace mmd
