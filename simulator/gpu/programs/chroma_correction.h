#pragma once

#include "simulator/gpu/shading/dispatch.h"

namespace sim {

/// Compute shader that corrects chroma which extends beyond the edges of objects, as on old tapes. Luma shows
/// where the edges are.
void CorrectChroma(const Dispatch& dispatch);

}  // namespace sim
