#pragma once

#include "gpu/blit_module.h"

namespace mmd {

/// Copies and fills surfaces with GPU programs. These are the same for both hosts; the derived classes add
/// what the host itself can copy and fill.
class HostBlitModule : public BlitModule {
public:
    Status Blit(VideoSurface& destination, VideoSurface& source, const SurfaceRect& destinationRect,
                const SurfaceRect& sourceRect) final;
    Status DrawFill(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) final;
};

}  // namespace mmd
