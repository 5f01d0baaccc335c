#include "frontend/d3d9/dx9_resource_module.h"

#include "frontend/d3d9/allocation_desc.h"
#include "frontend/d3d9/dx9_surface.h"
#include "module/device_base.h"
#include "module/process_state.h"

namespace mmd {

Status Dx9ResourceModule::CreateSurface(VideoSurface*& surface, uint32_t width, uint32_t height,
                                        SurfaceFormat format, const SurfaceRequest& request) {
    const HostCallbacks& host = Host();
    AllocationDesc desc;
    const Status status = desc.Fill(device_, request, width, height, format);
    if (status != Status::Ok) return status;
    if (!host.HostCreateResource) return Status::Failed;

    // The host calls `Dx9VideoSurface::Create` here. The surface belongs to the host until it is taken below.
    const HostHandle resource = host.HostCreateResource(device_.HostDevice(), &desc.record);
    if (resource == 0) return Status::Failed;
    VideoSurface* const created = Dx9VideoSurface::Find(device_, resource, 0);
    if (created) {
        // The host may have made it with another width and format (`HostFormat`): set what was asked for.
        Adopt(*created, width, format, request, desc.heapType);
        if (created->SetupAllocation() == Status::Ok) {
            surface = HostedObjects::Take<VideoSurface>(created->GetTicket()).release();
            return Status::Ok;
        }
    }
    const Ticket ticket = created ? created->GetTicket() : Ticket::None;
    if (host.HostDestroyResource) host.HostDestroyResource(device_.HostDevice(), resource, ticket);
    return Status::Failed;
}

void Dx9ResourceModule::DestroySurface(VideoSurface& surface) {
    const auto destroy = Host().HostDestroyResource;
    const HostHandle resource = static_cast<Dx9VideoSurface&>(surface).Resource();
    // The host ends the surface by its ticket, so it gets the surface back first.
    const Ticket ticket = device_.Hosted().Add(std::unique_ptr<VideoSurface>(&surface));
    if (destroy) destroy(device_.HostDevice(), resource, ticket);
    HostedObjects::Take<VideoSurface>(ticket);  // if the host has refused, nothing else ends the surface
}

}  // namespace mmd
