#pragma once

#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Scales and converts 8-bit YUV: NV12 to YV12 or YUY2, and NV12, YV12, YUY2 or UYVY to AYUV.
class FormatConverter {
public:
    explicit FormatConverter(GpuDevice& device) : device_(device) {}

    /// `rotation` is clockwise, in degrees. `chromaShift`: see `BlitOptions`.
    Status Convert(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                   const SurfaceRect& from, uint32_t rotation = 0, float chromaShift = 0);

private:
    struct Conversion;

    Status Nv12ToYuy2(const Conversion& work);
    Status Nv12ToYv12(const Conversion& work);
    Status Nv12ToAyuv(const Conversion& work);

    GpuDevice& device_;
    OwnedSurface weights_;  ///< of the cubic filter
};

}  // namespace mmd
