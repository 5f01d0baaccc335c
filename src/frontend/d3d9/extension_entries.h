#pragma once

#include "mmd/host_interface.h"

namespace mmd {

/// Puts the entries for video processors and private devices into a device's table. Their arguments are the
/// records of mmd/extension_records.h.
void FillExtensionEntries(HostDeviceTable& table);

}  // namespace mmd
