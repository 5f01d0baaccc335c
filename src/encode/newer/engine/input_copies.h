#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "encode/framework/allocation_pool.h"
#include "encode/framework/rgb_matrix.h"
#include "gpu/video_surface.h"

namespace mmd {

/// Makes copies of an application's surfaces for an encode engine: of pictures whose format or layout the
/// engine can't read, and of surfaces that the application may change before the engine has read them.
class InputCopies {
public:
    /// `width`, `height`: of the stream's pictures.
    InputCopies(GpuDevice& device, uint32_t width, uint32_t height)
        : device_(device), width_(width), height_(height) {}

    /// Copies the part of a picture that the stream shows, in `format`. `colors`: how RGB is converted if
    /// `format` is YUV. Empty if there is no memory or no conversion between the formats.
    AllocationRef MakePicture(VideoSurface& picture, SurfaceFormat format, const StreamColors& colors);
    /// Copies all of a surface that isn't the stream's picture.
    AllocationRef Make(VideoSurface& surface);

private:
    struct Pool {
        uint32_t width, height;
        SurfaceFormat format;
        bool isProtected;  ///< copies of protected pictures have to be protected, too
        std::unique_ptr<AllocationPool> surfaces;
    };

    AllocationPool& PoolFor(uint32_t width, uint32_t height, SurfaceFormat format, bool isProtected);
    AllocationRef Copy(AllocationPool& pool, VideoSurface& surface, const StreamColors* colors);

    GpuDevice& device_;
    const uint32_t width_, height_;
    std::vector<Pool> pools_;
};

}  // namespace mmd
