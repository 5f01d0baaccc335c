#include "frontend/d3d9/extension_device.h"

#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"

namespace mmd {

std::vector<Dx9VideoSurface*> ExtensionDevice::SurfacesOf(const HostExtensionBlit& blit,
                                                          uint32_t first) const {
    std::vector<Dx9VideoSurface*> surfaces;
    if (!blit.samples || blit.sampleCount <= first) return surfaces;
    surfaces.reserve(blit.sampleCount - first);
    for (uint32_t i = first; i < blit.sampleCount; ++i) {
        const HostVideoSample& sample = blit.samples[i];
        surfaces.push_back(Dx9VideoSurface::ResolveHostSurface(device_, sample.resource, sample.subresource));
    }
    return surfaces;
}

}  // namespace mmd
