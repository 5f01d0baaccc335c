#pragma once

#include <cstdint>

#include "simulator/gpu/shading/dispatch.h"

namespace sim {

struct Draw;

/// What a compute program does, in place of machine code.
struct ComputeProgram {
    uint32_t number = 0;  // that of its code word
    void (*run)(const Dispatch&) = nullptr;
};

/// The same for a pixel program.
struct DrawnProgram {
    uint32_t number = 0;
    void (*run)(const Draw&) = nullptr;
};

// Null when nobody has written the function of this program.
const ComputeProgram* FindComputeProgram(uint32_t number);
const DrawnProgram* FindDrawnProgram(uint32_t number);

}  // namespace sim
