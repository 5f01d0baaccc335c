#pragma once

#include "gpu/resource_module.h"

namespace mmd {

class GpuDevice;

/// Has the Direct3D 9 host create surfaces, which asks the library for its half of each on the way.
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
