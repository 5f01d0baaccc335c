#pragma once

#include "capability/features/vq_rows.h"
#include "gpu/gpu_variant.h"

namespace mmd {

/// Whether a GPU has the program without which a row's feature does nothing.
bool HasProgramOf(VqRow row, GpuVariant gpu);

}  // namespace mmd
