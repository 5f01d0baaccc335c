#pragma once

#include "compute/mem_object.h"

namespace mmd::compute {

/// Makes an image of a surface of the application's Direct3D 11 device. `resource`: the host's handle of it.
Result<MemObject> CreateMemFromD3D11Resource(Context* context, VideoSurface* surface, uint64_t resource);

/// Makes an image of a Direct3D 9 surface's plane. `resource`: host's handle. `flags`: MemObject's, not 0.
Result<MemObject> CreateMemFromDx9Surface(Context* context, VideoSurface* surface, uint64_t resource,
                                          uint64_t flags, uint32_t plane);

}  // namespace mmd::compute
