#include "videoproc/features/kept_surface.h"

#include "gpu/blit_module.h"

namespace mmd {

Status KeepSurface(MmdDeviceBase& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                   SurfaceFormat format) {
    if (surface && surface->GetWidth() == width && surface->GetHeight() == height &&
        surface->GetFormat() == format)
        return Status::Ok;
    surface.reset();
    Status status = CreateSurface(device, surface, width, height, format);
    if (status == Status::Ok) status = FillSurface(*surface, 0);
    if (status != Status::Ok) surface.reset();
    return status;
}

}  // namespace mmd
