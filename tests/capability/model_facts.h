/*
 * Builds a fixed set of GPU facts in which only the family, the revision and the capability class
 * derived from them vary between callers.
 */
#pragma once

#include "capability/model/capability_class.h"
#include "capability/model/gpu_facts.h"

namespace mmd {

/// A GPU with 8 units at 800 MHz, 2 GiB of GDDR5, and one 1920 x 1080 display.
inline GpuFacts PlainGpu(uint32_t family, uint32_t revision) {
    constexpr uint32_t kEngineClock = 80000, kMemoryClock = 120000, kVideoClock = 60000;  // units of 10 kHz
    constexpr uint32_t kGddr5 = 32;
    GpuFacts gpu;
    gpu.family = family;
    gpu.revision = revision;
    gpu.capabilityClass = CapabilityClassOf(family, revision, 0);
    gpu.computeUnits = 8;
    // The operand is 64 bits wide because 2 << 30 is 2^31, too large for a 32-bit int.
    gpu.memorySize = uint64_t{2} << 30;
    gpu.memoryWidth = 128;
    gpu.memoryKind = kGddr5;
    gpu.memorySpeed = 4000;
    gpu.platformYear = 2016;
    gpu.currentClocks = EngineClocks{kEngineClock, kMemoryClock};
    gpu.playbackClocks = LevelClocks{kEngineClock, kMemoryClock, kVideoClock, kVideoClock};
    // Needs the playback clocks set first; playback then already has the highest clocks.
    gpu.highestClocks = gpu.playbackClocks;
    // These must agree with the constants above: 80000 * 10 kHz = 800 MHz, and 120000 gives 1200.
    gpu.sustainableClocks = SustainableClocks{.engine = 800, .units = 8, .memory = 1200};  // MHz
    gpu.displays[0] = {1920, 1080, 60, 32};
    gpu.desktopArea = 1920 * 1080;
    return gpu;
}

}  // namespace mmd
