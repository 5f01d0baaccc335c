#pragma once

#include "gpu/video_surface.h"
#include "videoproc/compositor/compose_step.h"

namespace mmd {

/// Draws a composed frame with kernels: a launch for each region of a step, or two to fill NV12 and P010, one
/// for each plane. What no kernel can do at once takes several, by way of an intermediate surface.
class KernelCompositor final : public Compositor {
public:
    explicit KernelCompositor(GpuDevice& device) : device_(device) {}
    static bool ComposesHdr(GpuDevice& device);       ///< whether kernels convert HDR while compositing
    static bool ComposesKeyedHdr(GpuDevice& device);  ///< the same for videos with a luma key

    bool Supports(const ComposeStep& step) const override;
    Status Draw(std::span<const ComposeStep> steps) override;

private:
    Status DrawRegion(const ComposeStep& step, const ComposeRegion& region);
    Status DrawToRgb(const ComposeStep& step, const ComposeRegion& region);
    Status ConvertHdrFirst(const ComposeStep& step, const ComposeRegion& region);
    Status DrawToNv12(const ComposeStep& step, const ComposeRegion& region);
    Status BlendChroma(const ComposeStep& step, const ComposeRegion& region);
    Status ConvertDepthFirst(const ComposeStep& step, const ComposeRegion& region);
    Status KeepConverted(VideoSurface& picture, SurfaceFormat format, const VideoSurface& target);
    Status FillNv12(const ComposeStep& step, const ComposeRegion& region);
    Status DrawRotated(const ComposeStep& step, const ComposeRegion& region);

    GpuDevice& device_;
    OwnedSurface rotated_;                           ///< for `DrawRotated`
    OwnedSurface converted_;                         ///< from `KeepConverted`
    const VideoSurface* convertedSource_ = nullptr;  ///< what `converted_` was made of; null: nothing valid
    OwnedSurface hdrConverted_;                      ///< for `ConvertHdrFirst`
    ComposeStep changedStep_;  ///< a step that reads these surfaces; kept for its memory
};

}  // namespace mmd
