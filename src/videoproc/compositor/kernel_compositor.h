#pragma once

#include "gpu/video_surface.h"
#include "videoproc/compositor/compose_step.h"

namespace mmd {

/// Composes with compute kernels, one launch for each region.
class KernelCompositor final : public Compositor {
public:
    explicit KernelCompositor(GpuDevice& device) : device_(device) {}
    /// Whether the device has kernels that convert HDR while compositing.
    static bool ComposesHdr(GpuDevice& device);
    /// The same for videos with a luma key.
    static bool ComposesKeyedHdr(GpuDevice& device);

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
    OwnedSurface rotated_;    ///< the target's content, rotated back
    OwnedSurface converted_;  ///< a video in its target's bit depth, or unpacked for its kernel
    const VideoSurface* convertedSource_ = nullptr;  ///< the source of `converted_`
    OwnedSurface hdrConverted_;                      ///< a video after HDR conversion
    ComposeStep changedStep_;                        ///< a step that reads these, kept for its memory
};

}  // namespace mmd
