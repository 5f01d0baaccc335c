#pragma once

#include <cstdint>

namespace sim {

class Work;

/// Checks the library's notes about the addresses in a command buffer. Allocations never move here, so
/// nothing needs patching: a note is right when its dwords hold what it says and form an address in its
/// allocation.
void CheckRelocations(Work& work);

}  // namespace sim
