#include "videoproc/features/kept_surface.h"

#include "gpu/blit_module.h"

namespace mmd {

bool IsKept(const OwnedSurface& surface, uint32_t width, uint32_t height, SurfaceFormat format,
            bool isMarked) {
    return surface && surface->GetWidth() == width && surface->GetHeight() == height &&
           surface->GetFormat() == format && surface->GetStateFlagB() == isMarked;
}

Status KeepSurface(MmdDeviceBase& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                   SurfaceFormat format, bool isMarked) {
    if (IsKept(surface, width, height, format, isMarked)) return Status::Ok;
    surface.reset();
    const SurfaceRequest request{.flags = isMarked ? uint32_t{SurfaceRequest::kStateFlagB}
                                                   : uint32_t{SurfaceRequest::kUseHeapType}};
    Status status = CreateSurface(device, surface, width, height, format, request);
    if (status == Status::Ok) status = FillSurface(*surface, 0);
    if (status != Status::Ok) surface.reset();
    return status;
}

}  // namespace mmd
