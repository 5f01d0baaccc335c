#pragma once

#include "mmd/host_interface.h"

namespace mmd {

/// Puts the entries of video processors and private devices into the host's table.
void FillExtensionEntries(HostDeviceTable& table);

}  // namespace mmd
