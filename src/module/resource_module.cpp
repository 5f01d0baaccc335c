#include "module/resource_module.h"

#include "frontend/d3d9/dx9_surface.h"
#include "gpu/allocation_desc.h"
#include "module/device_base.h"
#include "module/process_state.h"
#include "services/trace.h"

namespace mmd {

SurfaceMemoryStats::Counter SurfaceMemoryStats::CounterOf(HeapType heapType) {
    if (heapType < HeapType::System || heapType > HeapType::GpuOnly) return kOtherHeaps;
    return static_cast<Counter>(kFirstHeap + static_cast<size_t>(heapType) - 1);
}

void SurfaceMemoryStats::Add(Counter counter, int64_t bytes) {
    if (counters_[counter].fetch_add(bytes) + bytes < 0) TracePoint(TraceCategory::Surfaces);
}

Status ResourceModule::CreateSurface(VideoSurface*& surface, uint32_t width, uint32_t height,
                                     SurfaceFormat format, const SurfaceRequest& request) {
    const HostCallbacks& host = Host();
    AllocationDesc desc;
    const Status status = desc.Fill(device_, request, width, height, format);
    if (status != Status::Ok) return status;
    if (!host.HostCreateResource) return Status::Failed;

    const HostHandle resource = host.HostCreateResource(device_.HostDevice(), &desc.record);
    if (resource == 0) return Status::Failed;
    VideoSurface* const created = Dx9VideoSurface::Find(device_, resource, 0);
    if (created) {
        const bool isLaidOut = format == SurfaceFormat::NV12Tiled || format == SurfaceFormat::NV12Stacked;
        created->width_ = width;
        created->format_ = isLaidOut && !created->tiledCopy_ ? SurfaceFormat::NV12 : format;
        created->videoFormat_ = request.flags & SurfaceRequest::kPhysicalAccess;
        created->stateFlagB_ = request.flags & SurfaceRequest::kStateFlagB;
        if (desc.heapType != HeapType::HostsChoice) created->SetHeapType(desc.heapType);
        if (created->SetupAllocation() == Status::Ok) {
            surface = created;
            return Status::Ok;
        }
    }
    if (host.HostDestroyResource) host.HostDestroyResource(device_.HostDevice(), resource, created);
    return Status::Failed;
}

void ResourceModule::DestroySurface(VideoSurface& surface) {
    const auto destroy = Host().HostDestroyResource;
    const HostHandle resource = static_cast<Dx9VideoSurface&>(surface).Resource();
    if (destroy) destroy(device_.HostDevice(), resource, &surface);
}

}  // namespace mmd
