#pragma once

#include <cstdint>

#include "services/status.h"

namespace mmd {

class GpuDevice;

/// How busy the GPU was between two times, and its clocks in MHz. The driver chooses the unit of the loads.
struct EngineActivity {
    uint32_t total = 0;        ///< load of the whole GPU
    uint32_t graphics = 0;     ///< load by graphics
    uint32_t video = 0;        ///< load by video
    uint32_t engineClock = 0;  ///< of the shader units
    uint32_t decodeClock = 0;  ///< of the engine that decodes
    uint32_t videoClock = 0;   ///< of the engine that processes video
    uint64_t start = 0;        ///< first time, in ticks of the GPU's clock
    uint64_t end = 0;          ///< second time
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
