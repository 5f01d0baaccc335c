#pragma once

#include <span>

#include "simulator/gpu/shading/program_registry.h"

namespace sim {

// Each file of programs ends with its list.
extern const std::span<const ComputeProgram> kBuiltInPrograms;

inline constexpr const std::span<const ComputeProgram>* kComputePrograms[] = {
    &kBuiltInPrograms,
};

}  // namespace sim
