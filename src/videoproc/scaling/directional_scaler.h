#pragma once

#include "gpu/blit_module.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

class CscMatrix;

/// The first half of the scaler below: luma with twice the lines, whose columns become the target's rows.
Status DoubleLines(VideoSurface& target, VideoSurface& source);
/// The second half: doubles the columns of `lines` and adds the chroma of the picture that they came from.
Status DoubleColumns(VideoSurface& target, VideoSurface& lines, VideoSurface& source, const SurfaceRect& to,
                     const SurfaceRect& from, const CscMatrix& matrix, float gamma);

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
