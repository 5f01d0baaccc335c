#pragma once

#include <vector>

#include "simulator/host/description.h"

namespace mmd {

/// The GPUs for tests that play whole videos on each GPU family. With sanitizers these tests take minutes, so
/// they use fewer GPUs there, which still run nearly all of the code.
inline std::vector<sim::Chip> ChipsForWholeVideos() {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    return {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip143};
#else
    return {sim::kChipOfEachFamily.begin(), sim::kChipOfEachFamily.end()};
#endif
}

}  // namespace mmd
