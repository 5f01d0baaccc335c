#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "encode/framework/allocation_pool.h"
#include "encode/framework/rgb_matrix.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Copies what the engine can't read where it is, or what the application may change before it does.
class InputCopies {
public:
    /// The size of the stream's pictures.
    InputCopies(GpuDevice& device, uint32_t width, uint32_t height)
        : device_(device), width_(width), height_(height) {}

    /// As much of a picture as the stream shows; `colors` are for those in RGB. Empty when there is no memory
    /// or no way from one format to the other.
    AllocationRef MakePicture(VideoSurface& picture, SurfaceFormat format, const StreamColors& colors);
    /// All of a surface that holds something else.
    AllocationRef Make(VideoSurface& surface);

private:
    struct Pool {
        uint32_t width, height;
        SurfaceFormat format;
        bool isProtected;  ///< as pictures are that nobody may read
        std::unique_ptr<AllocationPool> surfaces;
    };

    AllocationPool& PoolFor(uint32_t width, uint32_t height, SurfaceFormat format, bool isProtected);
    AllocationRef Copy(AllocationPool& pool, VideoSurface& surface, const StreamColors* colors);

    GpuDevice& device_;
    const uint32_t width_, height_;
    std::vector<Pool> pools_;
};

}  // namespace mmd
