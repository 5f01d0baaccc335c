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

/// Copies, scales or converts a picture in one of `CopyPlan`'s ways. Without a program for it, the host does.
Status BlitSurface(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                   const SurfaceRect& from, const BlitOptions& options = {});
Status BlitSurface(VideoSurface& destination, VideoSurface& source, const BlitOptions& options = {});
/// Blits a picture without `PictureReader`: the caller has used it, or knows that nothing is needed.
Status BlitRead(VideoSurface& destination, const ReadPicture& picture, const SurfaceRect& to,
                const BlitOptions& options = {});

/// Fills a rectangle of all planes by drawing, if that's possible. `color` is as for `FillSurface`.
Status FillByDrawing(VideoSurface& surface, const SurfaceRect& rect, uint32_t color);

/// What all blits of a device share: scalers with their weights, and reusable intermediate surfaces.
class BlitResources {
public:
    explicit BlitResources(GpuDevice& device);

    ScalingBlit scaler;
    FormatConverter converter;
    VpScalePass vpScalePass;
    PictureReader reader;
    const std::unique_ptr<Compositor> compositor;  ///< converts RGB to YUV
    ComposePlan plan;                              ///< for `compositor`
    std::array<OwnedSurface, 2> exchanged;         ///< for `ViaYuy2`: the source and the target as YUY2
    /// With this step, the compositor applies colour controls to a ten-bit YUV picture, which stays YUV. As
    /// it works in RGB, the picture gets the inverse matrix of `toYuv`, so that both cancel out.
    ComposeStep adjusting{
        .layers = {.videos = 1}, .colors = {.toYuv = ColorConversion::RgbToBt2020}, .skipsGamma = true};
    OwnedSurface copy;    ///< for `CopyPlan::Way::ViaNv12`: the source as NV12
    OwnedSurface pixels;  ///< for `ViaAyuv`: the scaled picture as AYUV
    OwnedSurface pairs;   ///< a packed picture whose pixels are moved, to shift its chroma
    OwnedSurface planes;  ///< for `FilterToYuy2`: the scaled picture as NV12
    // For graphics whose alpha comes from another picture, by format: a frame can have some in each.
    std::map<SurfaceFormat, OwnedSurface> alpha;  ///< the picture with the alpha, in the format of the target
    std::map<SurfaceFormat, OwnedSurface> mixed;  ///< the result of the first of two passes that join both
};

}  // namespace mmd
