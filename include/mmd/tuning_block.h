#pragma once

#include <array>
#include <cstddef>

namespace mmd {

/// A value that a developers' tool changes while the library runs. The tool fills shared memory with such
/// entries; an empty name ends the list. On this system, names of shared memory and mutex end with "-" and
/// the user's number, so that each user has his own.
struct TuningEntry {
    std::array<char, 60> name{};  ///< ends with the first 0, or fills the field
    float value = 0;
};
static_assert(sizeof(TuningEntry) == 64);

/// The shared memory, and the mutex that guards it.
struct TuningBlock {
    static constexpr const char* kName = "TweakingParameterDataName";
    static constexpr const char* kMutexName = "TweakingParameterMutexName";
    static constexpr size_t kSize = 1024 * sizeof(TuningEntry);  ///< bytes
};

}  // namespace mmd
