#pragma once

#include "compute/mem_object.h"

namespace mmd {

/// An image over a surface of the application's Direct3D device. `resource` is the host's name for it.
ZupResult<ZupMemObject> ZupCreateMemFromD3D11Resource(ZupContext* context, VideoSurface* surface,
                                                      uint64_t resource);

/// An image over one plane of a Direct3D 9 surface. `flags` must not be 0.
ZupResult<ZupMemObject> ZupCreateMemFromDx9Surface(ZupContext* context, VideoSurface* surface,
                                                   uint64_t resource, uint64_t flags, uint32_t plane);

/// Notes with the surface that kernels may use it. Null is ignored.
void ZupMarkSurfacePrivateFlag(VideoSurface* surface);

}  // namespace mmd
