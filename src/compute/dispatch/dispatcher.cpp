#include "compute/dispatch/dispatcher.h"

#include <algorithm>

#include "compute/dispatch/call.h"

namespace mmd::compute {

/// The device just has to be there: each command finds its own by the objects in its block.
bool Dispatch(const GpuDevice* device, uint32_t command, void* block) {
    if (!device || !block) return false;
    for (const auto& commands : {kObjectRows, kMemoryRows, kProgramRows, kEventRows}) {
        const auto row = std::ranges::find(commands, command, &CommandRow::code);
        if (row == commands.end()) continue;
        row->run(block);
        return true;
    }
    return false;
}

}  // namespace mmd::compute
