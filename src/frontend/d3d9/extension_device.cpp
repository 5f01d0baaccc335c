#include "frontend/d3d9/extension_device.h"

#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"

namespace mmd {

const std::vector<Dx9VideoSurface*>& ExtensionDevice::SurfacesOf(const HostExtensionBlit& blit) {
    surfaces_.clear();
    if (!blit.samples) return surfaces_;
    surfaces_.reserve(blit.sampleCount);
    for (uint32_t i = 0; i < blit.sampleCount; ++i) surfaces_.push_back(SurfaceOf(blit.samples[i]));
    return surfaces_;
}

Dx9VideoSurface* ExtensionDevice::SurfaceOf(const HostVideoSample& sample) const {
    if (sample.resource == 0) return nullptr;
    return Dx9VideoSurface::ResolveHostSurface(device_, sample.resource, sample.subresource);
}

}  // namespace mmd
