/*
 * Finds programs by number. Compute programs are searched among those registered at run time
 * first, then in the built-in lists; drawn programs are only in lists. An unknown number gives
 * null.
 */
#include "simulator/gpu/shading/program_registry.h"

#include <algorithm>
#include <span>

#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/outside_programs.h"

namespace sim {

// Searches the lists in order, and the first match wins. The result points into the list's own
// array.
template <typename Program>
static const Program* Find(std::span<const std::span<const Program>* const> lists, uint32_t number) {
    for (const auto* list : lists) {
        const auto program = std::ranges::find(*list, number, &Program::number);
        if (program != list->end()) return &*program;
    }
    return nullptr;
}

const ComputeProgram* FindComputeProgram(uint32_t number) {
    if (const OutsideProgram* const outside = FindOutsideProgram(number)) return &outside->program;
    return Find<ComputeProgram>(kComputePrograms, number);
}

const DrawnProgram* FindDrawnProgram(uint32_t number) { return Find<DrawnProgram>(kDrawnPrograms, number); }

}  // namespace sim
