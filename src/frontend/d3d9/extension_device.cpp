#include "frontend/d3d9/extension_device.h"

#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"

namespace mmd {

std::vector<Dx9VideoSurface*> ExtensionDevice::SurfacesOf(const HostExtensionBlit& blit) const {
    std::vector<Dx9VideoSurface*> surfaces;
    if (!blit.samples) return surfaces;
    surfaces.reserve(blit.sampleCount);
    for (uint32_t i = 0; i < blit.sampleCount; ++i) {
        const HostVideoSample& sample = blit.samples[i];
        surfaces.push_back(sample.resource != 0 ? Dx9VideoSurface::ResolveHostSurface(
                                                      device_, sample.resource, sample.subresource)
                                                : nullptr);
    }
    return surfaces;
}

}  // namespace mmd
