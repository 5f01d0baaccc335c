#pragma once

#include <vector>

#include "simulator/gpu/engines/streams.h"

namespace sim {

/// Whether the packets are those of the decode engine's simple encoder, which are all equally long.
bool IsForSimpleEncoder(const std::vector<EnginePacket>& packets);
/// It only tells when it is done with a picture: its stream goes nowhere that the driver knows of.
void RunSimpleEncoder(Work& work, const std::vector<EnginePacket>& packets);

}  // namespace sim
