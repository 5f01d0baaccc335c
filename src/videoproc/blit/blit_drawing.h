#pragma once

#include <array>
#include <span>
#include <vector>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/blit/blit_plan.h"
#include "videoproc/compose/frame_composer.h"
#include "videoproc/features/blit_params.h"
#include "videoproc/features/hdr/hdr_blit.h"
#include "videoproc/scaling/picture_reader.h"
#include "videoproc/scaling/scaling_blit.h"

namespace mmd {

/// The part of a picture that is shown, on its way to the target.
struct ShownPart {
    VideoSurface* surface = nullptr;
    SurfaceRect source{};
};

/// Brings a picture and the texts over it onto the target, as the plan says.
class BlitDrawing {
public:
    /// What it keeps for the next blit.
    struct Stages {
        explicit Stages(GpuDevice& device) : scaler(device), hdrBlit(device), composer(device) {}

        ScalingBlit scaler;
        HdrBlit hdrBlit;
        FrameComposer composer;          ///< of texts
        std::vector<FrameLayer> layers;  ///< of the blit at hand: these over the picture
        OwnedSurface canvas;             ///< where they meet, if not on the target
        OwnedSurface adjusted;           ///< the picture in other colours, where it isn't scaled yet
        OwnedSurface wider;              ///< what is shown of the picture, and what filters see around it
        OwnedSurface sited;              ///< the same with its chroma where the target has it
    };

    BlitDrawing(Stages& stages, VideoSurface& target, const BlitParams& params, const BlitPlan& plan)
        : device_(target.Device()), stages_(stages), target_(target), params_(params), plan_(plan) {}

    /// Without a picture, only what lies over it and the background.
    Status Draw(const ShownPart& picture);

private:
    Status BlendGraphics();
    Status Compose(VideoSurface& surface);
    Status LimitRange();
    Status FillAround(VideoSurface& surface, const SurfaceRect& outer, const SurfaceRect& inner);
    uint32_t BackgroundFor(const VideoSurface& surface) const;
    /// Filters also see what lies beyond the area, so some of it is drawn elsewhere if the picture has more.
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
