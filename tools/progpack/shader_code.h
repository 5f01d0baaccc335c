#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "programs/code_words.h"
#include "programs/shaders/shader.h"

namespace progpack {

/// Properties of a GPU generation that its shaders depend on.
struct ShaderGpu {
    programs::ShaderGpus gpu{};
    uint32_t exportDwords = 0;   ///< length of the instructions that output to one render target
    uint32_t userRegisters = 0;  ///< how many a shader stage has
};

/// A hardware register, and the value that it needs while the shader runs.
struct Register {
    uint32_t number;
    uint32_t value;

    auto operator<=>(const Register&) const = default;
};

/// Some user registers (those that the library fills before a shader starts) and what the shader expects
/// there: a descriptor, or the address of a table of descriptors.
struct UserEntry {
    programs::UserData kind;
    uint32_t slot;
    uint32_t firstRegister;
    uint32_t registers;

    auto operator<=>(const UserEntry&) const = default;
};

/// A packed shader: its code, the registers to set for it, and its inputs.
struct StageCode {
    std::vector<uint32_t> code;
    std::vector<Register> shaderRegisters;
    std::vector<Register> contextRegisters;
    std::vector<UserEntry> userData;
};

/// An input of a vertex shader: its first vector register, and how many it takes.
using Input = std::array<uint32_t, 2>;

/// Where a pixel shader outputs its colours. The library patches these instructions to suit the format of
/// each render target: it copies one of the variants, which stand behind the code, over them.
struct Exports {
    std::vector<uint32_t> places;  ///< of the instructions for each target, in dwords
    uint32_t variants = 0;  ///< where the variants begin: all formats of the first target, then of the next
    uint32_t formWord = 0;  ///< where the current formats are noted, four bits per target
};

using Statistics = std::array<uint32_t, 4>;

std::vector<Input> InputsOf(programs::VertexProgram program);
StageCode PackVertexProgram(const programs::DrawnShader& shader);
StageCode PackPixelProgram(const programs::DrawnShader& shader, const ShaderGpu& gpu, Exports& exports,
                           Statistics& statistics);
StageCode PackComputeProgram(const programs::ComputeShader& shader, Statistics& statistics);

/// Returns where to put the word that notes the current formats. The GPU itself compares that word and then
/// sets the next one, so both must lie in the same 256-byte line.
constexpr uint32_t PlaceFormWord(uint32_t dwords) {
    constexpr uint32_t kLine = 64;
    return dwords % kLine == kLine - 1 ? dwords + 1 : dwords;
}

}  // namespace progpack
