#pragma once

#include <array>
#include <cstddef>

namespace mmd {

/// A value that a tool of the developers sets while the library runs. The tool shares memory full of them
/// with the library; an empty name ends the list. On this system each user has his own: `-` and his number
/// follow the names of memory and lock.
struct TuningEntry {
    std::array<char, 60> name{};  ///< ends with the first 0, if there is one
    float value = 0;
};
static_assert(sizeof(TuningEntry) == 64);

struct TuningBlock {
    static constexpr const char* kName = "TweakingParameterDataName";
    static constexpr const char* kMutexName = "TweakingParameterMutexName";
    static constexpr size_t kSize = 1024 * sizeof(TuningEntry);
};

}  // namespace mmd
