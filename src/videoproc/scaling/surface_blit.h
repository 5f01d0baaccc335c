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

/// Brings a picture into another surface: copied, scaled, converted, or all at once. What no program can do
/// is left to the host.
Status BlitSurface(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                   const SurfaceRect& from, const BlitOptions& options = {});
/// Whole surfaces.
Status BlitSurface(VideoSurface& destination, VideoSurface& source, const BlitOptions& options = {});
/// The same for what programs can read already.
Status BlitRead(VideoSurface& destination, const ReadPicture& picture, const SurfaceRect& to,
                const BlitOptions& options = {});

/// Fills each plane by drawing, in any layout. The colour is packed as for `FillSurface`.
Status FillByDrawing(VideoSurface& surface, const SurfaceRect& rect, uint32_t color);

/// What blits of a device keep for the next ones.
class BlitParts {
public:
    explicit BlitParts(GpuDevice& device);

    ScalingBlit scaler;
    FormatConverter converter;
    VpScalePass phaseScaler;
    PictureReader reader;
    const std::unique_ptr<Compositor> compositor;
    ComposePlan plan;
    /// A UYVY picture and its target, as YUY2.
    std::array<OwnedSurface, 2> exchanged;
    /// A video with other colours, which stays YUV.
    ComposeStep adjusting{
        .layers = {.videos = 1}, .colors = {.toYuv = ColorConversion::RgbToBt2020}, .keepsGamma = true};
    OwnedSurface copy;    ///< in NV12, of a picture that few programs read
    OwnedSurface pixels;  ///< of a packed picture, one by one
    OwnedSurface pairs;   ///< with their colours elsewhere
    OwnedSurface planes;  ///< of a picture in its new size, which then becomes a packed one
    // Texts of several formats take turns.
    std::map<SurfaceFormat, OwnedSurface> alpha;  ///< of another picture, for one that gets it
    std::map<SurfaceFormat, OwnedSurface> mixed;  ///< colours and alpha, on their way into one picture
};

}  // namespace mmd
