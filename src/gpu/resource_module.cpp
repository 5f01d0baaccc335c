#include "gpu/resource_module.h"

#include "gpu/video_surface.h"
#include "services/trace.h"

namespace mmd {

/// Returns the counter of a heap type. Only the first types have counters of their own.
SurfaceMemoryStats::Counter SurfaceMemoryStats::CounterOf(HeapType heapType) {
    if (heapType < HeapType::System || heapType > HeapType::GpuOnly) return kOtherHeaps;
    return static_cast<Counter>(kFirstHeap + static_cast<size_t>(heapType) - 1);
}

void SurfaceMemoryStats::Add(Counter counter, int64_t bytes) {
    if (counters_[counter].fetch_add(bytes) + bytes < 0) TracePoint(TraceCategory::Surfaces);
}

/// Decode targets for which the host hasn't provided memory for any layout become plain NV12.
void ResourceModule::Adopt(VideoSurface& created, uint32_t width, SurfaceFormat format,
                           const SurfaceRequest& request, HeapType heapType) {
    const bool isLaidOut = format == SurfaceFormat::NV12Tiled || format == SurfaceFormat::NV12Stacked;
    created.width_ = width;
    created.format_ = isLaidOut && !created.allowsOwnLayout_ ? SurfaceFormat::NV12 : format;
    created.needsPhysicalAccess_ = request.flags & SurfaceRequest::kPhysicalAccess;
    created.isProtected_ = request.flags & SurfaceRequest::kProtected;
    if (heapType != HeapType::HostsChoice) created.SetHeapType(heapType);
}

}  // namespace mmd
