#pragma once

#include <cstddef>
#include <cstdint>

#include "kernels/shader/shader_code_heap.h"
#include "kernels/shader/shader_program.h"
#include "kernels/shader/shader_rules.h"

namespace mmd {

class PacketWriter;

/// A program that draws, with its code in GPU memory.
struct DrawState {
    const ShaderProgram& program;
    uint32_t vertexResources = 0;  ///< value of the register that grants the vertex program its registers
    CodePlace fetch{};             ///< the subroutine that loads the vertex program's inputs
    CodePlace vertex{};
    CodePlace pixel{};
    size_t drawDwords = 0;  ///< room that the draw itself needs after these commands
};

/// Writes the commands that make this the program of the next draw. What it reads and draws to must be bound
/// already. Without room for everything, it writes nothing and returns `Failed`.
Status WriteDrawState(PacketWriter& writer, const ShaderRules& rules, const DrawState& state);

}  // namespace mmd
