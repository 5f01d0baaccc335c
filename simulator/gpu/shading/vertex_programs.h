#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "simulator/gpu/command/register_file.h"
#include "simulator/gpu/shading/program_code.h"
#include "simulator/gpu/work.h"

namespace sim {

/// What a vertex program returns.
struct Vertex {
    float x = 0;  // in pixels of the target
    float y = 0;
    std::array<std::array<float, 4>, 4> outputs{};
};

/// Runs a vertex program for vertex number `vertex`. Returns nothing, with a fault, if the program or
/// something that it needs is missing.
std::optional<Vertex> RunVertexProgram(const Work& work, const RegisterFile& registers,
                                       const ProgramCode& program, uint32_t vertex);

}  // namespace sim
