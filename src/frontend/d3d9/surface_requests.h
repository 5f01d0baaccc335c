#pragma once

#include "mmd/host_interface.h"

namespace mmd {

// Fills and copies that the host offers to the library. A request that the library answers with 1 is left to
// the host; otherwise the result says how it went.

uint32_t MmdColorFillSurface(GpuDevice* device, const HostFillRequest* request, HostRequestResult* result);
uint32_t MmdBltSurface(GpuDevice* device, const HostBltRequest* request, HostRequestResult* result);

}  // namespace mmd
