#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "programs/code_words.h"
#include "programs/shaders/shader.h"

namespace progpack {

/// What the programs of some GPUs have in common.
struct ShaderGpu {
    programs::ShaderGpus gpu{};
    uint32_t exportDwords = 0;   // for one target
    uint32_t userRegisters = 0;  // of a stage
};

struct Register {
    uint32_t number;
    uint32_t value;

    auto operator<=>(const Register&) const = default;
};

/// A range of user registers and what a stage finds there.
struct UserEntry {
    programs::UserData kind;
    uint32_t slot;
    uint32_t firstRegister;
    uint32_t registers;

    auto operator<=>(const UserEntry&) const = default;
};

struct StageCode {
    std::vector<uint32_t> code;
    std::vector<Register> shaderRegisters;
    std::vector<Register> contextRegisters;
    std::vector<UserEntry> userData;
};

/// A range of vector registers, by its first one and its length.
using Input = std::array<uint32_t, 2>;

/// The export instructions of each target, and behind the code those for each form of colours.
struct Exports {
    std::vector<uint32_t> places;
    uint32_t variants = 0;
    uint32_t formWord = 0;
};

using Statistics = std::array<uint32_t, 4>;

std::vector<Input> InputsOf(programs::VertexProgram program);
StageCode PackVertexProgram(const programs::DrawnShader& shader);
StageCode PackPixelProgram(const programs::DrawnShader& shader, const ShaderGpu& gpu, Exports& exports,
                           Statistics& statistics);
StageCode PackComputeProgram(const programs::ComputeShader& shader, Statistics& statistics);

/// The GPU compares a word behind the variants and sets the next one; both must lie in one line of 256 bytes.
constexpr uint32_t PlaceFormWord(uint32_t dwords) {
    constexpr uint32_t kLine = 64;
    return dwords % kLine == kLine - 1 ? dwords + 1 : dwords;
}

}  // namespace progpack
