#pragma once

#include <array>
#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Scales NV12 pictures into NV12, YV12 or YUY2 by drawing: six taps each way, chosen by the ratio, with a
/// first step to half the size where that is too much for them. The surfaces in between are kept.
class VpScalePass {
public:
    explicit VpScalePass(GpuDevice& device) : device_(device) {}

    /// Rectangles count pixels; `rotation` is clockwise, in degrees.
    Status Run(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
               const SurfaceRect& from, uint32_t rotation = 0);

private:
    /// What a ratio, old size by new size, asks for in one direction.
    struct Filter {
        float ratio = 0;
        float firstFactor = 1;  ///< of the first step: 1 or 2
        /// Parts of the two sharpening kernels, in the first step and in the main one.
        std::array<std::array<float, 2>, 2> parts{};
        float sharpness = 0;  ///< added at the end
    };
    /// A picture, and what of it is shown.
    struct Shown {
        VideoSurface* surface = nullptr;
        SurfaceRect rect{};
    };

    static Filter FilterFor(float ratio);
    /// Makes the surfaces in between, and computes the weights if the ratios are new.
    Status Prepare(const SurfaceRect& to, const SurfaceRect& from, bool isTurned, bool isProtected);
    Status WriteWeights(OwnedSurface& weights, size_t step);
    /// Luma and chroma may go to different surfaces.
    Status ScalePicture(const Shown& luma, const Shown& chroma, const Shown& from,
                        const VideoSurface& weights, uint32_t rotation);
    /// Sharpens the scaled picture into its destination.
    Status Finish(const Shown& to, bool isTurned);

    GpuDevice& device_;
    std::array<Filter, 2> filters_{};  ///< across and down the source
    OwnedSurface half_;                ///< after the first step
    OwnedSurface scaled_;              ///< before it is sharpened
    OwnedSurface firstWeights_;
    OwnedSurface mainWeights_;
};

}  // namespace mmd
