#pragma once

#include "simulator/bitstream/av1_syntax.h"

namespace sim::av1 {

/// How much later in output order one picture is than the other; the hints that tell it wrap.
int32_t DistanceOfHints(uint32_t from, uint32_t to, uint32_t bits);

/// The slots of all references where the header names only two and leaves the others to the order of the
/// pictures in the slots.
std::array<uint32_t, kReferences> FindReferences(uint32_t last, uint32_t golden, uint32_t orderHint,
                                                 uint32_t hintBits, const Slots& slots);

}  // namespace sim::av1
