#pragma once

#include <cstdint>

#include "gpu/video_surface.h"

namespace mmd {

/// Values with which an encode engine is tuned, in GPU memory.
struct DefinitionsTable {
    OwnedSurface buffer;
    uint32_t bytes = 0;

    explicit operator bool() const { return buffer != nullptr; }
};

/// Loads a table from the file beside the library that has one for each way of encoding. Empty when the file
/// has no such table, or can't be read.
DefinitionsTable LoadDefinitionsTable(GpuDevice& device, uint32_t id, const SurfaceRequest& request);

}  // namespace mmd
