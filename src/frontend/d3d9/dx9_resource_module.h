#pragma once

#include "gpu/resource_module.h"

namespace mmd {

class GpuDevice;

/// Creates and destroys the library's own surfaces through the Direct3D 9 host. Before its callbacks return,
/// the host calls the library's entries for surfaces, which make or end the `Dx9VideoSurface`.
class Dx9ResourceModule final : public ResourceModule {
public:
    explicit Dx9ResourceModule(GpuDevice& device) : device_(device) {}

    Status CreateSurface(VideoSurface*& surface, uint32_t width, uint32_t height, SurfaceFormat format,
                         const SurfaceRequest& request) override;
    void DestroySurface(VideoSurface& surface) override;

private:
    GpuDevice& device_;
};

}  // namespace mmd
