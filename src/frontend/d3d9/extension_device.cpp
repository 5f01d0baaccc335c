/*
 * Looks up the library's surfaces for the video samples of a blit, by GPU resource and
 * subresource.
 */
#include "frontend/d3d9/extension_device.h"

#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"

namespace mmd {

std::span<VideoSurface*> ExtensionDevice::SurfacesOf(const HostExtensionBlit& blit) {
    surfaces_.clear();
    // Null `samples` count as none; samples without a surface stay as null entries, so positions
    // match.
    for (uint32_t i = 0; blit.samples && i < blit.sampleCount; ++i)
        surfaces_.push_back(SurfaceOf(blit.samples[i]));
    return surfaces_;
}

Dx9VideoSurface* ExtensionDevice::SurfaceOf(const HostVideoSample& sample) const {
    if (sample.resource == 0) return nullptr;
    return Dx9VideoSurface::FindForGpu(device_, sample.resource, sample.subresource);
}

}  // namespace mmd
