#pragma once

#include "gpu/blit_module.h"

namespace mmd {

/// The copies and fills of both hosts: what the GPU's programs do is the same.
class HostBlitModule : public BlitModule {
public:
    Status Blit(VideoSurface& destination, VideoSurface& source, const SurfaceRect& destinationRect,
                const SurfaceRect& sourceRect) final;
    Status DrawFill(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) final;
};

}  // namespace mmd
