#include "gpu/blit_module.h"

#include <algorithm>

#include "gpu/packet_writer.h"
#include "gpu/protected_work.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "services/trace.h"

namespace mmd {

Status FillSurface(VideoSurface& surface, uint32_t color) {
    return FillSurfaceRect(
        surface,
        {.right = static_cast<float>(surface.GetWidth()), .bottom = static_cast<float>(surface.GetHeight())},
        color);
}

/// Fills the part of `rect` that lies on the surface, as hosts would write past its end. Submits the commands
/// before, so that the host's come after them.
Status FillSurfaceRect(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) {
    GpuDevice& device = surface.Device();
    const auto writer = device.MainWriter();
    // The caller may be working on unprotected surfaces.
    const ProtectedWork work(device, surface.IsProtected());
    writer->SubmitCommitted();
    surface.MarkWritten();
    BlitModule& module = device.GetBlitModule();
    const auto width = static_cast<float>(surface.GetWidth()),
               height = static_cast<float>(surface.GetHeight());
    const SurfaceRect part{std::max(rect.left, 0.0f), std::max(rect.top, 0.0f), std::min(rect.right, width),
                           std::min(rect.bottom, height)};
    if (!(part.left < part.right && part.top < part.bottom)) return Status::Ok;
    Status status = Status::Failed;
    if (surface.HasOwnLayout())  // the host would write into the wrong places
        status = module.DrawFill(surface, part, color);
    else if (writer->MatchProtection())  // if not, the host's work would be lost
        status = module.HostColorFill(surface, part, color);
    if (status != Status::Ok) TraceFailure(TraceCategory::Surfaces);
    return status;
}

}  // namespace mmd
