#pragma once

#include "gpu/video_surface.h"
#include "videoproc/scaling/polyphase_scaler.h"

namespace mmd {

/// Moves chroma to the middle of its pixels, in a copy, for programs that expect it there. All blits of a
/// device share one.
class ChromaResampler {
public:
    explicit ChromaResampler(GpuDevice& device) : device_(device), scaler_(device) {}

    /// The chroma plane of a two-plane picture, or a copy in which it is moved from `siting` to the middle.
    /// The copy covers `shown` luma pixels, is valid until the next call, and protected if `target` is.
    const HwSurface& Centered(VideoSurface& picture, const TextureSize& shown, const ChromaSiting& siting,
                              const VideoSurface& target);

    /// Moves a picture's chroma from the middle of its pixels to `siting`.
    Status Place(VideoSurface& picture, const TextureSize& shown, const ChromaSiting& siting);

private:
    Status Move(const HwSurface& target, VideoSurface& picture, const TextureSize& shown,
                const ChromaSiting& siting);

    GpuDevice& device_;
    PolyphaseScaler scaler_;
    OwnedSurface copy_;
    OwnedSurface middle_;  ///< chroma before it is moved
};

}  // namespace mmd
