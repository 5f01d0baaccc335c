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
    uint32_t vertexResources = 0;  ///< registers that the vertex program and its fetch subroutine get
    CodePlace fetch{};
    CodePlace vertex{};
    CodePlace pixel{};
    size_t drawDwords = 0;  ///< room that the draw itself takes behind the state
};

/// Makes it the program of the next draw. What it reads and draws to must have been bound. Without room for
/// everything it writes nothing and answers `Failed`.
Status WriteDrawState(PacketWriter& writer, const ShaderRules& rules, const DrawState& state);

}  // namespace mmd
