#pragma once

namespace mmd {

struct HostDeviceTable;

/// Puts the entries into a device's table through which the host's applications decode. Their arguments are
/// the records of `mmd/decode_records.h`; they answer 0 or one of the host's error codes.
void FillDecodeEntries(HostDeviceTable& table);

}  // namespace mmd
