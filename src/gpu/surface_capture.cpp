/*
 * Copies a surface's picture into CPU memory, plane after plane, while a lock on the surface is
 * held. Tag 0 marks an element with nothing to copy. Success clears the tag, and so does skipping
 * a surface; a failure leaves it, so that the call can be repeated.
 */
#include "gpu/surface_capture.h"

#include <new>
#include <span>
#include <utility>

#include "gpu/surface_lock.h"
#include "gpu/video_surface.h"

namespace mmd {
namespace {

/// The planes in the order in which readers expect them; none for formats that nobody reads.
std::span<const size_t> PlaneOrder(SurfaceFormat format) {
    // The arrays are static because the returned span still points to them after the call.
    static constexpr size_t kPacked[] = {0};
    static constexpr size_t kTwoPlanes[] = {0, 1};
    static constexpr size_t kThreePlanes[] = {0, 2, 1};
    switch (format) {
        case SurfaceFormat::YUY2:
            return kPacked;
        case SurfaceFormat::NV12:
            return kTwoPlanes;
        case SurfaceFormat::YV12:
            return kThreePlanes;
        default:
            return {};
    }
}

std::vector<std::byte> CopyPicture(VideoSurface& surface) {
    std::vector<std::byte> picture;
    for (const size_t index : PlaneOrder(surface.GetFormat())) {
        const HwSurface& plane = *surface.GetPlane(PlaneRole::Frame)->GetPlaneResource(index);
        size_t bytes = size_t{plane.GetPitchInFormat(HwFormat::R8)} * surface.GetHeight();
        // Chroma has half as many rows. If both planes of an NV12 picture have rows of 2048 bytes,
        // a height of 1080 gives 2211840 bytes of luma and 1105920 of chroma.
        if (index > 0) bytes /= 2;
        picture.insert(picture.end(), plane.cpuAddress, plane.cpuAddress + bytes);
    }
    return picture;
}

}  // namespace

Status SurfaceCapture::CaptureElement(size_t index) {
    if (!enabled || index >= elements.size() || elements[index].tag == 0) return Status::Failed;
    auto& [element, tag] = elements[index];
    VideoSurface* const surface = element.Get();
    if (!surface || surface->IsLocked()) {
        tag = 0;
        return Status::Ok;
    }
    const SurfaceLock lock(*surface, VideoSurface::kDoNotFlush);
    if (lock.Result() != Status::Ok) return lock.Result();
    if (PlaneOrder(surface->GetFormat()).empty()) return Status::Failed;
    try {
        // The tag is copied here before it's cleared below. If memory runs out, `captured` is
        // unchanged and the element keeps its tag.
        captured.push_back({index, tag, CopyPicture(*surface)});
    } catch (const std::bad_alloc&) {
        return Status::OutOfMemory;
    }
    tag = 0;
    return Status::Ok;
}

}  // namespace mmd
