#pragma once

#include "mmd/host_interface.h"

namespace mmd {

struct HostDeviceTable;

// Each function puts a group of entries into a device's table.

/// The entries through which the host's applications decode. Their arguments are the records of
/// mmd/decode_records.h; they return codes of host_result.h.
void FillDecodeEntries(HostDeviceTable& table);
/// The entries for video processors and private devices. They take the records of mmd/extension_records.h.
void FillExtensionEntries(HostDeviceTable& table);
/// The entries for overlays. They take the records of mmd/overlay_records.h.
void FillOverlayEntries(HostDeviceTable& table);

// Entries with which the host offers a fill or copy to the library. They return 1 if the host has to do it
// itself, and 0 if the library has done it: `result` then says whether it has succeeded.

uint32_t MmdColorFillSurface(GpuDevice* device, const HostFillRequest* request, HostRequestResult* result);
uint32_t MmdBltSurface(GpuDevice* device, const HostBltRequest* request, HostRequestResult* result);

}  // namespace mmd
