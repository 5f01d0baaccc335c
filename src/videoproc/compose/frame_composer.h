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

/// Whether the GPU composes with compute kernels. Others draw with shaders.
bool ComposesByKernels(const AdapterCore& adapter);

/// Composes a frame's streams onto its outputs: describes each by a layer, copies pictures that no program
/// can read or scale well, lets `ComposePlan` find steps for several layers, and a `Compositor` draw these.
class FrameComposer {
public:
    explicit FrameComposer(GpuDevice& device);
    FrameComposer(GpuDevice& device, bool usesKernels);

    Status ComposeFrame(const ComposedFrame& frame);
    /// The same with facts that the caller has already collected, by `FactsOf`.
    Status ComposeFrame(const ComposedFrame& frame, const FrameFacts& facts);
    /// Draws layers onto the target, the lowest first.
    Status Compose(std::span<const FrameLayer> layers, VideoSurface& target, const TargetColors& colors = {});

private:
    Status ComposeView(const ComposedFrame& frame, const FrameFacts& facts, size_t eye);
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
    Status ColorToPicture(FrameLayer& color, OwnedSurface& picture, bool isProtected) const;
    Status PrepareScaling(const VideoSurface& target, const TargetColors& colors);
    bool IsScaledGraphic(const FrameLayer& layer) const;
    void ReplaceScaledGraphics();
    Status CropLayer(FrameLayer& layer, OwnedSurface& part, bool isProtected) const;
    // `index`: of the layer in `composed_`, by which its copies are kept.
    void ResampleChroma(FrameLayer& layer, size_t index, const VideoSurface& target);
    void Downscale(FrameLayer& layer, size_t index, const VideoSurface& target);

    GpuDevice& device_;
    const bool usesKernels_;
    const std::unique_ptr<Compositor> compositor_;
    std::unique_ptr<Compositor> hdrCompositor_;  ///< draws HDR by kernels, as shaders can't; made on demand
    SubsampledComposer subsampled_;
    ComposePlan plan_;
    // The current frame's lists; members, so that their memory is reused.
    std::vector<FrameLayer> layers_;     ///< as the streams show them
    std::vector<FrameLayer> biased_;     ///< what `ComposeWithBias` draws, for targets with XR bias
    std::vector<FrameLayer> composed_;   ///< `layers_`, or `biased_`, with copies where programs need them
    std::vector<FrameLayer> originals_;  ///< `composed_` before copies or scaled graphics replaced layers
    OwnedSurface unbiased_;              ///< the frame as plain RGB, for `ComposeWithBias`
    OwnedSurface mask_;                  ///< white where a luma key leaves the video, and black elsewhere
    PremultipliedGraphics graphics_;     ///< scaled graphics layers
    // Surfaces and filters for each layer, by its index in the list that is composed.
    std::vector<OwnedSurface> copies_;        ///< of layers that `ReplaceUnreadable` converts
    std::vector<OwnedSurface> crops_;         ///< source rectangles on their own, by `CropLayer`
    std::vector<OwnedSurface> matted_;        ///< colours with the alpha of another picture, by `ApplyMatte`
    std::deque<PictureReader> readers_;       ///< downscale
    std::deque<ChromaResampler> resamplers_;  ///< move the chroma of videos
};

}  // namespace mmd
