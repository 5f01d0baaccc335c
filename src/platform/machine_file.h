#pragma once

#include <string>
#include <string_view>

#include "platform/machine.h"

namespace mmd::platform {

/// Path of the file in which the user describes the machine, or nothing if the user can't have one.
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
/// `[*\DXVA]` stands for all keys with this last name that have no section of their own. Letter case doesn't
/// matter in the names of sections. Comments need lines of their own. Invalid lines are reported to the
/// debugger, and ignored.
Machine ParseMachine(std::string_view text);

}  // namespace mmd::platform
