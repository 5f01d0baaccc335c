#pragma once

#include <cstddef>
#include <cstdint>

#include "gpu/video_surface.h"

namespace mmd {

/// Whether the picture has a luma plane and a chroma plane that engines can read.
inline bool HasTwoPlanes(VideoSurface& picture) {
    const SurfaceView* const frame = picture.GetPlane(PlaneRole::Frame);
    return frame && frame->GetPlaneResource(0) && frame->GetPlaneResource(1);
}

/// Plane 0 (luma) or 1 (chroma) of a picture that has it.
inline const HwSurface& PlaneOf(VideoSurface& picture, size_t index) {
    return *picture.GetPlane(PlaneRole::Frame)->GetPlaneResource(index);
}

/// Whether encode engines can read the picture: it is linear, a decode target in the library's own layout, or
/// one whose fields lie one after the other, which has no main plane. Engines know few host tilings.
inline bool IsLaidOutForEngines(VideoSurface& picture) {
    return picture.HasOwnLayout() || !picture.MainPlane() || picture.MainPlane()->IsLinear();
}

/// Bytes from the start of the luma plane to that of the chroma plane.
inline uint32_t ChromaDistance(VideoSurface& picture) {
    return static_cast<uint32_t>(PlaneOf(picture, 1).offset - PlaneOf(picture, 0).offset);
}

/// Rows of luma in memory. These may be more than the picture has, as hosts align its height.
inline uint32_t StoredRows(VideoSurface& picture) {
    return ChromaDistance(picture) / PlaneOf(picture, 0).GetPitchInFormat(HwFormat::R8);
}

}  // namespace mmd
