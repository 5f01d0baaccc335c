#include "compute/dispatch/dispatcher.h"

#include <algorithm>

#include "compute/dispatch/call.h"

namespace mmd {

bool ZupDispatch(const MmdDeviceBase* device, uint32_t command, void* block) {
    if (!device || !block) return false;
    for (const auto& commands :
         {kZupObjectCommands, kZupMemoryCommands, kZupProgramCommands, kZupEventCommands}) {
        const auto row = std::ranges::find(commands, command, &ZupCommandRow::code);
        if (row == commands.end()) continue;
        row->run(block);
        return true;
    }
    return false;
}

}  // namespace mmd
