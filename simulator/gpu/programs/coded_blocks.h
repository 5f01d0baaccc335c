#pragma once

#include "simulator/gpu/programs/byte_rows.h"

namespace sim {

/// How sure it is that compression has left noise around edges: 0 for clean films, whose texture is no noise,
/// to 1.
float FindCodingNoise(const ByteRows& luma);

}  // namespace sim
