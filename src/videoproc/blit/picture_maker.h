#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/blit/blit_drawing.h"
#include "videoproc/features/blit_params.h"
#include "videoproc/features/enhance/fields/frame_maker.h"
#include "videoproc/features/enhance/super_resolution.h"
#include "videoproc/features/enhancement_pipeline.h"
#include "videoproc/features/frc/frame_rate_converter.h"
#include "videoproc/scaling/packed_fields.h"

namespace mmd {

/// Makes the picture that a film shows now, at its best: joins fields, improves the picture, brings it to the
/// rate of the display, and enlarges it with care.
class PictureMaker {
public:
    explicit PictureMaker(GpuDevice& device)
        : device_(device),
          frames_(device),
          enhancements_(device),
          rates_(device),
          fields_(device),
          superResolution_(device) {}

    Status Make(ShownPart& picture, VideoSurface& target, const BlitParams& params, ScalingBlit& scaler);

private:
    Status MakeFrame(VideoSurface*& picture, const BlitParams& params, RateConversion& rates);
    Status Enlarge(ShownPart& picture, const VideoSurface& target, const BlitParams& params,
                   ScalingBlit& scaler);

    GpuDevice& device_;
    FrameMaker frames_;
    EnhancementPipeline enhancements_;
    FrameRateConverter rates_;
    PackedFields fields_;
    SuperResolution superResolution_;
    OwnedSurface enlarged_;  ///< the picture in the size in which it is shown
};

}  // namespace mmd
