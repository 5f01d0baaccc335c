#pragma once

#include "gpu/blit_module.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {

/// Copies and fills surfaces with GPU programs. These are the same for both hosts; the derived classes add
/// what the host itself can copy and fill.
class HostBlitModule : public BlitModule {
public:
    Status Blit(VideoSurface& destination, VideoSurface& source, const SurfaceRect& destinationRect,
                const SurfaceRect& sourceRect) final {
        return BlitSurface(destination, source, destinationRect, sourceRect);
    }
    Status DrawFill(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) final {
        return FillByDrawing(surface, rect, color);
    }
};

}  // namespace mmd
