#pragma once

#include "gpu/video_surface.h"
#include "videoproc/scaling/polyphase_scaler.h"

namespace mmd {

/// Programs that read chroma where they read luma take it to lie in the middle of its pixels. Where it lies
/// elsewhere, they get a copy. One for a device.
class ChromaResampler {
public:
    explicit ChromaResampler(GpuDevice& device) : device_(device), scaler_(device) {}

    /// The second plane of a picture of two, or a copy in which chroma that lies at `siting` is in the
    /// middle. The copy ends with what is shown of luma and holds until the next call.
    const HwSurface& Of(VideoSurface& picture, const TextureSize& shown, const ChromaSiting& siting,
                        const VideoSurface& target);

    /// Brings a picture's chroma from the middle of its pixels to `siting`.
    Status Place(VideoSurface& picture, const TextureSize& shown, const ChromaSiting& siting);

private:
    /// Writes what lies at `siting` in a picture as if it lay in the middle.
    Status Move(const HwSurface& target, VideoSurface& picture, const TextureSize& shown,
                const ChromaSiting& siting);

    GpuDevice& device_;
    PolyphaseScaler scaler_;
    OwnedSurface copy_;
    OwnedSurface middle_;  ///< chroma before it gets to its place
};

}  // namespace mmd
