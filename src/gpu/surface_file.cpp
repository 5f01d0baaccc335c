#include "gpu/surface_file.h"

#include "gpu/surface_lock.h"
#include "gpu/video_surface.h"
#include "platform/files.h"

namespace mmd {
namespace {

/// Writes the rows of each plane without their padding. Leaves out the last plane, a second copy of chroma.
bool WritePlanes(const SurfaceView& frame, platform::File& file) {
    for (size_t i = 0; i < SurfaceView::kSecondChroma; ++i) {
        const HwSurface* const plane = frame.GetPlaneResource(i);
        if (!plane || !plane->cpuAddress) continue;
        const size_t pitch = size_t{plane->pitch} * plane->bytesPerElement;
        const size_t bytes = size_t{plane->width} * plane->bytesPerElement;
        for (uint32_t y = 0; y < plane->height; ++y) {
            if (!file.Write({plane->cpuAddress + y * pitch, bytes})) return false;
        }
    }
    return true;
}

}  // namespace

/// Writes the picture into a new file, one plane after the other.
bool SaveToFile(VideoSurface& surface, const std::string& path) {
    const SurfaceView* const frame = surface.GetPlane(PlaneRole::Frame);
    if (!frame) return false;
    std::optional<platform::File> file = platform::File::Open(path, platform::Mode::Create);
    if (!file) return false;
    SurfaceLock lock(surface, VideoSurface::kReadOnly);
    return lock.Result() == Status::Ok && WritePlanes(*frame, *file) && lock.Unlock() == Status::Ok;
}

}  // namespace mmd
