#pragma once

#include <cstdint>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Makes a surface that a feature keeps from picture to picture, unless it has this size and format already.
/// New ones hold zeros.
Status KeepSurface(MmdDeviceBase& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                   SurfaceFormat format = SurfaceFormat::XRGB8888, bool isMarked = false);
/// As large as another one, and marked if that is.
inline Status KeepSurface(MmdDeviceBase& device, OwnedSurface& surface, const VideoSurface& like,
                          SurfaceFormat format) {
    return KeepSurface(device, surface, like.GetWidth(), like.GetHeight(), format, like.GetStateFlagB());
}

}  // namespace mmd
