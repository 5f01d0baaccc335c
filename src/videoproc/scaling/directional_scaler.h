#pragma once

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

class CscMatrix;
struct RgbColors;

/// Which edges the scaler below interpolates along: how steep and how strong they must be.
struct EdgeRule {
    float slope = 33;
    float offset = 2.5f;
    bool isBilinear = false;
};

/// The first half of the scaler: doubles the lines of luma, and transposes it. Reads no more than the first
/// `lines` of the source.
Status DoubleLines(VideoSurface& target, VideoSurface& source, uint32_t lines, const EdgeRule& edges);

struct DoublingOptions {
    const CscMatrix& matrix;
    float gamma = 1;
    EdgeRule edges{};
    bool isDemo = false;  ///< one half of the picture stays plain
};
/// The second half: doubles the columns of `lines`, and adds the chroma of `source`. NV12 targets get luma
/// alone.
Status DoubleColumns(VideoSurface& target, VideoSurface& lines, VideoSurface& source, const SurfaceRect& to,
                     const SurfaceRect& from, const DoublingOptions& options);

/// Doubles a picture in both directions by interpolating along its edges. Converts it for RGB targets.
class DirectionalScaler {
public:
    explicit DirectionalScaler(GpuDevice& device) : device_(device) {}

    /// `to` must have twice the size of `from`.
    Status Scale(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                 const SurfaceRect& from, const RgbColors& colors);

private:
    GpuDevice& device_;
    OwnedSurface lines_;  ///< luma with twice the lines, transposed
};

}  // namespace mmd
