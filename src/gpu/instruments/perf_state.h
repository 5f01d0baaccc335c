#pragma once

#include <cstdint>

namespace mmd {

/// How much a device has processed so far.
struct FrameCount {
    uint32_t ended = 0;        ///< frames
    bool hasBegun = false;     ///< whether there was a first frame; earlier commands belong to none
    uint32_t submissions = 0;  ///< submissions to the graphics engine
};

/// Where times in reports begin: at the first one that was reported. 0 before that.
struct ReportOrigins {
    uint64_t gpuTicks = 0;
    int64_t cpuTicks = 0;
};

}  // namespace mmd
