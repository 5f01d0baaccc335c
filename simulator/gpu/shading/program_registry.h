#pragma once

#include <cstdint>

#include "simulator/gpu/shading/dispatch.h"

namespace sim {

struct Draw;

using programs::KernelName;

/// What a compute program does, in place of machine code.
struct ComputeProgram {
    using Function = void (*)(const Dispatch&);

    constexpr ComputeProgram() = default;
    constexpr ComputeProgram(uint32_t codeNumber, Function function) : number(codeNumber), run(function) {}
    constexpr ComputeProgram(KernelName kernel, Function function)
        : ComputeProgram(uint32_t(kernel), function) {}

    uint32_t number = 0;  // that of its code word
    Function run = nullptr;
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
