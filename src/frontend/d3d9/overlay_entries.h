#pragma once

namespace mmd {

struct HostDeviceTable;

/// Puts the entries for overlays into a device's table. Their arguments are the records of
/// mmd/overlay_records.h.
void FillOverlayEntries(HostDeviceTable& table);

}  // namespace mmd
