#include "gpu/resource_module.h"

#include "gpu/video_surface.h"
#include "services/trace.h"

namespace mmd {

/// Returns the counter of a heap type. Those from `System` to `GpuOnly` have one each; all others share one.
SurfaceMemoryStats::Counter SurfaceMemoryStats::CounterOf(HeapType heapType) {
    if (heapType < HeapType::System || heapType > HeapType::GpuOnly) return kOtherHeaps;
    return static_cast<Counter>(kFirstHeap + static_cast<size_t>(heapType) - 1);  // `System` is 1
}

void SurfaceMemoryStats::Add(Counter counter, int64_t bytes) {
    if (counters_[counter].fetch_add(bytes) + bytes < 0) TraceFailure(TraceCategory::Surfaces);
}

/// Sets the properties of a surface that the host has just created for a request. A tiled or stacked decode
/// target becomes plain NV12 if the host has only provided memory for the layout of NV12.
void ResourceModule::Adopt(VideoSurface& created, uint32_t width, SurfaceFormat format,
                           const SurfaceRequest& request, HeapType heapType) {
    const bool wantsOwnLayout = format == SurfaceFormat::NV12Tiled || format == SurfaceFormat::NV12Stacked;
    created.width_ = width;
    created.format_ = wantsOwnLayout && !created.allowsOwnLayout_ ? SurfaceFormat::NV12 : format;
    created.needsPhysicalAccess_ = request.flags & SurfaceRequest::kPhysicalAccess;
    created.isProtected_ = request.flags & SurfaceRequest::kProtected;
    if (heapType != HeapType::HostsChoice) created.SetHeapType(heapType);
}

}  // namespace mmd
