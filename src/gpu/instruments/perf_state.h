#pragma once

#include <cstdint>

namespace mmd {

/// What a device has processed so far.
struct FrameCount {
    uint32_t ended = 0;
    bool hasBegun = false;     ///< the first one; before, commands belong to no frame
    uint32_t submissions = 0;  ///< to the graphics engine, whatever they hold
};

/// Reports count time from the first moments that one of them told.
struct ReportOrigins {
    uint64_t gpuTicks = 0;
    int64_t cpuTicks = 0;
};

}  // namespace mmd
