#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Scratch memory of compute programs' threads, beside their registers. A device has one buffer for all, and
/// a protected one for protected pictures, made when a program runs: only then it is known which it needs.
class ComputeScratch {
public:
    explicit ComputeScratch(GpuDevice& device) : device_(device) {}

    /// Gives each thread of the next dispatch `dwords` of it.
    Status Bind(uint32_t dwords);

private:
    GpuDevice& device_;
    std::array<OwnedSurface, 2> buffers_;  ///< the second one is protected
};

}  // namespace mmd
