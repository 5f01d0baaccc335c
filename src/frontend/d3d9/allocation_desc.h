#pragma once

#include "gpu/video_surface.h"
#include "mmd/host_interface.h"
#include "services/status.h"

namespace mmd {

/// How many elements of the format lie in a pixel as the host counts them. The host makes `X8` and `XX88`
/// with pixels of four bytes, in which their elements lie side by side.
uint32_t ElementsInHostPixel(SurfaceFormat format);

/// Translates a request for one of the library's own surfaces into the record that the Direct3D 9 host takes.
struct AllocationDesc {
    /// Fills in `record` and `heapType`. Fails for formats in which the host makes no surfaces. On GPUs with
    /// swizzle modes `request.layoutOrAlignment` has the bit of a mode, so several bits fail, too.
    Status Fill(GpuDevice& device, const SurfaceRequest& request, uint32_t width, uint32_t height,
                SurfaceFormat format);

    HostCreateRecord record;
    HeapType heapType = HeapType::HostsChoice;  ///< the type that was chosen, for statistics
};

}  // namespace mmd
