#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Memory that the threads of compute programs have for themselves. A device has one buffer for all of them,
/// and another one for those that work on protected pictures. It is made when a program runs: only then is it
/// known which of the two that takes.
class ComputeScratch {
public:
    explicit ComputeScratch(GpuDevice& device) : device_(device) {}

    /// Gives each thread of the next dispatch so many dwords.
    Status Bind(uint32_t dwords);

private:
    GpuDevice& device_;
    std::array<OwnedSurface, 2> buffers_;  ///< the second one is protected
};

}  // namespace mmd
