#pragma once

#include <cstdint>

#include "simulator/gpu/shading/dispatch.h"

namespace sim {

/// What a compute program does, in place of machine code.
struct ComputeProgram {
    uint32_t number = 0;  // that of its code word
    void (*run)(const Dispatch&) = nullptr;
};

/// Null when nobody has written the function of this program.
const ComputeProgram* FindComputeProgram(uint32_t number);

}  // namespace sim
