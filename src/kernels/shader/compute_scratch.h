#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Scratch memory: what threads of compute programs have for themselves, beside their registers. A device has
/// one buffer for all programs, and a protected one for those that work on protected pictures. They are made
/// when a program runs, as only then it is known which one it needs.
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
