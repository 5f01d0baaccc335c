#pragma once

#include <vector>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "videoproc/blit/blit_plan.h"
#include "videoproc/compose/frame_composer.h"
#include "videoproc/features/blit_params.h"
#include "videoproc/features/hdr/hdr_blit.h"
#include "videoproc/scaling/scaling_blit.h"

namespace mmd {

/// A picture to draw, as the application passed it or as features made it, and its source rectangle.
struct ShownPart {
    VideoSurface* surface = nullptr;
    SurfaceRect source{};
};

/// Draws one blit onto its target: fills what the picture leaves free, scales and converts the picture as the
/// plan says, and blends the overlays above it.
class BlitDrawing {
public:
    /// Objects and surfaces that later blits of the same video use again.
    struct Stages {
        explicit Stages(GpuDevice& device) : scaler(device), hdrBlit(device), composer(device) {}

        ScalingBlit scaler;
        HdrBlit hdrBlit;
        FrameComposer composer;          ///< blends overlays
        std::vector<FrameLayer> layers;  ///< for `composer`: what the target holds already, then the overlays
        OwnedSurface canvas;     ///< where `layers` are blended if the target's format doesn't allow it
        OwnedSurface adjusted;   ///< the picture after `Adjust`
        OwnedSurface uncropped;  ///< the picture in its final size, before `CopyWithin` crops it
        OwnedSurface sited;      ///< the picture after `ResampleChroma`
    };

    BlitDrawing(Stages& stages, VideoSurface& target, const BlitParams& params, const BlitPlan& plan)
        : device_(target.Device()), stages_(stages), target_(target), params_(params), plan_(plan) {}

    /// Draws everything. Without a picture, that is background and overlays.
    Status Draw(const ShownPart& picture);

private:
    PixelRect ListOverlays();
    Status BlendOverlays();
    Status MakeCanvas(const PixelRect& area, SurfaceFormat format);
    Status BlendOnPacked(const PixelRect& covered);
    Status BlendByMatrix(const PixelRect& area);
    Status Compose(VideoSurface& surface);
    Status LimitRange();
    Status FillAround(VideoSurface& surface, const SurfaceRect& outer, const SurfaceRect& inner);
    uint32_t BackgroundFor(const VideoSurface& surface) const;
    Status CopyWithin(VideoSurface& target, const ShownPart& picture, const SurfaceRect& to,
                      const SurfaceRect& area);
    Status Copy(VideoSurface& target, const ShownPart& picture, const SurfaceRect& to);
    Status ResampleChroma(VideoSurface*& picture, const SurfaceRect& part, const VideoSurface& target);
    Status Adjust(VideoSurface*& picture, const ColorControls& colors);

    GpuDevice& device_;
    Stages& stages_;
    VideoSurface& target_;
    const BlitParams& params_;
    const BlitPlan& plan_;
};

}  // namespace mmd
