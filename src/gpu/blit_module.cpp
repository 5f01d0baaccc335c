#include "gpu/blit_module.h"

#include "gpu/packet_writer.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "services/trace.h"

namespace mmd {

Status FillSurface(VideoSurface& surface, uint32_t colour) {
    return FillSurfaceRect(
        surface,
        {.right = static_cast<float>(surface.GetWidth()), .bottom = static_cast<float>(surface.GetHeight())},
        colour);
}

Status FillSurfaceRect(VideoSurface& surface, const SurfaceRect& rect, uint32_t colour) {
    MmdDeviceBase& device = surface.Device();
    device.MainWriter()->SubmitAndTime();
    const Status status = device.GetBlitModule().HostColorFill(surface, rect, colour);
    if (status != Status::Ok) TracePoint(TraceCategory::Surfaces);
    return status;
}

}  // namespace mmd
