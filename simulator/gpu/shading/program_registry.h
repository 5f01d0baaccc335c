#pragma once

#include <cstdint>

#include "programs/code_words.h"
#include "simulator/gpu/shading/dispatch.h"

namespace sim {

using programs::KernelName;
using programs::Shader;

struct Draw;

/// What a compute program does, in place of machine code.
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

// Null when nobody has written the function of this program.
const ComputeProgram* FindComputeProgram(uint32_t number);
const DrawnProgram* FindDrawnProgram(uint32_t number);

}  // namespace sim
