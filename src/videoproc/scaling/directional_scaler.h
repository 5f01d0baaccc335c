#pragma once

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

class CscMatrix;
struct RgbColors;

/// Which edges the scaler below follows: how steep and how strong they must be. Without any, pictures are
/// scaled as if they had none.
struct EdgeRule {
    float slope = 33;
    float offset = 2.5f;
    bool isBilinear = false;
};

/// The first half of the scaler: luma with twice the lines, whose columns become the target's rows. Takes no
/// more than the first `lines` of the source.
Status DoubleLines(VideoSurface& target, VideoSurface& source, uint32_t lines, const EdgeRule& edges);

struct DoublingOptions {
    const CscMatrix& matrix;
    float gamma = 1;
    EdgeRule edges{};
    bool isDemo = false;  ///< one half of the picture stays plain
};
/// The second half: doubles the columns of `lines` and adds the chroma of the picture that they came from.
/// NV12 targets get luma alone.
Status DoubleColumns(VideoSurface& target, VideoSurface& lines, VideoSurface& source, const SurfaceRect& to,
                     const SurfaceRect& from, const DoublingOptions& options);

/// Doubles a picture in both directions along its edges. RGB targets get its colours by the matrix.
class DirectionalScaler {
public:
    explicit DirectionalScaler(GpuDevice& device) : device_(device) {}

    /// `to` must have twice the size of `from`.
    Status Scale(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                 const SurfaceRect& from, const RgbColors& colors);

private:
    GpuDevice& device_;
    OwnedSurface lines_;  ///< luma with twice the lines; each column is a row
};

}  // namespace mmd
