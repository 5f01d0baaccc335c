#pragma once

#include "gpu/video_surface.h"
#include "videoproc/scaling/polyphase_scaler.h"

namespace mmd {

/// Resamples 4:2:0 chroma, which videos usually have at the left edge of 2x2 pixels, to the centre, or back.
class ChromaResampler {
public:
    explicit ChromaResampler(GpuDevice& device) : device_(device), scaler_(device) {}

    /// Returns NV12 or P010 chroma in the centre of 2x2 pixels: the plane itself, or a copy, valid until the
    /// next call and protected if either picture is. `siting`: where it is; `shown`: size to read, in pixels.
    const HwSurface& Centered(VideoSurface& picture, const TextureSize& shown, const ChromaSiting& siting,
                              const VideoSurface& target);

    /// Resamples a picture's chroma from the centre to `siting`, in place.
    Status Place(VideoSurface& picture, const TextureSize& shown, const ChromaSiting& siting);

private:
    Status Move(const HwSurface& target, VideoSurface& picture, const TextureSize& shown,
                const ChromaSiting& siting);

    GpuDevice& device_;
    PolyphaseScaler scaler_;
    OwnedSurface copy_;     ///< the result of `Centered`
    OwnedSurface centred_;  ///< the source of `Place`: chroma in the centre of 2x2 pixels
};

}  // namespace mmd
