#pragma once

#include <cstdint>
#include <initializer_list>
#include <source_location>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Whether `EnsureSurface` would keep the surface and its contents.
bool IsReusable(const OwnedSurface& surface, uint32_t width, uint32_t height, SurfaceFormat format,
                bool isProtected);
inline bool IsReusable(const OwnedSurface& surface, const VideoSurface& like, SurfaceFormat format) {
    return IsReusable(surface, like.GetWidth(), like.GetHeight(), format, like.IsProtected());
}

/// Whether an intermediate surface between `source` and `target` has to be protected. If the source is, it
/// shows that picture. If the target is, the host driver lets these commands write protected surfaces only.
inline bool NeedsProtection(const VideoSurface& target, const VideoSurface& source) {
    return target.IsProtected() || source.IsProtected();
}

/// Makes sure that `surface`, which a feature keeps, has this size, format and protection, or replaces it by
/// a new one filled with zeros. After a failure, `surface` is empty, and the caller's `place` is logged.
Status EnsureSurface(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                     SurfaceFormat format, const SurfaceRequest& request,
                     const std::source_location& place = std::source_location::current());
inline Status EnsureSurface(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                            SurfaceFormat format, bool isProtected,
                            const std::source_location& place = std::source_location::current()) {
    return EnsureSurface(device, surface, width, height, format, PictureRequest(isProtected), place);
}
/// The same for a picture of any size that is made from `like`, and gets its matrix and chroma siting.
inline Status EnsureSurface(OwnedSurface& surface, const VideoSurface& like, uint32_t width, uint32_t height,
                            SurfaceFormat format, bool isProtected,
                            const std::source_location& place = std::source_location::current()) {
    const Status status = EnsureSurface(like.Device(), surface, width, height, format, isProtected, place);
    if (status == Status::Ok) surface->SetCoding(like.Coding());
    return status;
}
/// The same with the size, protection, matrix and chroma siting of `like`.
inline Status EnsureSurface(GpuDevice& device, OwnedSurface& surface, const VideoSurface& like,
                            SurfaceFormat format, HeapType heapType = HeapType::GpuOnly,
                            const std::source_location& place = std::source_location::current()) {
    const Status status = EnsureSurface(device, surface, like.GetWidth(), like.GetHeight(), format,
                                        PictureRequest(like.IsProtected(), heapType), place);
    if (status == Status::Ok) surface->SetCoding(like.Coding());
    return status;
}
/// What `EnsureSurfaces` passes to `EnsureSurface` for each of several surfaces.
struct WantedSurface {
    OwnedSurface& surface;
    uint32_t width, height = 1;
    SurfaceFormat format = SurfaceFormat::X8;
};
Status EnsureSurfaces(GpuDevice& device, std::initializer_list<WantedSurface> wanted,
                      const SurfaceRequest& request,
                      const std::source_location& place = std::source_location::current());
/// As `EnsureSurface`, for pictures that are written completely: reuses larger memory, with its old contents.
Status EnsureScratch(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                     SurfaceFormat format, const SurfaceRequest& request,
                     const std::source_location& place = std::source_location::current());
inline Status EnsureScratch(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                            SurfaceFormat format, bool isProtected,
                            const std::source_location& place = std::source_location::current()) {
    return EnsureScratch(device, surface, width, height, format, PictureRequest(isProtected), place);
}
/// The same with the matrix and chroma siting of `like`.
inline Status EnsureScratch(OwnedSurface& surface, const VideoSurface& like, uint32_t width, uint32_t height,
                            SurfaceFormat format, bool isProtected,
                            const std::source_location& place = std::source_location::current()) {
    const Status status = EnsureScratch(like.Device(), surface, width, height, format, isProtected, place);
    if (status == Status::Ok) surface->SetCoding(like.Coding());
    return status;
}
/// The same for a single chroma plane: elements are pairs of 8 bits or, if `isDeep`, of 16 bits.
Status EnsureChroma(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height, bool isDeep,
                    bool isProtected);

}  // namespace mmd
