#pragma once

#include "simulator/gpu/shading/dispatch.h"

namespace sim {

/// A compute shader that brings colours back that run over the edges of things, as luma tells where these
/// are.
void CorrectChroma(const Dispatch& dispatch);

}  // namespace sim
