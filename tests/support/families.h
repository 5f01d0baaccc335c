#pragma once

#include <vector>

#include "simulator/host/description.h"

namespace mmd {

/// For tests that play whole films on each family. The sanitizers look at code, not at pictures, and need
/// minutes for it; these few use nearly all of it.
inline std::vector<sim::Chip> FamiliesForFilms() {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    return {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip143};
#else
    return {sim::kChipOfEachFamily.begin(), sim::kChipOfEachFamily.end()};
#endif
}

}  // namespace mmd
