#pragma once

#include <cstdint>

namespace sim {

/// Which GPU is simulated.
struct GpuModel {
    uint32_t family = 130;
    uint32_t revision = 80;
    uint64_t clockHz = 100'000'000;  // ticks of the GPU clock in a second
    uint32_t engineInstance = 0;     // which of several decode engines the library drives
    uint64_t reportBytes = 768;      // of the first encode engine; its firmware for tests tells more
};

}  // namespace sim
