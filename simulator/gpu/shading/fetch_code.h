#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "simulator/gpu/command/register_file.h"
#include "simulator/gpu/work.h"

namespace sim {

using VectorRegisters = std::array<uint32_t, 256>;

/// Runs the subroutine that loads the inputs of a vertex program. It is the only machine code that the
/// library generates itself, so it is interpreted instruction by instruction. `callRegister` is the first of
/// two user registers with its address. Returns nothing, with a fault, if a GPU would hang on it.
std::optional<VectorRegisters> RunFetchCode(const Work& work, const RegisterFile& registers,
                                            uint32_t callRegister, uint32_t vertex);

constexpr uint32_t kVertexUserData = 0x2C4C;  // first user register of vertex programs

}  // namespace sim
