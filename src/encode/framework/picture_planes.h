#pragma once

#include <cstddef>
#include <cstdint>

#include "gpu/video_surface.h"

namespace mmd {

/// Whether the picture has a plane for luma and one for chroma.
inline bool HasTwoPlanes(VideoSurface& picture) {
    const SurfaceView* const frame = picture.GetPlane(PlaneRole::Frame);
    return frame && frame->GetPlaneResource(0) && frame->GetPlaneResource(1);
}

/// A plane that the picture has.
inline const HwSurface& PlaneOf(VideoSurface& picture, size_t index) {
    return *picture.GetPlane(PlaneRole::Frame)->GetPlaneResource(index);
}

/// In rows, or as the library has laid decode targets out: of the host's tiles engines know little.
inline bool IsLaidOutForEngines(VideoSurface& picture) {
    return picture.HasPlaneDescriptors() || !picture.MainPlane() || picture.MainPlane()->IsLinear();
}

/// How far chroma begins behind luma, in bytes.
inline uint32_t ChromaDistance(VideoSurface& picture) {
    return static_cast<uint32_t>(PlaneOf(picture, 1).offset - PlaneOf(picture, 0).offset);
}

/// Rows of luma in memory. Hosts may leave room below the picture.
inline uint32_t StoredRows(VideoSurface& picture) {
    return ChromaDistance(picture) / PlaneOf(picture, 0).GetPitchInFormat(HwFormat::R8);
}

}  // namespace mmd
