#pragma once

#include <cstdint>

#include "services/status.h"

namespace mmd {

class GpuDevice;

/// How busy the GPU was between `start` and `end`, two times of its own clock, and its clocks in MHz.
struct EngineActivity {
    uint32_t total = 0;
    uint32_t graphics = 0;
    uint32_t video = 0;
    uint32_t engineClock = 0;
    uint32_t decodeClock = 0;
    uint32_t videoClock = 0;
    uint64_t start = 0;
    uint64_t end = 0;
};

/// The driver measures the GPU's activity between `Start` and `Stop`. `Read` returns the result so far.
enum class ActivityQuery : uint32_t { Start = 0, Stop = 1, Read = 2 };

/// The service that asks the kernel-mode driver how busy the GPU is.
class ActivitySource {
public:
    virtual Status QueryEngineState(GpuDevice& device, ActivityQuery query,
                                    EngineActivity* activity = nullptr) = 0;

protected:
    ~ActivitySource() = default;
};

}  // namespace mmd
