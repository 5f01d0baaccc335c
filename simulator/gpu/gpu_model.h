#pragma once

#include <cstdint>

namespace sim {

/// The GPU that is simulated.
struct GpuModel {
    uint32_t family = 130;
    uint32_t revision = 80;
    uint64_t clockHz = 100'000'000;  // ticks of the GPU clock in a second
    uint32_t engineInstance = 0;     // index of the decode engine that the library uses
    uint64_t reportBytes = 768;  // size of the first encode engine's reports; test firmware has larger ones
};

}  // namespace sim
