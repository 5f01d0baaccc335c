#pragma once

#include <cstdint>

namespace sim {

class Work;

/// Checks the library's notes about the addresses in a command buffer. Allocations never move here, so
/// nothing needs patching: a note is right when its dwords hold what it says and form an address in its
/// allocation.
void CheckRelocations(Work& work);

/// Whether a note of this kind is about the upper half of an address, whose lower half came before.
bool IsUpperHalf(uint32_t kind);

}  // namespace sim
