#pragma once

#include "compute/mem_object.h"

namespace mmd::compute {

/// An image over a surface of the application's Direct3D device. `resource` is the host's name for it.
Result<MemObject> CreateMemFromD3D11Resource(Context* context, VideoSurface* surface, uint64_t resource);

/// An image over one plane of a Direct3D 9 surface. `flags` must not be 0.
Result<MemObject> CreateMemFromDx9Surface(Context* context, VideoSurface* surface, uint64_t resource,
                                          uint64_t flags, uint32_t plane);

}  // namespace mmd::compute
