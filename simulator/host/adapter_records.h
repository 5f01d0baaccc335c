#pragma once

#include "mmd/adapter_records.h"
#include "simulator/host/description.h"

namespace sim {

/// Path of the device's registry key as record A gives it.
inline constexpr char kDeviceRegistryPath[] = "\\REGISTRY\\MACHINE\\SYSTEM\\Video\\0000";
/// The same key below the machine root, where the settings are.
inline constexpr char kSettingsKey[] = "SYSTEM\\Video\\0000\\DXVA";

/// What the host hands over when it opens an adapter.
mmd::HostAdapterRecordA MakeAdapterRecordA(const HostDescription& description);
mmd::HostAdapterRecordB MakeAdapterRecordB(const HostDescription& description);

}  // namespace sim
