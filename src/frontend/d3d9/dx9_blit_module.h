#pragma once

#include "gpu/blit_module.h"

namespace mmd {

class MmdDeviceBase;

/// The copies and fills of the Direct3D 9 host.
class Dx9BlitModule final : public BlitModule {
public:
    explicit Dx9BlitModule(MmdDeviceBase& device) : device_(device) {}

    Status Blit(VideoSurface& destination, VideoSurface& source, const SurfaceRect& destinationRect,
                const SurfaceRect& sourceRect) override;
    Status DrawFill(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) override;
    Status HostBlt(VideoSurface& destination, VideoSurface& source, const SurfaceRect& destinationRect,
                   const SurfaceRect& sourceRect) override;
    Status HostColorFill(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) override;
    Status HostBltEx(const CachedBlt& blt) override;

private:
    MmdDeviceBase& device_;
};

}  // namespace mmd
