#pragma once

#include "gpu/resource_module.h"
#include "mmd/dxx_interface.h"

namespace mmd {

class DxxDevice;

/// The host's heaps for a surface that the library asks for with these flags of a `SurfaceRequest`.
DxxPlacement PlacementFor(const DxxDevice& device, HeapType heapType, uint32_t requestFlags = 0);

/// Has a Direct3D 11 host create surfaces, which calls the library's resource entries on the way.
class DxxResourceModule final : public ResourceModule {
public:
    /// A flag of requests for this host: bytes for the GPU alone may be put together from pieces. It is there
    /// for who needs more than a host gives at once; nothing in the library does.
    static constexpr uint32_t kMayBeInPieces = 0x80000000;

    explicit DxxResourceModule(DxxDevice& device) : device_(device) {}

    Status CreateSurface(VideoSurface*& surface, uint32_t width, uint32_t height, SurfaceFormat format,
                         const SurfaceRequest& request) override;
    void DestroySurface(VideoSurface& surface) override;

private:
    Status CreateInPieces(VideoSurface*& surface, uint32_t width, uint32_t height,
                          const SurfaceRequest& request, const DxxPlacement& placement);

    DxxDevice& device_;
};

}  // namespace mmd
