#pragma once

#include <cstdint>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// How parts of a picture moved, as a search over its blocks found it.
struct BlockMotion {
    const HwSurface& vectors;
    uint32_t blocksAcross = 0;
};

/// Denoises luma against the last picture and what became of it. One object for a stream.
class BlockDenoiser {
public:
    explicit BlockDenoiser(MmdDeviceBase& device) : device_(device) {}

    /// `level` is 0 to 1. Without motion the picture is only copied.
    Status Denoise(VideoSurface& target, VideoSurface& source, float level, const BlockMotion* motion);
    void Restart() { isValid_ = false; }

private:
    Status Run(const HwSurface& target, const HwSurface& source, float level, const BlockMotion& motion);

    MmdDeviceBase& device_;
    OwnedSurface lastSource_;
    OwnedSurface lastTarget_;
    OwnedSurface blocks_;  ///< how much each one changed
    OwnedSurface sum_;     ///< their mean
    OwnedSurface lastSum_;
    bool isValid_ = false;
};

}  // namespace mmd
