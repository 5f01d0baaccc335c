#pragma once

namespace mmd {

struct HostDeviceTable;

/// Puts the entries for overlays into the host's table.
void FillOverlayEntries(HostDeviceTable& table);

}  // namespace mmd
