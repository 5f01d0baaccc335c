#pragma once

#include <array>
#include <cstdint>

#include "gpu/blit_module.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Smooths the steps that few bits leave in skies and shadows. Drawings, which have few lumas anyway, are
/// left alone. Writes luma only.
class HaStage {
public:
    explicit HaStage(MmdDeviceBase& device) : device_(device) {}

    /// `strength` from 0 to 100. The CPU can look for drawings, too; it knows the picture before.
    Status Run(VideoSurface& target, VideoSurface& source, const SurfaceRect& area, uint32_t strength,
               bool usesCpu = false);
    /// A new stream begins.
    void Restart() { width_ = height_ = 0; }

private:
    Status StartFor(const VideoSurface& source);
    Status FindStrength(const HwSurface& luma, const SurfaceRect& area, uint32_t wanted, bool usesCpu);

    MmdDeviceBase& device_;
    OwnedSurface map_, smoothMap_, noise_, strength_, history_;
    std::array<OwnedSurface, 2> counts_;  ///< of this picture and the one before
    size_t present_ = 0;
    uint32_t drawings_ = 0;  ///< the history that the CPU keeps
    uint32_t width_ = 0;
    uint32_t height_ = 0;
};

}  // namespace mmd
