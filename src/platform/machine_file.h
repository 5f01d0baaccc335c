#pragma once

#include <string>
#include <string_view>

#include "platform/machine.h"

namespace mmd::platform {

/// Path of the user's description of the machine; empty when the user can't have one.
std::string MachineFilePath();

/// Reads a description. Lines that make no sense are named on the debugger's output and left out.
Machine ParseMachine(std::string_view text);

}  // namespace mmd::platform
