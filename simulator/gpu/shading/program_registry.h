#pragma once

#include <cstdint>

#include "programs/code_words.h"
#include "simulator/gpu/shading/dispatch.h"

namespace sim {

using programs::KernelName;
using programs::Shader;

struct Draw;

/// A compute program: the number in its code, and the C++ function that runs instead of machine code.
struct ComputeProgram {
    using Function = void (*)(const Dispatch&);

    constexpr ComputeProgram() = default;
    constexpr ComputeProgram(KernelName kernel, Function function)
        : number(uint32_t(kernel)), run(function) {}
    constexpr ComputeProgram(Shader shader, Function function)
        : number(programs::CodeNumberOf(shader)), run(function) {}

    uint32_t number = 0;  // that of its code word
    Function run = nullptr;
};

/// The same for a pixel program.
struct DrawnProgram {
    using Function = void (*)(const Draw&);

    constexpr DrawnProgram() = default;
    constexpr DrawnProgram(Shader shader, Function function)
        : number(programs::CodeNumberOf(shader)), run(function) {}

    uint32_t number = 0;
    Function run = nullptr;
};

// Null if the simulator doesn't have this program.
const ComputeProgram* FindComputeProgram(uint32_t number);
const DrawnProgram* FindDrawnProgram(uint32_t number);

}  // namespace sim
