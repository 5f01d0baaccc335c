#pragma once

#include "simulator/bitstream/av1_syntax.h"

namespace sim::av1 {

/// get_relative_dist: how many pictures `from` comes after `to` in output order. Both are order hints, which
/// wrap after `bits` bits.
int32_t DistanceOfHints(uint32_t from, uint32_t to, uint32_t bits);

/// Slots of all seven references if the header has frame_refs_short_signaling: it then only contains those of
/// LAST and GOLDEN, and the others follow from the order hints of the pictures in the slots.
std::array<uint32_t, kReferences> FindReferences(uint32_t last, uint32_t golden, uint32_t orderHint,
                                                 uint32_t hintBits, const Slots& slots);

}  // namespace sim::av1
