#pragma once

#include "gpu/resource_module.h"

namespace mmd {

class MmdDeviceBase;

/// Has the Direct3D 9 host create surfaces, which asks the library for its half of each on the way.
class Dx9ResourceModule final : public ResourceModule {
public:
    explicit Dx9ResourceModule(MmdDeviceBase& device) : device_(device) {}

    Status CreateSurface(VideoSurface*& surface, uint32_t width, uint32_t height, SurfaceFormat format,
                         const SurfaceRequest& request) override;
    void DestroySurface(VideoSurface& surface) override;

private:
    MmdDeviceBase& device_;
};

}  // namespace mmd
