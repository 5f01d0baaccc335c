#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "programs/code_words.h"
#include "simulator/gpu/work.h"

namespace sim {

/// What a GPU program's code contains. In this project it isn't machine code: only the program's number and
/// what it needs. The simulator has the programs themselves as C++ (`program_registry.h`).
struct ProgramCode {
    programs::Stage stage{};
    uint32_t number = 0;
    uint32_t sharedBytes = 0;  // shared memory that each group of threads needs
    std::vector<programs::UserDataRange> userData{};
    std::optional<uint32_t>
        fetchRegister{};  // vertex programs: register with the address of the fetch subroutine
    uint32_t exportForms =
        0;  // pixel programs: formats of the colours that it writes, four bits for each target
};

/// Reads the code at this address. Returns nothing, with a fault, if it isn't that of a program.
std::optional<ProgramCode> ReadProgramCode(const Work& work, uint64_t address);

}  // namespace sim
