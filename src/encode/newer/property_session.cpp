/*
 * Properties hold a surface's ticket, not a pointer, so the surface is looked up again at each
 * use.
 */
#include "encode/newer/property_session.h"

#include "gpu/video_surface.h"

namespace mmd {

ClientStatus PropertySession::SetSurface(uint32_t property, VideoSurface* surface) {
    const Ref<VideoSurface> ref(surface);
    return properties_.Set(property,
                           {.type = PropertyType::Handle, .value = static_cast<uint64_t>(ref.GetTicket())});
}

VideoSurface* PropertySession::SurfaceOf(uint8_t property) const {
    return Find<VideoSurface>(static_cast<Ticket>(properties_.Value64(property)));
}

VideoSurface* PropertySession::FindSurface(uint8_t property) const {
    VideoSurface* const surface = SurfaceOf(property);
    // The null check has to come first, and a failed refresh gives the same null, so callers test
    // one result.
    return surface && surface->RefreshAllocation() == Status::Ok ? surface : nullptr;
}

}  // namespace mmd
