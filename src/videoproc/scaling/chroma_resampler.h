#pragma once

#include "gpu/video_surface.h"
#include "videoproc/scaling/polyphase_scaler.h"

namespace mmd {

/// Resamples 4:2:0 chroma for another siting: most GPU programs expect each sample in the centre of its 2x2
/// pixels, but videos usually have it at their left edge. All blits of a device share the copies.
class ChromaResampler {
public:
    explicit ChromaResampler(GpuDevice& device) : device_(device), scaler_(device) {}

    /// Returns the chroma plane of an NV12 or P010 picture, resampled from `siting` to the centre: itself if
    /// it is there already, or a copy that is valid until the next call. `shown`: size of the part that is
    /// needed, in pixels. The copy is protected if the picture or `target` is.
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
