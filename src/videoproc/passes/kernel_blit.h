#pragma once

#include <array>
#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

// Stabilisation of shaking videos: draws planes rotated, scaled and moved a little, by shaders or kernels.

/// An affine transform from positions in the target to the source, both relative to the centre of the plane.
/// Rows of its matrix for x and y: factors of x and y, an unused number, and the translation, as a share of
/// the plane's width, also for y.
struct PlaneTransform {
    std::array<float, 4> across{1, 0, 0, 0};
    std::array<float, 4> down{0, 1, 0, 0};
};

/// What shaders read outside a plane: its nearest pixel, its mirror image, or a colour.
enum class PlaneOutside : uint32_t { Edge, Mirror, Border };

/// Shows the original picture in the left half, for comparison with the stabilised one.
struct PlaneComparison {
    float weight = 0;  ///< 0: no comparison
    float zoom = 1;    ///< of the original, as in the factors of a `PlaneTransform`: below 1 enlarges it
};

/// Draws a plane of one frame, transformed, with a colour around it.
struct PlaneWarp {
    const HwSurface& target;
    const HwSurface& source;
    SurfaceRect area{};  ///< the picture in both planes, in elements
    PlaneTransform transform{};
    PlaneOutside outside{};
    std::array<float, 2> margins{};  ///< width and height of hidden noisy edges, in pixels of the picture
    std::array<float, 4> color{};    ///< components from 0 to 1, around the frame
    PlaneComparison comparison{};
};
Status WarpPlane(GpuDevice& device, const PlaneWarp& warp);

/// Draws a plane from seven frames of a video. Moved against the camera's shaking, a frame leaves gaps at the
/// edges, which the next frames fill: each pixel comes from the first one that covers it after its transform.
/// Without a `PlaneComparison`, GPUs from family 130 on only use the first frame.
struct PlaneFusion {
    static constexpr size_t kFrames = 7;

    const HwSurface& target;
    std::array<const HwSurface*, kFrames> frames{};  ///< the one to show first, then in order of preference
    std::array<PlaneTransform, kFrames> transforms{};
    SurfaceRect area{};  ///< the picture in all planes, in elements
    PlaneOutside outside{};
    bool hasBars = false;            ///< the video has black bars, which aren't transformed
    std::array<float, 2> bars{};     ///< width of the bar at the left and height of the upper one, in pixels
    std::array<float, 2> margins{};  ///< width and height of hidden noisy edges, in pixels of the picture
    const HwSurface& weights;        ///< of a filter with four taps, from `WriteWeights`
    bool isBesideOriginal = false;   ///< only draws the right half, which has no bar at its left
};
/// Runs a kernel if `byKernel` is set and the GPU has one that fuses, or else draws.
Status FusePlanes(GpuDevice& device, const PlaneFusion& fusion, bool byKernel);
/// Draws the fused plane beside the original. Fails on GPUs without the shader.
Status FusePlanes(GpuDevice& device, const PlaneFusion& fusion, const PlaneComparison& comparison);

}  // namespace mmd
