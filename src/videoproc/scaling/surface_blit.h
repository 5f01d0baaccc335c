#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>

#include "gpu/blit_module.h"
#include "gpu/video_surface.h"
#include "module/device_parts.h"
#include "services/status.h"
#include "videoproc/compositor/compose_plan.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/format_converter.h"
#include "videoproc/scaling/picture_reader.h"
#include "videoproc/scaling/scaling_blit.h"
#include "videoproc/scaling/vp_scale_pass.h"

namespace mmd {

/// Copies, scales and converts a picture into another surface, in one of the ways of `CopyPlan`. What no
/// program can do is left to the host.
Status BlitSurface(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                   const SurfaceRect& from, const BlitOptions& options = {});
/// Blits whole surfaces.
Status BlitSurface(VideoSurface& destination, VideoSurface& source, const BlitOptions& options = {});
/// Blits a picture that `PictureReader` has prepared, or that programs can read as it is.
Status BlitRead(VideoSurface& destination, const ReadPicture& picture, const SurfaceRect& to,
                const BlitOptions& options = {});

/// Fills each plane by drawing, in any layout. The colour is packed as for `FillSurface`.
Status FillByDrawing(VideoSurface& surface, const SurfaceRect& rect, uint32_t color);

/// Surfaces and programs that a device's blits keep.
class BlitResources {
public:
    explicit BlitResources(GpuDevice& device);

    ScalingBlit scaler;
    FormatConverter converter;
    VpScalePass phaseScaler;
    PictureReader reader;
    const std::unique_ptr<Compositor> compositor;
    ComposePlan plan;
    /// A UYVY picture and its target, as YUY2.
    std::array<OwnedSurface, 2> exchanged;
    /// Changes the colours of a video, which stays YUV.
    ComposeStep adjusting{
        .layers = {.videos = 1}, .colors = {.toYuv = ColorConversion::RgbToBt2020}, .skipsGamma = true};
    OwnedSurface copy;    ///< in NV12, of a picture that few programs read
    OwnedSurface pixels;  ///< of a packed picture, as AYUV
    OwnedSurface pairs;   ///< of a packed picture, with moved chroma
    OwnedSurface planes;  ///< NV12 in the final size, before it is packed
    // By format, as graphics layers of several formats take turns.
    std::map<SurfaceFormat, OwnedSurface> alpha;  ///< the alpha's picture in the target's format
    std::map<SurfaceFormat, OwnedSurface> mixed;  ///< colours and alpha, on their way into one picture
};

}  // namespace mmd
