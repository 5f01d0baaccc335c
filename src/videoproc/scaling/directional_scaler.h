#pragma once

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

class CscMatrix;
struct RgbColors;

/// Along which edges the kernels of `DirectionalScaler` interpolate. The kernels get `slope` and `offset` as
/// they are; the units are their own.
struct EdgeRule {
    float slope = 33;
    float offset = 2.5f;
    bool isBilinear = false;  ///< interpolates bilinearly everywhere
};

/// The first pass of `DirectionalScaler`: writes luma with twice the lines, and with columns stored as rows.
/// Reads only the first `lines` of the source.
Status DoubleLines(VideoSurface& target, VideoSurface& source, uint32_t lines, const EdgeRule& edges);

struct DoublingOptions {
    const CscMatrix& matrix;  ///< to RGB
    float gamma = 1;
    EdgeRule edges{};
    bool isDemo = false;  ///< interpolates one half of the picture bilinearly, for comparison
};
/// The second pass: doubles the columns of `lines`, which the first pass has written, and adds the chroma of
/// `source`. Of NV12 targets, it only writes luma.
Status DoubleColumns(VideoSurface& target, VideoSurface& lines, VideoSurface& source, const SurfaceRect& to,
                     const SurfaceRect& from, const DoublingOptions& options);

/// Scales videos to exactly twice their width and height. Interpolates along edges, so that slanted ones
/// don't get steps. Targets can be RGB or NV12.
class DirectionalScaler {
public:
    explicit DirectionalScaler(GpuDevice& device) : device_(device) {}

    /// `to` must have twice the size of `from`.
    Status Scale(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                 const SurfaceRect& from, const RgbColors& colors);

private:
    GpuDevice& device_;
    OwnedSurface lines_;  ///< from `DoubleLines`
};

}  // namespace mmd
