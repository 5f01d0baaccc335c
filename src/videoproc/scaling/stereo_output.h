#pragma once

#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// How the pixels of two views are interleaved. The first pixel always shows the first view.
enum class ViewLayout : uint32_t { Checkerboard, Rows, Columns };

/// Two views of a scene, which have the same size, and the picture that gets both.
struct StereoPicture {
    VideoSurface& target;
    VideoSurface& left;
    VideoSurface& right;
    SurfaceRect to{};
    SurfacePoint leftStart{};
    SurfacePoint rightStart{};
};

Status InterleaveViews(const StereoPicture& picture, ViewLayout layout);
/// Combines both views for glasses with a red and a cyan side.
Status MakeAnaglyph(const StereoPicture& picture);

}  // namespace mmd
