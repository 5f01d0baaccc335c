#pragma once

#include "gpu/blit_module.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

class CscMatrix;

/// Doubles a picture in both directions along its edges, and makes RGB of it.
class DirectionalScaler {
public:
    explicit DirectionalScaler(MmdDeviceBase& device) : device_(device) {}

    /// `to` must have twice the size of `from`.
    Status ScaleToRgb(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                      const SurfaceRect& from, const CscMatrix& matrix);

private:
    MmdDeviceBase& device_;
    OwnedSurface lines_;  ///< luma with twice the lines; each column is a row
};

}  // namespace mmd
