#pragma once

#include "gpu/video_surface.h"
#include "videoproc/blit/blit_drawing.h"
#include "videoproc/features/blit_params.h"
#include "videoproc/features/enhance/fields/frame_maker.h"
#include "videoproc/features/enhance/super_resolution.h"
#include "videoproc/features/enhancement_pipeline.h"
#include "videoproc/features/frc/frame_rate_converter.h"
#include "videoproc/scaling/packed_fields.h"

namespace mmd {

/// Runs the features of the library on the picture that a video shows now, in this order: deinterlacing and
/// denoising, enhancement, frame rate conversion, and scaling with super resolution.
class PictureMaker {
public:
    explicit PictureMaker(GpuDevice& device)
        : device_(device),
          frames_(device),
          enhancements_(device),
          rates_(device),
          fields_(device),
          superResolution_(device) {}

    /// Returns in `picture` what is to be drawn on the target: the application's picture if no feature ran.
    Status Make(ShownPart& picture, VideoSurface& target, const BlitParams& params, ScalingBlit& scaler);

private:
    Status MakeFrame(VideoSurface*& picture, const BlitParams& params, RateConversion& rates);
    Status Enlarge(ShownPart& picture, const VideoSurface& target, const BlitParams& params,
                   ScalingBlit& scaler);

    GpuDevice& device_;
    FrameMaker frames_;
    EnhancementPipeline enhancements_;
    FrameRateConverter rates_;
    PackedFields fields_;  ///< upsamples the chroma of interlaced pictures
    SuperResolution superResolution_;
    OwnedSurface enlarged_;  ///< the result of `Enlarge`
};

}  // namespace mmd
