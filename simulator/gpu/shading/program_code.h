#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "programs/code_words.h"
#include "simulator/gpu/work.h"

namespace sim {

/// What the machine code of a program says about it.
struct ProgramCode {
    programs::Stage stage{};
    uint32_t number = 0;
    uint32_t sharedBytes = 0;  // needed by each group of threads
    std::vector<programs::UserDataRange> userData{};
    std::optional<uint32_t> fetchRegister{};  // of a vertex program: where its fetch subroutine's address is
    uint32_t exportForms = 0;                 // of a pixel program's colours: four bits for each target
};

/// Reads the code at this address. What is no program is a fault, and the answer null.
std::optional<ProgramCode> ReadProgramCode(const Work& work, uint64_t address);

}  // namespace sim
