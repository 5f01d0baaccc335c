#pragma once

#include <cstdint>
#include <initializer_list>
#include <source_location>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Whether `EnsureSurface` leaves the surface as it is, and with it what it holds.
bool IsReusable(const OwnedSurface& surface, uint32_t width, uint32_t height, SurfaceFormat format,
                bool isProtected);
inline bool IsReusable(const OwnedSurface& surface, const VideoSurface& like, SurfaceFormat format) {
    return IsReusable(surface, like.GetWidth(), like.GetHeight(), format, like.IsProtected());
}

/// Whether a surface between the two has to be protected: for what it shows, and because the host lets
/// work for protected targets write to such surfaces only.
inline bool NeedsProtection(const VideoSurface& target, const VideoSurface& source) {
    return target.IsProtected() || source.IsProtected();
}

/// Makes a surface that a feature keeps from picture to picture, unless it has this size and format already.
/// New ones hold zeros. The log tells of failures by the caller's place.
Status EnsureSurface(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                     SurfaceFormat format, const SurfaceRequest& request,
                     const std::source_location& place = std::source_location::current());
inline Status EnsureSurface(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                            SurfaceFormat format, bool isProtected,
                            const std::source_location& place = std::source_location::current()) {
    return EnsureSurface(device, surface, width, height, format, PictureRequest(isProtected), place);
}
/// The same for a surface that stands in for `like` or holds its picture: it gets the matrix and the chroma
/// siting of `like`, whatever size it has.
inline Status EnsureSurface(OwnedSurface& surface, const VideoSurface& like, uint32_t width, uint32_t height,
                            SurfaceFormat format, bool isProtected,
                            const std::source_location& place = std::source_location::current()) {
    const Status status = EnsureSurface(like.Device(), surface, width, height, format, isProtected, place);
    if (status == Status::Ok) surface->SetCoding(like.Coding());
    return status;
}
/// As large as `like`, with its matrix and chroma siting, and protected if it is.
inline Status EnsureSurface(GpuDevice& device, OwnedSurface& surface, const VideoSurface& like,
                            SurfaceFormat format, HeapType heapType = HeapType::GpuOnly,
                            const std::source_location& place = std::source_location::current()) {
    const Status status = EnsureSurface(device, surface, like.GetWidth(), like.GetHeight(), format,
                                        PictureRequest(like.IsProtected(), heapType), place);
    if (status == Status::Ok) surface->SetCoding(like.Coding());
    return status;
}
/// One of several surfaces that are kept together.
struct WantedSurface {
    OwnedSurface& surface;
    uint32_t width, height = 1;
    SurfaceFormat format = SurfaceFormat::X8;
};
Status EnsureSurfaces(GpuDevice& device, std::initializer_list<WantedSurface> wanted,
                      const SurfaceRequest& request,
                      const std::source_location& place = std::source_location::current());
/// For pictures that are written as a whole before anybody reads them: those of other sizes take turns in the
/// same memory, which only grows.
Status EnsureScratch(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                     SurfaceFormat format, const SurfaceRequest& request,
                     const std::source_location& place = std::source_location::current());
inline Status EnsureScratch(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                            SurfaceFormat format, bool isProtected,
                            const std::source_location& place = std::source_location::current()) {
    return EnsureScratch(device, surface, width, height, format, PictureRequest(isProtected), place);
}
/// The same for a surface that stands in for `like` or holds its picture.
inline Status EnsureScratch(OwnedSurface& surface, const VideoSurface& like, uint32_t width, uint32_t height,
                            SurfaceFormat format, bool isProtected,
                            const std::source_location& place = std::source_location::current()) {
    const Status status = EnsureScratch(like.Device(), surface, width, height, format, isProtected, place);
    if (status == Status::Ok) surface->SetCoding(like.Coding());
    return status;
}
/// The same for chroma alone, of eight or sixteen bits.
Status EnsureChroma(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height, bool isDeep,
                    bool isProtected);

}  // namespace mmd
