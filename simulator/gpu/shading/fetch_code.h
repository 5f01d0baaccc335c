#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "simulator/gpu/command/register_file.h"
#include "simulator/gpu/work.h"

namespace sim {

using VectorRegisters = std::array<uint32_t, 256>;

/// Runs the subroutine that loads the inputs of a vertex program, word by word: the library generates this
/// code itself. Its address stands in the pair of user registers from `callRegister` on. Null, with a fault,
/// when it does something that a GPU would hang on.
std::optional<VectorRegisters> RunFetchCode(const Work& work, const RegisterFile& registers,
                                            uint32_t callRegister, uint32_t vertex);

constexpr uint32_t kVertexUserData = 0x2C4C;

}  // namespace sim
