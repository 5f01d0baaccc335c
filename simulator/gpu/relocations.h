#pragma once

#include <cstdint>

namespace sim {

class Work;

/// Checks the references to allocations in a submission. A real host patches addresses in the command buffer
/// by them. Here memory never moves, so a reference is right if its dwords hold the recorded values, and if
/// these are an address in its allocation.
void CheckRelocations(Work& work);

}  // namespace sim
