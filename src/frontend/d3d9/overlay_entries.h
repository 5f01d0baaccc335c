#pragma once

namespace mmd {

struct HostDeviceTable;

/// Puts the entries for overlays into a device's table. They take the records of mmd/overlay_records.h.
void FillOverlayEntries(HostDeviceTable& table);

}  // namespace mmd
