#pragma once

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

class CscMatrix;
struct RgbColors;

/// Along which edges `DirectionalScaler` interpolates. `slope` and `offset` have the kernels' own units.
struct EdgeRule {
    float slope = 33;
    float offset = 2.5f;
    bool isBilinear = false;  ///< interpolates bilinearly everywhere
};

/// First pass of `DirectionalScaler`: doubles the first `lines` of luma, and stores columns as rows.
Status DoubleLines(VideoSurface& target, VideoSurface& source, uint32_t lines, const EdgeRule& edges);

struct DoublingOptions {
    const CscMatrix& matrix;  ///< to RGB
    float gamma = 1;
    EdgeRule edges{};
    bool isDemo = false;  ///< interpolates one half of the picture bilinearly, for comparison
};
/// Second pass: doubles the columns of `lines` (from the first), and adds chroma if the target is RGB.
Status DoubleColumns(VideoSurface& target, VideoSurface& lines, VideoSurface& source, const SurfaceRect& to,
                     const SurfaceRect& from, const DoublingOptions& options);

/// Doubles videos' width and height, for RGB or NV12. Interpolates along edges: slanted ones get no steps.
class DirectionalScaler {
public:
    explicit DirectionalScaler(GpuDevice& device) : device_(device) {}

    Status Scale(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                 const SurfaceRect& from, const RgbColors& colors);

private:
    GpuDevice& device_;
    OwnedSurface lines_;  ///< from `DoubleLines`
};

}  // namespace mmd
