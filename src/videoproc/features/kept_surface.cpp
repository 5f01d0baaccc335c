/*
 * Reuses a feature's surface while it still suits, and replaces it otherwise. KeepSurface demands
 * an exact match through IsKept, while KeepRoom also accepts a surface with room to spare and
 * leaves allocation to KeepSurface. Replacing a surface loses its contents.
 */
#include "videoproc/features/kept_surface.h"

#include <algorithm>

#include "gpu/blit_module.h"
#include "gpu/surface_layout_policy.h"

namespace mmd {

bool IsKept(const OwnedSurface& surface, uint32_t width, uint32_t height, SurfaceFormat format,
            bool isMarked) {
    return surface && surface->GetWidth() == width && surface->GetHeight() == height &&
           surface->GetFormat() == format && surface->IsProtected() == isMarked;
}

Status KeepSurface(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                   SurfaceFormat format, bool isMarked) {
    if (IsKept(surface, width, height, format, isMarked)) return Status::Ok;
    surface.reset();
    const SurfaceRequest request{.flags = isMarked ? uint32_t{SurfaceRequest::kProtected}
                                                   : uint32_t{SurfaceRequest::kUseHeapType}};
    Status status = CreateSurface(device, surface, width, height, format, request);
    if (status == Status::Ok) status = FillSurface(*surface, 0);
    // A surface that couldn't be filled must go, or the next call would find it matching and
    // return Ok without zeroing it.
    if (status != Status::Ok) surface.reset();
    return status;
}

Status KeepRoom(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                SurfaceFormat format, bool isMarked) {
    const bool isLike =
        surface && IsKept(surface, surface->GetWidth(), surface->GetHeight(), format, isMarked);
    if (!isLike) return KeepSurface(device, surface, width, height, format, isMarked);
    if (surface->FitPicture(width, height)) return Status::Ok;
    // Who needs more will soon need still more.
    const auto grown = [](uint32_t wanted, uint32_t most) {
        constexpr uint32_t kLargest = SurfaceLayoutPolicy::kLargestSide;
        // A side that still fits keeps its capacity. Otherwise it grows by half, rounded up to 16:
        // wanting 1000 with room for 800 gives 1504. The outer max keeps the cap from going below
        // what is wanted.
        return wanted <= most ? most
                              : std::max(wanted, std::min((wanted + wanted / 2 + 15) / 16 * 16, kLargest));
    };
    const Status status = KeepSurface(device, surface, grown(width, surface->MostWidth()),
                                      grown(height, surface->MostHeight()), format, isMarked);
    // If the larger surface fails, the exact size may still succeed.
    if (status == Status::Ok && surface->FitPicture(width, height)) return status;
    return KeepSurface(device, surface, width, height, format, isMarked);
}

}  // namespace mmd
