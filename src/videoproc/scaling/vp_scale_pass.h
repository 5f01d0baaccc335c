#pragma once

#include <array>
#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Scales NV12 to NV12, YV12 or YUY2 with shaders that have six taps horizontally and vertically. The weights
/// suit the ratio, and the result is sharpened. If the picture gets much smaller, a first step halves it.
/// "Vp": video processing. Blits use it if `BlitOptions::usesVpScalePass` is set.
class VpScalePass {
public:
    explicit VpScalePass(GpuDevice& device) : device_(device) {}

    /// Rectangles are in pixels; `rotation` is clockwise, in degrees. Fails on GPUs without the shaders.
    Status Run(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
               const SurfaceRect& from, uint32_t rotation = 0);

private:
    /// The filter for a ratio, old size by new size, in one direction.
    struct Filter {
        float ratio = 0;
        float firstFactor = 1;                         ///< ratio of the first step: 1 (there is none) or 2
        std::array<std::array<float, 2>, 2> shares{};  ///< weights of the sharpening kernels, by step
        float sharpness = 0;                           ///< strength of the last pass, which sharpens
    };
    /// A picture, and the part of it that is read or written.
    struct Shown {
        VideoSurface* surface = nullptr;
        SurfaceRect rect{};
    };

    static Filter FilterFor(float ratio);
    Status Prepare(const SurfaceRect& to, const SurfaceRect& from, bool isRotated, bool isProtected);
    Status WriteWeights(OwnedSurface& weights, size_t step);
    Status ScalePicture(const Shown& luma, const Shown& chroma, const Shown& from,
                        const VideoSurface& weights, uint32_t rotation);
    Status Finish(const Shown& to, bool isRotated);

    GpuDevice& device_;
    std::array<Filter, 2> filters_{};  ///< for the columns and the rows of the source
    OwnedSurface half_;                ///< the result of the first step; null if there is none
    OwnedSurface scaled_;              ///< the result of the main step
    OwnedSurface firstWeights_;        ///< from `WriteWeights`
    OwnedSurface mainWeights_;
};

}  // namespace mmd
