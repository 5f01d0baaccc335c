#include "capability/engine/record_match.h"

#include <algorithm>
#include <bit>
#include <iterator>

#include "capability/model/cap_table_file.h"
#include "capability/model/decode_classes.h"
#include "capability/model/gpu_facts.h"

namespace mmd {
namespace {

// What a use case requires is in its `ModePart`. `kCapabilityAny` in a field: no requirement.

constexpr uint32_t kGddr5 = 32;  ///< as in `GpuFacts::memoryKind`

/// The values of `ModePart::platformKind`. Integrated GPUs use the computer's memory. Only for some of them,
/// a use case may also require memory at a side port, and a fast link to the processor.
enum PlatformKind : uint32_t { kDiscrete = 0, kIntegratedWithLink = 1, kIntegrated = 2 };

bool IsAtLeast(uint64_t value, uint32_t needed) { return needed == kCapabilityAny || value >= needed; }

/// `clock` is in units of 10 kHz, and may be 2.5 % too low.
bool IsClockAtLeast(uint32_t clock, uint32_t neededMHz) {
    const auto tolerated = static_cast<uint64_t>(static_cast<float>(clock) * 1.025f + 0.5f);
    return neededMHz == kCapabilityAny || tolerated >= uint64_t{neededMHz} * kClockUnitsPerMHz;
}

/// Whether the use cases of a capability class, a group of GPUs, also require clocks of the engines that
/// process and decode video. Those of the other classes only require clocks of shader units and memory.
bool RequiresVideoClocks(uint32_t capabilityClass) {
    return capabilityClass >= 27 && capabilityClass != 31 && capabilityClass < kAnyCapabilityClass;
}

}  // namespace

/// Finds out whether the table has use cases for this very GPU, or for boards of this maker.
RecordMatch::RecordMatch(std::span<const CapabilityRecord> table, const GpuFacts& gpu)
    : gpu_(gpu),
      hasOwnDevice_(std::ranges::any_of(
          table, [&](const CapabilityRecord& record) { return record.mode.deviceId == gpu.deviceId; })),
      hasOwnSubvendor_(std::ranges::any_of(table, [&](const CapabilityRecord& record) {
          return record.mode.subvendorId == gpu.subvendorId && gpu.subvendorId != kCapabilityAny;
      })) {}

/// Checks the requirements for integrated GPUs. Discrete ones have none.
bool RecordMatch::IsForPlatform(const ModePart& mode) const {
    const auto& [channels, sidePortMHz, sidePortSize, linkMHz, linkWidth] = mode.platformNeeds;
    const auto isClockMet = [](uint32_t clock, uint32_t neededMHz) {
        return neededMHz == kCapabilityAny || clock >= uint64_t{neededMHz} * kClockUnitsPerMHz;
    };
    const bool hasChannels = IsAtLeast(gpu_.memoryChannels, channels);
    if (mode.platformKind == kIntegrated) return hasChannels;
    if (mode.platformKind != kIntegratedWithLink) return true;
    return hasChannels && isClockMet(gpu_.sidePortClock, sidePortMHz) &&
           IsAtLeast(gpu_.sidePortSize, sidePortSize) && isClockMet(gpu_.linkClock, linkMHz) &&
           IsAtLeast(gpu_.linkWidth, linkWidth);
}

/// Whether the use case is for this operating system. `mask` has bits for generations of systems, for service
/// packs, and for 32-bit processes on 64-bit systems. Each that applies has to be set.
bool RecordMatch::IsForSystem(uint32_t mask) const {
    constexpr uint32_t kServicePack0 = 1 << 16, k32BitOn64Bit = 1 << 30;
    // By `GpuFacts::systemGeneration`. The two newest share a bit. Bits between these are for 32-bit builds.
    constexpr uint32_t kSystems[] = {0, 1 << 1, 1 << 3, 1 << 5, 1 << 7, 1 << 9, 1 << 9};
    if (mask == kCapabilityAny) return true;
    const uint32_t servicePack = gpu_.servicePack <= 3 ? gpu_.servicePack : 0;  // others count as none
    if (!(mask & kServicePack0 << servicePack)) return false;
    if (gpu_.is32BitOn64Bit && !(mask & k32BitOn64Bit)) return false;
    return gpu_.systemGeneration < std::size(kSystems) && (mask & kSystems[gpu_.systemGeneration]) != 0;
}

/// Checks what doesn't change while the computer runs: GPU, board, memory size, operating system and CPU. If
/// the table has use cases for this very GPU or board maker, the general ones don't count.
bool RecordMatch::IsForHardware(const CapabilityRecord& record) const {
    const ModePart& mode = record.mode;
    const bool isForGpu = mode.deviceId == (hasOwnDevice_ ? gpu_.deviceId : kCapabilityAny);
    const bool isForBoard = mode.subvendorId == (hasOwnSubvendor_ ? gpu_.subvendorId : kCapabilityAny);
    const uint64_t memoryMB = gpu_.memorySize >> 20;
    if (!isForGpu || !isForBoard || !IsAtLeast(memoryMB, mode.minMemoryMB) || !IsForPlatform(mode) ||
        !IsForSystem(mode.osMask) || !IsAtLeast(gpu_.processorCores, mode.minProcessorCores)) {
        return false;
    }
    // The number of units is only tested for capability classes from 50 on, and for these older ones, whose
    // use cases are also for a single power limit.
    constexpr uint32_t kOlderClasses[] = {32, 33, 34, 37, 38, 39, 43, 44, 45, 46};
    const bool isNewer = mode.classId >= 50 && mode.classId < kAnyCapabilityClass;
    const bool isOlder = std::ranges::find(kOlderClasses, mode.classId) != std::end(kOlderClasses);
    if (!isNewer && !isOlder) return true;
    return IsAtLeast(gpu_.renderBackends, mode.minRenderBackends) &&
           IsAtLeast(gpu_.computeUnits, mode.minComputeUnits) &&
           (isNewer || mode.powerLimit == kCapabilityAny || mode.powerLimit == gpu_.powerLimit);
}

/// Whether the memory has one of the types in the use case's mask. Memory of an unknown type passes. So does
/// any memory if the use case is for all platforms, or for `kIntegratedWithLink` in classes before 13.
bool RecordMatch::IsForMemoryType(const ModePart& mode) const {
    if (mode.memoryTypeMask == kCapabilityAny || mode.platformKind > kIntegrated) return true;
    if (mode.platformKind == kIntegratedWithLink && mode.classId < 13) return true;
    constexpr uint32_t kLastType = 128;
    const uint32_t type = gpu_.memoryKind.value_or(0);
    const bool isKnown = std::has_single_bit(type) && type <= kLastType;
    return !isKnown || (mode.memoryTypeMask & type);
}

bool RecordMatch::HasMemoryWidth(const CapabilityRecord& record) const {
    return IsAtLeast(gpu_.memoryWidth, record.mode.minMemoryWidth);
}

/// Checks the requirements for clocks and the memory's type.
bool RecordMatch::HasClocks(const CapabilityRecord& record) const {
    constexpr uint32_t kStereoDisplay = 16;  // in `displayFlags`
    const ModePart& mode = record.mode;
    const EngineClocks current = gpu_.currentClocks.value_or(EngineClocks{});
    LevelClocks clocks = gpu_.playbackClocks.value_or(LevelClocks{});
    clocks.engine = current.engine;
    clocks.memory = current.memory;
    if (RequiresVideoClocks(mode.classId)) {
        const auto hasHdInterlaced = [](uint32_t decode) {
            return decode != kCapabilityAny && (decode & decode_class::kHdInterlaced);
        };
        // Stereo and two interlaced HD streams run at the highest power level, so its clocks count.
        const bool isDemanding =
            (mode.displayFlags & kStereoDisplay) ||
            (hasHdInterlaced(record.features.decode) && hasHdInterlaced(record.features.decodeSecond));
        if (isDemanding) clocks = gpu_.highestClocks.value_or(LevelClocks{});
        if (!IsClockAtLeast(clocks.video, mode.thirdClockMHz) ||
            !IsClockAtLeast(clocks.decode, mode.fourthClockMHz))
            return false;
    }
    const uint32_t memoryClock = mode.platformKind == kDiscrete ? clocks.memory : gpu_.sharedMemoryClock;
    return IsClockAtLeast(clocks.engine, mode.engineClockMHz) &&
           IsClockAtLeast(memoryClock, mode.memoryClockMHz) && IsForMemoryType(mode);
}

/// Checks the engine clock, without tolerance, and the memory's bandwidth.
bool RecordMatch::HasBandwidth(const CapabilityRecord& record) const {
    const ModePart& mode = record.mode;
    const EngineClocks current = gpu_.currentClocks.value_or(EngineClocks{});
    if (mode.engineClockMHz != kCapabilityAny &&
        uint64_t{mode.engineClockMHz} * kClockUnitsPerMHz > current.engine) {
        return false;
    }
    if (mode.memoryClockMHz == kCapabilityAny || mode.minMemoryWidth == kCapabilityAny) return true;
    // Compares bus width times clock. GDDR5 transfers twice as much per cycle. A width of 0 is the GPU's own.
    const uint64_t width = mode.minMemoryWidth != 0 ? mode.minMemoryWidth : gpu_.memoryWidth;
    const bool wantsGddr5 = mode.memoryTypeMask != kCapabilityAny && (mode.memoryTypeMask & kGddr5);
    const uint64_t needed = width * mode.memoryClockMHz * (wantsGddr5 ? 2 : 1);
    const uint32_t clock = mode.platformKind == kDiscrete ? current.memory : gpu_.sharedMemoryClock;
    const uint64_t available =
        uint64_t{gpu_.memoryWidth} * (clock / kClockUnitsPerMHz) * (gpu_.memoryKind == kGddr5 ? 2 : 1);
    return available >= needed;
}

}  // namespace mmd
