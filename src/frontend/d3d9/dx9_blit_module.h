#pragma once

#include "frontend/host_blit_module.h"

namespace mmd {

class GpuDevice;

/// Copies and fills of the Direct3D 9 host. `NotSupported` means that a GPU program has to do it.
class Dx9BlitModule final : public HostBlitModule {
public:
    explicit Dx9BlitModule(GpuDevice& device) : device_(device) {}

    Status HostBlt(VideoSurface& destination, VideoSurface& source, const SurfaceRect& destinationRect,
                   const SurfaceRect& sourceRect) override;
    Status HostColorFill(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) override;
    Status HostBltEx(const PreparedBlit& blit) override;

private:
    GpuDevice& device_;
};

}  // namespace mmd
