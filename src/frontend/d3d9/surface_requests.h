#pragma once

#include "mmd/host_interface.h"

namespace mmd {

// Entries with which the host offers a fill or copy to the library. They return 1 if the host has to do it
// itself, and 0 if the library has done it: `result` then says whether it has succeeded.

uint32_t MmdColorFillSurface(GpuDevice* device, const HostFillRequest* request, HostRequestResult* result);
uint32_t MmdBltSurface(GpuDevice* device, const HostBltRequest* request, HostRequestResult* result);

}  // namespace mmd
