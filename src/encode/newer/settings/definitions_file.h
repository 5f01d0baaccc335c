#pragma once

#include <cstdint>

#include "gpu/video_surface.h"

namespace mmd {

/// A table in GPU memory, by which an engine converts input to the stream's format. Its format is unknown.
struct DefinitionsTable {
    OwnedSurface buffer;
    uint32_t bytes = 0;

    explicit operator bool() const { return buffer != nullptr; }
};

/// Loads the table with the number `id` from "vyrefctb.dat", one of the driver's data files. Empty if the
/// file has no such table or can't be read.
DefinitionsTable LoadDefinitionsTable(GpuDevice& device, uint32_t id, const SurfaceRequest& request);

}  // namespace mmd
