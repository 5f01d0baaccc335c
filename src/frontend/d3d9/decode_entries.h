#pragma once

namespace mmd {

struct HostDeviceTable;

/// Puts the entries through which the host's applications decode into a device's table. Their arguments are
/// the records of mmd/decode_records.h; they return codes of host_result.h.
void FillDecodeEntries(HostDeviceTable& table);

}  // namespace mmd
