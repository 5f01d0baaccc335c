#pragma once

#include "compute/mem_object.h"

namespace mmd {

/// An image over a surface of the application's Direct3D device. `resource` is the host's name for it.
ZupResult<ZupMemObject> ZupCreateMemFromD3D11Resource(ZupContext* context, VideoSurface* surface,
                                                      uint64_t resource);

/// Notes with the surface that kernels may use it. Null is ignored.
void ZupMarkSurfacePrivateFlag(VideoSurface* surface);

}  // namespace mmd
