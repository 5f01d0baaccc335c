#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "kernels/shader/shader_program.h"
#include "kernels/shader/vertex_layout.h"

namespace mmd {

/// Generations of the GPU's machine code, each named after its first family.
enum class InstructionSet : uint8_t { From110, From130, From143 };

/// Machine code that loads the inputs of a vertex program, which calls it at its start.
struct FetchSubroutine {
    std::vector<uint32_t> code{};
    uint32_t lastScalarRegister = 0;  ///< the highest registers with inputs, or that the subroutine uses
    uint32_t lastVectorRegister = 0;
};

/// Generates the subroutine for `vertexProgram`. Element i of `layout` says where its input i lies; inputs
/// without an element become 0, 0, 0, 1. Empty if the program reads no vertex buffers.
FetchSubroutine GenerateFetch(InstructionSet set, const ShaderStage& vertexProgram,
                              std::span<const FetchTarget> inputs, std::span<const VertexElement> layout);

/// The value of the vertex program's resource register that also grants it the registers of its subroutine.
uint32_t RaiseRegisterCounts(uint32_t resources, const FetchSubroutine& fetch);

}  // namespace mmd
