#include "videoproc/common/ensure_surface.h"

#include <algorithm>

#include "gpu/blit_module.h"
#include "gpu/surface_layout_policy.h"
#include "services/traced.h"

namespace mmd {

bool IsReusable(const OwnedSurface& surface, uint32_t width, uint32_t height, SurfaceFormat format,
                bool isProtected) {
    return surface && surface->GetWidth() == width && surface->GetHeight() == height &&
           surface->GetFormat() == format && surface->IsProtected() == isProtected;
}

Status EnsureSurface(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                     SurfaceFormat format, const SurfaceRequest& request, const std::source_location& place) {
    const bool isProtected = request.flags & SurfaceRequest::kProtected;
    if (surface) surface->ForgetMatrix();  // that of the previous picture
    if (IsReusable(surface, width, height, format, isProtected)) return Status::Ok;
    surface.reset();
    Status status = CreateSurface(device, surface, width, height, format, request);
    if (status == Status::Ok) status = FillSurface(*surface, 0);
    if (status != Status::Ok) surface.reset();
    return Traced(TraceCategory::VideoProcessing, status, place);
}

Status EnsureSurfaces(GpuDevice& device, std::initializer_list<WantedSurface> wanted,
                      const SurfaceRequest& request, const std::source_location& place) {
    for (const auto& [surface, width, height, format] : wanted) {
        const Status status = EnsureSurface(device, surface, width, height, format, request, place);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

Status EnsureScratch(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                     SurfaceFormat format, const SurfaceRequest& request, const std::source_location& place) {
    static constexpr uint32_t kLargest = SurfaceLayoutPolicy::kLargestSide;
    // GPU programs can't read wider surfaces.
    if (width > kLargest) return Traced(TraceCategory::VideoProcessing, Status::Failed, place);
    const bool isProtected = request.flags & SurfaceRequest::kProtected;
    const bool canReuseMemory =
        surface && IsReusable(surface, surface->GetWidth(), surface->GetHeight(), format, isProtected);
    if (!canReuseMemory) return EnsureSurface(device, surface, width, height, format, request, place);
    surface->ForgetMatrix();
    if (surface->FitPicture(width, height)) return Status::Ok;  // the memory has space for this size
    // A side that has to grow gets half as much more, as it will soon grow again while a window is enlarged.
    const auto grown = [](uint32_t wanted, uint32_t most) {
        return wanted <= most ? most
                              : std::max(wanted, std::min((wanted + wanted / 2 + 15) / 16 * 16, kLargest));
    };
    const uint32_t across = grown(width, surface->MostWidth()), down = grown(height, surface->MostHeight());
    // Space for the widest and the tallest picture at once may waste too many pixels. Then fit exactly.
    constexpr uint64_t kMostSparePixels = 1 << 24;
    if (uint64_t{across} * down - uint64_t{width} * height <= kMostSparePixels) {
        const Status status = EnsureSurface(device, surface, across, down, format, request, place);
        if (status == Status::Ok && surface->FitPicture(width, height)) return status;
    }
    return EnsureSurface(device, surface, width, height, format, request, place);
}

Status EnsureChroma(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height, bool isDeep,
                    bool isProtected) {
    const Status status = EnsureScratch(device, surface, width, height,
                                        isDeep ? SurfaceFormat::XRGB8888 : SurfaceFormat::XX88, isProtected);
    // There is no surface format for pairs of 16 bits. XRGB has elements of the same size.
    if (status == Status::Ok && isDeep) surface->MainPlane()->format = HwFormat::R16G16;
    return status;
}

}  // namespace mmd
