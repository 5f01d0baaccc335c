#pragma once

#include <vector>

#include "simulator/gpu/engines/streams.h"

namespace sim {

/// Whether these are packets for the decode engine's simple encoder, which all have the same length.
bool IsForSimpleEncoder(const std::vector<EnginePacket>& packets);
/// Only reports that pictures are done: the driver never gets this encoder's stream.
void RunSimpleEncoder(Work& work, const std::vector<EnginePacket>& packets);

}  // namespace sim
