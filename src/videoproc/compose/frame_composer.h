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

/// Others draw with shaders.
bool ComposesByKernels(const AdapterCore& adapter);

/// Lays pictures over each other.
class FrameComposer {
public:
    explicit FrameComposer(GpuDevice& device);
    FrameComposer(GpuDevice& device, bool usesKernels);

    Status ComposeFrame(const ComposedFrame& frame);
    Status ComposeFrame(const ComposedFrame& frame, const FrameFacts& facts);
    /// Draws ready layers.
    Status Compose(std::span<const FrameLayer> layers, VideoSurface& target, const TargetColors& colors = {});

private:
    /// Adds a stream's layer, and what brings it into its range.
    Status AddStream(const FrameStream::View& view, FrameLayer layer, StreamPlan::Range range,
                     VideoSurface& target, const TargetColors& colors);
    Status AddLayer(const FrameStream::View& view, FrameLayer layer, VideoSurface& target,
                    const TargetColors& colors);
    /// No program takes colours from one picture and their shape from another, so the layer gets a picture
    /// that has both.
    Status GiveShape(FrameLayer& layer, VideoSurface& shape, bool isProtected, const TargetColors& colors);
    /// Shaders don't know light. Where the GPU has kernels that do, these draw frames that need it.
    Compositor& CompositorFor(std::span<const FrameLayer> layers, const Colorimetry& colorimetry);
    Status Draw(std::span<const FrameLayer> layers, const ComposeOutput& output);
    Status ComposeOnto(std::span<const FrameLayer> layers, VideoSurface& target, const TargetColors& colors);
    /// For targets whose black and white lie inside of their range.
    Status ComposeWithBias(std::span<const FrameLayer> layers, VideoSurface& target,
                           const TargetColors& colors);
    /// Layers that no program reads as they are become pictures: decode targets whose fields lie apart,
    /// colours that blend with what lies below, and scaled parts of which programs can't be told the edges.
    Status MakePictures(const VideoSurface& target, const TargetColors& colors);
    Status ScaleGraphics(const VideoSurface& target, const TargetColors& colors);
    Status CropLayer(FrameLayer& layer, OwnedSurface& part, bool isProtected) const;
    // `index`: of all the frame's layers.
    void ResampleChroma(FrameLayer& layer, size_t index, const VideoSurface& target);
    /// Programs that compose have only plain filters.
    void Shrink(FrameLayer& layer, size_t index, const VideoSurface& target);

    GpuDevice& device_;
    const bool usesKernels_;
    const std::unique_ptr<Compositor> compositor_;
    std::unique_ptr<Compositor> hdrCompositor_;  ///< once it is needed
    SubsampledComposer subsampled_;
    ComposePlan plan_;
    // Of the frame at hand. The next one takes their memory.
    std::vector<FrameLayer> layers_;    ///< as the streams show them
    std::vector<FrameLayer> biased_;    ///< for targets whose black and white lie inside of their range
    std::vector<FrameLayer> composed_;  ///< as programs can read them
    std::vector<FrameLayer> given_;     ///< before some of them became pictures
    OwnedSurface unbiased_;
    OwnedSurface mask_;               ///< white where a key leaves the film
    PremultipliedGraphics graphics_;  ///< those that are scaled
    // By layer.
    std::vector<OwnedSurface> pictures_;
    std::vector<OwnedSurface> parts_;
    std::vector<OwnedSurface> shapes_;
    std::deque<PictureReader> readers_;
    std::deque<ChromaResampler> resamplers_;  ///< of films
};

}  // namespace mmd
