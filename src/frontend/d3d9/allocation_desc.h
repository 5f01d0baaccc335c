#pragma once

#include "gpu/video_surface.h"
#include "mmd/host_interface.h"
#include "services/status.h"

namespace mmd {

/// Elements of less than four bytes lie side by side in larger pixels.
uint32_t ElementsInHostPixel(SurfaceFormat format);

/// A request for a surface in the words of the Direct3D 9 host.
struct AllocationDesc {
    /// Fails for formats that the host has no surfaces for, and for an alignment that is no power of two
    /// where swizzle modes are meant.
    Status Fill(GpuDevice& device, const SurfaceRequest& request, uint32_t width, uint32_t height,
                SurfaceFormat format);

    HostCreateRecord record;
    HeapType heapType = HeapType::HostsChoice;
};

}  // namespace mmd
