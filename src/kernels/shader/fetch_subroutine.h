#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "kernels/shader/shader_program.h"
#include "kernels/shader/vertex_layout.h"

namespace mmd {

/// The generations of instruction words, each named after its first family.
enum class InstructionSet : uint8_t { From110, From130, From143 };

/// Machine code that loads the inputs of a vertex program from its buffers. The program calls it first of
/// all.
struct FetchSubroutine {
    std::vector<uint32_t> code{};
    uint32_t lastScalar = 0;  ///< the highest registers that the program and its subroutine need
    uint32_t lastVector = 0;
};

/// Inputs without an element in the layout become 0, 0, 0, 1. A program that reads no buffers gets no code.
FetchSubroutine GenerateFetch(InstructionSet set, const ShaderStage& vertexProgram,
                              std::span<const FetchTarget> inputs, std::span<const VertexElement> layout);

/// Makes the vertex program's resource word grant the registers of the subroutine too.
uint32_t RaiseRegisterCounts(uint32_t resources, const FetchSubroutine& fetch);

}  // namespace mmd
