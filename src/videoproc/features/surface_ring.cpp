/*
 * Copies pictures into a fixed circle of surfaces: `Add` has `Advance` step to the next slot, then
 * fills it, and `At` counts back from there.
 */
#include "videoproc/features/surface_ring.h"

#include <algorithm>

#include "videoproc/common/ensure_surface.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {

Status SurfaceRing::Advance(GpuDevice& device, uint32_t width, uint32_t height, SurfaceFormat format,
                            bool isProtected) {
    const VideoSurface* const last = At(0);
    if (last && !IsReusable(surfaces_[newest_], width, height, format, isProtected)) Clear();
    const size_t next = (newest_ + 1) % surfaces_.size();
    const Status status = EnsureSurface(device, surfaces_[next], width, height, format, isProtected);
    if (status != Status::Ok) return status;
    // Moves only once the surface exists, so a failure here doesn't make an unfilled slot the
    // newest.
    newest_ = next;
    count_ = std::min(count_ + 1, surfaces_.size());
    return Status::Ok;
}

Status SurfaceRing::Add(VideoSurface& picture, SurfaceFormat format) {
    Status status =
        Advance(picture.Device(), picture.GetWidth(), picture.GetHeight(), format, picture.IsProtected());
    if (status != Status::Ok) return status;
    At(0)->SetCoding(picture.Coding());  // colour matrix and chroma siting, for example
    status = BlitSurface(*At(0), picture);
    // `Advance` has already counted the slot, which now lacks a complete picture.
    if (status != Status::Ok) Clear();
    return status;
}

VideoSurface* SurfaceRing::At(size_t age) const {
    // Adding the size keeps the unsigned difference from wrapping: of 4 surfaces with `newest_` 1,
    // age 3 is at index 2.
    return age < count_ ? surfaces_[(newest_ + surfaces_.size() - age) % surfaces_.size()].get() : nullptr;
}

}  // namespace mmd
