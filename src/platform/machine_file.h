#pragma once

#include <string>
#include <string_view>

#include "platform/machine.h"

namespace mmd::platform {

/// Path of the user's description of the machine; empty when the user can't have one.
std::string MachineFilePath();

/// Reads a description; every line is optional:
///
///     [machine]
///     system directory = /opt/mmd/system
///     version = 10.0                        # or with a service pack: 6.1.2
///     composition = on                      # or off
///     power = line                          # or battery, and how full it is: battery 40
///     display = 3840x2160x32@60             # one line for each display; interlaced: @50i
///
///     [SYSTEM\Video\0000\DXVA]              # a settings key
///     Denoise = 0x20                        # text
///     EnableMMDQueues = utf16:0             # binary: UTF-16 text
///     Raw = hex:01 02 FF                    # binary
///     Ignored = number:5
///
/// `[*\DXVA]` serves every key of that last name which has no section of its own. Names of sections may have
/// letters of any case.
/// Comments stand on lines of their own. Lines that make no sense are named on the debugger's output and left
/// out.
Machine ParseMachine(std::string_view text);

}  // namespace mmd::platform
