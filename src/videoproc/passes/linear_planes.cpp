#include "videoproc/passes/linear_planes.h"

#include <algorithm>
#include <utility>

#include "gpu/command_writer.h"
#include "module/device_base.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {

/// Copies of earlier objects, kept for later ones of the device, so that playback allocates no memory.
struct LinearPlanes::Pool {
    std::list<Copy> spare;                               ///< the newest last
    std::list<std::optional<HwSurface>> spareShortened;  ///< list entries for reuse; their planes are stale
};

namespace {

/// Returns the format for a linear copy. The decode engine's own tiling of NV12 becomes plain NV12.
SurfaceFormat FormatInRows(const VideoSurface& surface) {
    return surface.GetFormat() == SurfaceFormat::NV12Tiled ? SurfaceFormat::NV12 : surface.GetFormat();
}

/// Returns the plane's index, or `kPlanes`, by its address, as callers may have a resized `HwSurface` copy.
size_t IndexOf(const HwSurface& plane) {
    size_t index = 0;
    const auto isThere = [&] {
        const HwSurface* const own = plane.owner->GetPlaneResource(index);
        return own && own->offset == plane.offset;
    };
    while (index < SurfaceView::kPlanes && !isThere()) ++index;
    return index;
}

/// Copies a plane. Programs that take it as a buffer may also use the padding of its rows, so shaders copy
/// that, too. Kernels can't, as `KernelLaunch` ends their images where the picture ends.
Status CopyPlane(VideoSurface& to, VideoSurface& from, size_t index) {
    const HwSurface *const target = FindPlane(to, index), *const source = FindPlane(from, index);
    if (!target || !source) return Status::Failed;
    if (UsesKernels(to.Device())) return ScalePlane(*target, *source, WholeRect(*target), WholeRect(*source));
    HwSurface wideTarget = *target, wideSource = *source;
    wideTarget.width = wideSource.width = std::min(target->pitch, source->pitch);
    return ScalePlane(wideTarget, wideSource, WholeRect(wideTarget), WholeRect(wideSource));
}

/// Makes a linear surface that can hold a copy of `surface`, or returns null without memory.
OwnedSurface MakeRows(GpuDevice& device, VideoSurface& surface, uint32_t width, bool isProtected) {
    constexpr uint32_t kLinear = 1 << 0;  // the bit for the swizzle mode of linear surfaces, mode 0
    SurfaceRequest request = PictureRequest(isProtected);
    request.flags |= SurfaceRequest::kUseHeapType | SurfaceRequest::kUseLayout;
    request.layoutOrAlignment = kLinear;
    OwnedSurface rows;
    const Status status =
        EnsureSurface(device, rows, width, surface.MostHeight(), FormatInRows(surface), request);
    if (status != Status::Ok || !rows->FitPicture(surface.GetWidth(), surface.GetHeight())) return nullptr;
    return rows;
}

}  // namespace

/// Whether GPU programs can use the plane itself: if the host tiled it, only as a frame in its own elements.
bool LinearPlanes::CanAddress(const HwSurface& plane, HwFormat format) {
    // A layout that the library has computed itself is known exactly, and needs no copy.
    if (plane.IsLinear() || plane.owner->Surface().HasOwnLayout()) return true;
    return plane.role == PlaneRole::Frame && format != HwFormat::None &&
           GetFormatBytesPerElement(format) == plane.bytesPerElement;
}

LinearPlanes::LinearPlanes(GpuDevice& device)
    : device_(device), lock_(device.GraphicsLock()), pitched_(device) {}

/// Leaves the copies to later objects, but drops the oldest if there are too many.
LinearPlanes::~LinearPlanes() {
    constexpr size_t kMostSpare = 16;
    if (copies_.empty()) return;
    const auto pool = device_.Get<Pool>();
    pool->spareShortened.splice(pool->spareShortened.end(), shortened_);
    pool->spare.splice(pool->spare.end(), copies_);
    while (pool->spare.size() > kMostSpare) pool->spare.pop_front();
}

