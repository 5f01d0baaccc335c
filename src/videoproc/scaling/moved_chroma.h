#pragma once

#include "gpu/video_surface.h"
#include "videoproc/scaling/polyphase_scaler.h"

namespace mmd {

/// Programs that read chroma where they read luma take it to lie in the middle of its pixels. Where it lies
/// elsewhere, they get a copy. One for a device.
class MovedChroma {
public:
    explicit MovedChroma(GpuDevice& device) : device_(device), scaler_(device) {}

    /// How far to the right of luma programs have to read chroma: half a pixel where it lies at the left
    /// ones.
    static float ShiftOf(const VideoSurface& picture) {
        return picture.GetChromaSiting() == ChromaSiting::Left ? 0.5f : 0;
    }
    /// The second plane of a picture of two, or a copy in which everything lies so many pixels further left.
    /// The copy ends with what is shown of luma and holds until the next call.
    const HwSurface& Of(VideoSurface& picture, const TextureSize& shown, float pixels,
                        const VideoSurface& target);

private:
    Status Draw(const HwSurface& moved, const HwSurface& chroma, const TextureSize& size, float pixels);

    GpuDevice& device_;
    PolyphaseScaler scaler_;
    OwnedSurface copy_;
    OwnedSurface weights_;
};

}  // namespace mmd
