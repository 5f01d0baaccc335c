#pragma once

#include "gpu/video_surface.h"
#include "videoproc/compositor/compose_step.h"

namespace mmd {

/// Composes by kernels of the device's library, one launch for each place.
class KernelCompositor final : public Compositor {
public:
    explicit KernelCompositor(GpuDevice& device) : device_(device) {}
    /// Whether kernels of the device lay pictures of other light over a frame.
    static bool ComposesHdr(GpuDevice& device);
    /// The same for films whose key lets the frame through.
    static bool ComposesKeyedHdr(GpuDevice& device);

    bool Knows(const ComposeStep& step) const override;
    Status Draw(std::span<const ComposeStep> steps) override;

private:
    Status DrawPlace(const ComposeStep& step, const ComposePlace& place);
    Status DrawToRgb(const ComposeStep& step, const ComposePlace& place);
    /// Some GPUs know the light of videos only where these are alone and have two planes.
    Status ConvertHdrFirst(const ComposeStep& step, const ComposePlace& place);
    Status DrawToNv12(const ComposeStep& step, const ComposePlace& place);
    /// A picture of pixels over a video in the target, whose luma stays.
    Status MixChroma(const ComposeStep& step, const ComposePlace& place);
    /// A video whose colours stay, with as many bits as the target before its kernel sees it.
    Status DrawInDepth(const ComposeStep& step, const ComposePlace& place);
    /// Makes a picture the one in `inDepth_`, once for all places in which steps show it.
    Status Hold(VideoSurface& picture, SurfaceFormat format, const VideoSurface& target);
    Status FillNv12(const ComposeStep& step, const ComposePlace& place);
    /// A turned picture over what the target holds. Kernels turn all their pictures alike.
    Status DrawTurned(const ComposeStep& step, const ComposePlace& place);

    GpuDevice& device_;
    OwnedSurface turned_;   ///< what the target holds, turned back
    OwnedSurface inDepth_;  ///< a video with the bits of its target, or the planes that its kernel wants
    const VideoSurface* held_ = nullptr;  ///< the picture that it shows
    OwnedSurface inLight_;                ///< a video in the light of its target
    ComposeStep changed_;                 ///< one that is drawn with these; the next takes its memory
};

}  // namespace mmd
