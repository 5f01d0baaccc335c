#pragma once

#include <deque>
#include <memory>
#include <span>
#include <vector>

#include "gpu/video_surface.h"
#include "videoproc/compose/composed_frame.h"
#include "videoproc/compose/premultiplied_graphics.h"
#include "videoproc/compose/subsampled_composer.h"
#include "videoproc/compositor/compose_plan.h"
#include "videoproc/scaling/chroma_resampler.h"
#include "videoproc/scaling/picture_reader.h"

namespace mmd {

class AdapterCore;

/// Whether the GPU composes with kernels. Others draw with shaders.
bool ComposesByKernels(const AdapterCore& adapter);

/// Composes the streams of a frame onto its outputs.
class FrameComposer {
public:
    explicit FrameComposer(GpuDevice& device);
    FrameComposer(GpuDevice& device, bool usesKernels);

    Status ComposeFrame(const ComposedFrame& frame);
    Status ComposeFrame(const ComposedFrame& frame, const FrameFacts& facts);
    /// Draws layers, the lowest first.
    Status Compose(std::span<const FrameLayer> layers, VideoSurface& target, const TargetColors& colors = {});

private:
    Status AddStream(const FrameStream::View& view, FrameLayer layer, StreamPlan::Range range,
                     VideoSurface& target, const TargetColors& colors);
    Status AddLayer(const FrameStream::View& view, FrameLayer layer, VideoSurface& target,
                    const TargetColors& colors);
    Status ApplyMatte(FrameLayer& layer, VideoSurface& matte, bool isProtected, const TargetColors& colors);
    Compositor& CompositorFor(std::span<const FrameLayer> layers, const Colorimetry& colorimetry);
    Status Draw(std::span<const FrameLayer> layers, const ComposeOutput& output);
    Status ComposeOnto(std::span<const FrameLayer> layers, VideoSurface& target, const TargetColors& colors);
    Status ComposeWithBias(std::span<const FrameLayer> layers, VideoSurface& target,
                           const TargetColors& colors);
    Status ReplaceUnreadable(const VideoSurface& target, const TargetColors& colors);
    Status CopyToNv12(FrameLayer& layer, OwnedSurface& copy, bool isProtected) const;
    Status MakePicture(FrameLayer& color, OwnedSurface& picture, bool isProtected) const;
    Status ScaleGraphics(const VideoSurface& target, const TargetColors& colors);
    Status CropLayer(FrameLayer& layer, OwnedSurface& part, bool isProtected) const;
    // `index`: of the layer in the frame.
    void ResampleChroma(FrameLayer& layer, size_t index, const VideoSurface& target);
    void Downscale(FrameLayer& layer, size_t index, const VideoSurface& target);

    GpuDevice& device_;
    const bool usesKernels_;
    const std::unique_ptr<Compositor> compositor_;
    std::unique_ptr<Compositor> hdrCompositor_;  ///< created once it is needed
    SubsampledComposer subsampled_;
    ComposePlan plan_;
    // Of the current frame, kept for their memory.
    std::vector<FrameLayer> layers_;     ///< as the streams show them
    std::vector<FrameLayer> biased_;     ///< for XR bias targets
    std::vector<FrameLayer> composed_;   ///< as programs can read them
    std::vector<FrameLayer> originals_;  ///< before some of them were replaced
    OwnedSurface unbiased_;
    OwnedSurface mask_;               ///< white where the luma key leaves the video
    PremultipliedGraphics graphics_;  ///< the scaled ones
    // By index of the layer.
    std::vector<OwnedSurface> copies_;
    std::vector<OwnedSurface> crops_;
    std::vector<OwnedSurface> matted_;
    std::deque<PictureReader> readers_;
    std::deque<ChromaResampler> resamplers_;  ///< of videos
};

}  // namespace mmd
