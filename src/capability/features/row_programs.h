#pragma once

#include "capability/features/vq_rows.h"
#include "gpu/gpu_variant.h"

namespace mmd {

/// Whether a GPU has the shader or kernel that a row's feature needs. True for rows that need none.
bool HasProgramOf(VqRow row, GpuVariant gpu);

}  // namespace mmd
