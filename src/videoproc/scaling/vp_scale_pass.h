#pragma once

#include <array>
#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Scales NV12 pictures into NV12, YV12 or YUY2 by drawing, with six taps each way. Weights depend on the
/// ratio. Strong downscaling takes a first step to half the size. Intermediate surfaces are kept.
class VpScalePass {
public:
    explicit VpScalePass(GpuDevice& device) : device_(device) {}

    /// Rectangles count pixels; `rotation` is clockwise, in degrees.
    Status Run(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
               const SurfaceRect& from, uint32_t rotation = 0);

private:
    /// The filter for a ratio, old size by new size, in one direction.
    struct Filter {
        float ratio = 0;
        float firstFactor = 1;  ///< of the first step: 1 or 2
        /// Shares of the two sharpening kernels, in the first step and in the main one.
        std::array<std::array<float, 2>, 2> shares{};
        float sharpness = 0;  ///< added at the end
    };
    /// A picture, and its visible part.
    struct Shown {
        VideoSurface* surface = nullptr;
        SurfaceRect rect{};
    };

    static Filter FilterFor(float ratio);
    Status Prepare(const SurfaceRect& to, const SurfaceRect& from, bool isTurned, bool isProtected);
    Status WriteWeights(OwnedSurface& weights, size_t step);
    Status ScalePicture(const Shown& luma, const Shown& chroma, const Shown& from,
                        const VideoSurface& weights, uint32_t rotation);
    Status Finish(const Shown& to, bool isTurned);

    GpuDevice& device_;
    std::array<Filter, 2> filters_{};  ///< across and down the source
    OwnedSurface half_;                ///< after the first step
    OwnedSurface scaled_;              ///< before it is sharpened
    OwnedSurface firstWeights_;
    OwnedSurface mainWeights_;
};

}  // namespace mmd