/// Returns the linear surface for copies of this surface's planes, which `Take` makes, or null without
/// memory. A new one is as wide as the pitch of the tiles, as most hosts then give it the same pitch.
LinearPlanes::Copy* LinearPlanes::CopyOf(VideoSurface& surface) {
    const auto known = std::ranges::find(copies_, &surface, &Copy::original);
    if (known != copies_.end()) return &*known;
    const HwSurface& plane = *FindPlane(surface, 0);
    const SurfaceFormat format = FormatInRows(surface);
    const bool isProtected = CommandWriter::ThreadWorksOnProtected() || surface.IsProtected();
    const uint32_t width = plane.pitch * plane.columnsOfPixels;
    std::list<Copy>& spare = device_.Get<Pool>()->spare;  // copies that earlier objects have left
    const auto suitable = std::ranges::find_if(spare, [&](const Copy& other) {
        return other.rows->GetFormat() == format && other.rows->IsProtected() == isProtected &&
               other.rows->MostWidth() == width &&
               other.rows->FitPicture(surface.GetWidth(), surface.GetHeight());
    });
    if (suitable != spare.end()) {
        copies_.splice(copies_.end(), spare, suitable);
    } else {
        OwnedSurface rows = MakeRows(device_, surface, width, isProtected);
        if (!rows) return nullptr;
        copies_.emplace_back().rows = std::move(rows);
    }
    Copy& copy = copies_.back();
    copy.original = &surface;
    copy.has = copy.isWritten = {};
    copy.rows->SetCoding(surface.Coding());
    return &copy;
}

/// Returns the plane itself if programs can address it, or else a linear copy. If there is a copy already,
/// all programs get that, as it may have newer pixels.
const HwSurface* LinearPlanes::Take(const HwSurface& plane, HwFormat format, ImageAccess access) {
    const bool canAddress = CanAddress(plane, format);
    if (canAddress && copies_.empty()) return &plane;
    VideoSurface& surface = plane.owner->Surface();
    const size_t index = IndexOf(plane);
    const auto known = std::ranges::find(copies_, &surface, &Copy::original);
    const bool hasCopy = known != copies_.end() && index < kPlanes && known->has[index];
    if (canAddress && !hasCopy) return &plane;
    Copy* const copy = index < kPlanes ? CopyOf(surface) : nullptr;
    if (!copy) return nullptr;
    if (!copy->has[index] && CopyPlane(*copy->rows, surface, index) != Status::Ok) return nullptr;
    copy->has[index] = true;
    copy->isWritten[index] |= access == ImageAccess::Write;
    SurfaceView* const view = copy->rows->GetPlane(plane.role);
    const HwSurface* const found = view ? view->GetPlaneResource(index) : nullptr;
    if (!found || (found->width == plane.width && found->height == plane.height)) return found;
    // The caller's plane ends earlier than the surface, and so must the copy.
    auto& spare = device_.Get<Pool>()->spareShortened;
    if (spare.empty()) spare.emplace_back();
    shortened_.splice(shortened_.end(), spare, spare.begin());
    HwSurface& shortened = shortened_.back().emplace(*found);
    shortened.width = plane.width;
    shortened.height = plane.height;
    return &shortened;
}

/// The same for programs that take the plane as a buffer with its own pitch, which the copy gets, too.
const HwSurface* LinearPlanes::TakeBuffer(const HwSurface& plane, ImageAccess access) {
    const HwSurface* const rows = Take(plane, HwFormat::None, access);
    return rows ? pitched_.TakeWithPitch(*rows, plane.pitch, access) : nullptr;
}

/// Copies what programs wrote back to the tiled planes, or fails if commands were lost since construction.
Status LinearPlanes::WriteBack() {
    Status status = Status::Ok;
    pitched_.WriteBack();
    for (Copy& copy : copies_)
        for (size_t i = 0; i < kPlanes; ++i) {
            if (!std::exchange(copy.isWritten[i], false)) continue;
            status = watch_.FailIfLost(status);
            if (status == Status::Ok) status = CopyPlane(*copy.original, *copy.rows, i);
        }
    return status;
}

}  // namespace mmd
