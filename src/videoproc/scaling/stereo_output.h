#pragma once

#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// How the pixels of two views are interleaved. The first pixel always shows the first view.
enum class ViewLayout : uint32_t { Checkerboard, Rows, Columns };

/// The views for both eyes, whose surfaces have the same size, and the picture that shows both.
struct StereoPicture {
    VideoSurface& target;
    VideoSurface& left;
    VideoSurface& right;
    SurfaceRect to{};          ///< in the target
    SurfacePoint leftStart{};  ///< where each view begins in its surface
    SurfacePoint rightStart{};
};

/// Shows both views in alternating pixels, for stereo displays.
Status InterleaveViews(const StereoPicture& picture, ViewLayout layout);
/// Combines both views for red and cyan glasses: red from the left one, green and blue from the right one.
Status MakeAnaglyph(const StereoPicture& picture);

}  // namespace mmd
