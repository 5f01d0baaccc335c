#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "encode/framework/allocation_pool.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Copies pictures that the engine can't read where they are, or that the application may change before it
/// does.
class InputCopies {
public:
    InputCopies(MmdDeviceBase& device, uint32_t width, uint32_t height)
        : device_(device), width_(width), height_(height) {}

    /// Empty when there is no memory or no way from one format to the other.
    AllocationRef Make(VideoSurface& picture, SurfaceFormat format);

private:
    struct Pool {
        SurfaceFormat format;
        bool isMarked;  ///< as pictures that the host has marked
        std::unique_ptr<AllocationPool> surfaces;
    };

    AllocationPool& PoolFor(SurfaceFormat format, bool isMarked);

    MmdDeviceBase& device_;
    const uint32_t width_, height_;
    std::vector<Pool> pools_;
};

}  // namespace mmd
