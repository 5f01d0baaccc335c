#pragma once

#include <array>
#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// How a plane is turned, scaled and moved: from places in the target to places in the source, counted from
/// the middle, in widths of the plane.
struct PlaneTransform {
    std::array<float, 4> across{1, 0, 0, 0};  ///< factors of both directions, nothing, the way
    std::array<float, 4> down{0, 1, 0, 0};
};

/// What programs see around a picture.
enum class PlaneOutside : uint32_t { Edge, Mirror, Border };

/// The original beside the picture, to compare them.
struct PlaneComparison {
    float weight = 0;  ///< 0: no original
    float zoom = 1;
};

/// One plane into another one, with a colour around it.
struct PlaneWarp {
    const HwSurface& target;
    const HwSurface& source;
    SurfaceRect area{};  ///< elements
    PlaneTransform transform{};
    PlaneOutside outside{};
    std::array<float, 2> margins{};  ///< pixels of the picture
    std::array<float, 4> color{};
    PlaneComparison comparison{};
};
Status WarpPlane(GpuDevice& device, const PlaneWarp& warp);

/// Planes of seven frames of a film, the best one first. GPUs from family 130 on take the first one alone.
struct PlaneFusion {
    static constexpr size_t kFrames = 7;

    const HwSurface& target;
    std::array<const HwSurface*, kFrames> frames{};
    std::array<PlaneTransform, kFrames> transforms{};
    SurfaceRect area{};  ///< elements
    PlaneOutside outside{};
    bool hasBars = false;            ///< that stay where they are
    std::array<float, 2> bars{};     ///< pixels of the picture
    std::array<float, 2> margins{};  ///< around what frames are trusted with
    const HwSurface& weights;        ///< of four taps
    bool isBesideOriginal = false;   ///< nothing may lie on the left
};
/// `byKernel`: where there is one.
Status FusePlanes(GpuDevice& device, const PlaneFusion& fusion, bool byKernel);
Status FusePlanes(GpuDevice& device, const PlaneFusion& fusion, const PlaneComparison& comparison);

}  // namespace mmd
