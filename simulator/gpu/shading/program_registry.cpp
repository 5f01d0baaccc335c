#include "simulator/gpu/shading/program_registry.h"

#include <algorithm>
#include <span>

#include "simulator/gpu/programs/program_lists.h"

namespace sim {

const ComputeProgram* FindComputeProgram(uint32_t number) {
    for (const auto* list : kComputePrograms) {
        const auto program = std::ranges::find(*list, number, &ComputeProgram::number);
        if (program != list->end()) return &*program;
    }
    return nullptr;
}

}  // namespace sim
