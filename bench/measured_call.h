#pragma once

#include <benchmark/benchmark.h>
#include <cstdint>
#include <type_traits>

#include "services/status.h"

namespace mmd {

inline bool HasWorked(bool result) { return result; }
inline bool HasWorked(Status result) { return result == Status::Ok; }
/// Whether a call succeeded, for the different result types that hosts and applications get.
inline bool HasWorked(uint32_t result) { return result == 0; }

/// Makes the call that a benchmark measures. If it fails, the benchmark is reported as failed.
template <typename Call>
bool Works(benchmark::State& state, const Call& call) {
    if constexpr (std::is_void_v<std::invoke_result_t<Call>>) {
        call();
    } else if (!HasWorked(call())) {
        state.SkipWithError("What it measures fails");
        return false;
    }
    return true;
}

}  // namespace mmd
