#pragma once

#include "mmd/adapter_records.h"
#include "simulator/host/description.h"

namespace sim {

/// The device's registry key, as the host passes it in record A.
inline constexpr char kDeviceRegistryPath[] = "\\REGISTRY\\MACHINE\\SYSTEM\\Video\\0000";
/// The key below it that holds the library's settings, as a path below the machine's root key.
inline constexpr char kSettingsKey[] = "SYSTEM\\Video\\0000\\DXVA";

/// The two records in which a host describes its GPU when it opens an adapter (`mmd/adapter_fields.h`).
mmd::HostAdapterRecordA MakeAdapterRecordA(const HostDescription& description);
mmd::HostAdapterRecordB MakeAdapterRecordB(const HostDescription& description);

}  // namespace sim
