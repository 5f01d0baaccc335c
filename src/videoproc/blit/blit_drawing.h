#pragma once

#include <array>
#include <span>
#include <vector>

#include "gpu/blit_module.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/blit/blit_params.h"
#include "videoproc/blit/blit_plan.h"
#include "videoproc/blit/text_sheets.h"
#include "videoproc/features/hdr/hdr_blit.h"
#include "videoproc/scaling/halved_pictures.h"
#include "videoproc/scaling/scaling_blit.h"
#include "videoproc/scaling/spread_colors.h"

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
        explicit Stages(GpuDevice& device) : scaler(device), light(device), spread(device) {}

        ScalingBlit scaler;
        HdrBlit light;
        SpreadTexts spread;                ///< overlays that are to be scaled
        std::vector<BlitSample> overlays;  ///< of the blit at hand, none much larger than it is shown
        TextSheets sheets;                 ///< of these
        std::vector<PixelRect> places;     ///< where those of a sheet lie
        OwnedSurface canvas;               ///< where texts come together with the picture
        OwnedSurface colors;               ///< the same for RGB targets: pixels with Y, U and V
        OwnedSurface overlay;              ///< the part that is shown, or that in its new size
        OwnedSurface sheet;                ///< overlays that are drawn at once, and nothing around them
        OwnedSurface planes;               ///< of a picture in its new size, which then becomes a packed one
        OwnedSurface adjusted;             ///< the picture in other colours, where it isn't scaled yet
        OwnedSurface wider;                ///< what is shown of the picture, and what filters see around it
        OwnedSurface sited;                ///< the same with its chroma where the target has it
        OwnedSurface grey;                 ///< what lies over RGB to limit its range
    };

    BlitDrawing(Stages& stages, VideoSurface& target, const BlitParams& params, const BlitPlan& plan)
        : device_(target.Device()), stages_(stages), target_(target), params_(params), plan_(plan) {}

    /// Without a picture, only what lies over it and the background.
    Status Draw(ShownPart picture);

private:
    void ShrinkOverlays();
    Status SpreadOverlays();
    Status LimitRange();
    bool BlendAtOnce(const ShownPart& picture);
    bool BlendInPixels(const ShownPart& picture);
    Status DrawOverCanvas(const ShownPart& picture);
    Status Fill(VideoSurface& surface, const ShownPart& picture, const std::array<float, 2>& offset = {});
    Status Lay(VideoSurface& surface, const BlitSample& overlay);
    Status LayAll(VideoSurface& surface, std::span<const BlitSample> overlays, const PixelRect& area,
                  const SurfaceRect& shown);
    Status LayOnSheet(VideoSurface& surface, std::span<const BlitSample> overlays, const PixelRect& area);
    Status FillAround(VideoSurface& surface, const SurfaceRect& outer, const SurfaceRect& inner);
    uint32_t BackgroundFor(const VideoSurface& surface) const;
    /// Filters also see what lies beyond the area, so some of it is drawn elsewhere if the picture has more.
    Status CopyWithin(VideoSurface& target, const ShownPart& picture, const SurfaceRect& to,
                      const SurfaceRect& area);
    Status Copy(VideoSurface& target, ShownPart picture, const SurfaceRect& to);
    /// `step` is the last one's.
    Status CopyShrunk(VideoSurface& target, const ReadPicture& read, const SurfaceRect& to, ScalerStep step);
    Status ScaleWell(VideoSurface& target, const ShownPart& picture, const SurfaceRect& to, ScalerStep step);
    Status ScaleBeforePacking(VideoSurface& target, const ShownPart& picture, const SurfaceRect& to,
                              ScalerStep step);
    Status PlaceChroma(VideoSurface*& picture, const VideoSurface& target);
    Status Adjust(ShownPart& picture, const ColorControls& colors);

    GpuDevice& device_;
    Stages& stages_;
    VideoSurface& target_;
    const BlitParams& params_;
    const BlitPlan& plan_;
    const VideoSurface* drawnTo_ = nullptr;  ///< the target at hand, also while a part is drawn elsewhere
    const CscMatrix keepsYuv_ = CscMatrix::KeepingYuv();
};

}  // namespace mmd
