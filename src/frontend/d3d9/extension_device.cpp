#include "frontend/d3d9/extension_device.h"

#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"

namespace mmd {

const std::vector<Dx9VideoSurface*>& ExtensionDevice::SurfacesOf(const HostExtensionBlit& blit) {
    surfaces_.clear();
    if (!blit.samples) return surfaces_;
    surfaces_.reserve(blit.sampleCount);
    for (uint32_t i = 0; i < blit.sampleCount; ++i) {
        const HostVideoSample& sample = blit.samples[i];
        surfaces_.push_back(sample.resource != 0 ? Dx9VideoSurface::ResolveHostSurface(
                                                       device_, sample.resource, sample.subresource)
                                                 : nullptr);
    }
    return surfaces_;
}

}  // namespace mmd
