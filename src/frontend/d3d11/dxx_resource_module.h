#pragma once

#include "gpu/resource_module.h"
#include "mmd/dxx_interface.h"

namespace mmd {

class DxxDevice;

/// The host's heaps for a surface of the library's. `requestFlags` are those of its `SurfaceRequest`.
DxxPlacement PlacementFor(const DxxDevice& device, HeapType heapType, uint32_t requestFlags = 0);

/// Creates and destroys the library's own surfaces through a Direct3D 11 host. Before its callbacks return,
/// the host calls the library's entries for resources, which make or end the `DxxVideoSurface`.
class DxxResourceModule final : public ResourceModule {
public:
    /// Flag of a `SurfaceRequest`: bytes that only the GPU uses may be in several pieces of memory
    /// (`MappedMemory`), if the setting EnableDynamicMapping allows it. Only tests set this flag so far.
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
