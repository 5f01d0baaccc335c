#pragma once

#include <memory>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/blit/blt_params.h"
#include "videoproc/blit/enhancement_pipeline.h"
#include "videoproc/blit/sample_copies.h"
#include "videoproc/features/enhance/fields/frame_maker.h"
#include "videoproc/features/enhance/super_resolution.h"
#include "videoproc/features/frc/frame_rate_converter.h"
#include "videoproc/features/hdr/hdr_blit.h"
#include "videoproc/scaling/scaling_blit.h"

namespace mmd {

/// A video processor of an application: brings a picture and what lies over it onto a target. It keeps what
/// the next picture of the same size can use.
class HostVideoProcess {
public:
    explicit HostVideoProcess(GpuDevice& device);

    Status Blt(VideoSurface& target, const BltParams& params);
    /// What is kept of the film is of no use: pictures will be missing.
    void Forget() { stages_.reset(); }

private:
    /// A picture on its way to the target.
    struct Picture {
        VideoSurface* surface = nullptr;
        SurfaceRect source{};
    };
    class Run;
    /// The steps of a blit with what they keep for the next one.
    struct Stages {
        explicit Stages(GpuDevice& device);

        SampleCopies samples;
        OwnedSurface beneath;  ///< what the target held, where that is shown
        FrameMaker frameMaker;
        EnhancementPipeline enhancements;
        FrameRateConverter rates;
        SuperResolution superResolution;
        ScalingBlit scaler;
        HdrBlit light;
        OwnedSurface part;      ///< of a picture that is scaled, without what lies beside it
        OwnedSurface enlarged;  ///< the picture in the size in which it is shown
        OwnedSurface canvas;    ///< where overlays come together with the picture
        OwnedSurface colors;    ///< the same for RGB targets: pixels with Y, U and V
        OwnedSurface overlay;   ///< the part that is shown, or that in its new size
        OwnedSurface pixels;    ///< of a packed picture, one by one
        OwnedSurface adjusted;  ///< the picture in other colours, where it isn't scaled yet
        OwnedSurface sited;     ///< the same with its chroma where the target has it
        OwnedSurface grey;      ///< what lies over RGB to limit its range
    };

    /// Shows a copy where the target itself is among the pictures, which would be read while it is written.
    Status CopyTarget(Stages& stages, VideoSurface& target, BltParams& params) const;
    /// Whether packed pictures must lie in planes for this blit.
    bool WantsPlanes(const VideoSurface& target, const BltParams& params) const;

    GpuDevice& device_;
    BltParams readable_;  ///< of the last blit, for the memory of its lists
    bool hasShown_ = false;
    std::unique_ptr<Stages> stages_;
};

}  // namespace mmd
