#include "compute/host_window.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "gpu/surface_lock.h"
#include "module/device_base.h"

namespace mmd::compute {
namespace {

/// Where a plane of a locked surface lies for the CPU.
HostWindow::Plane PlaneIn(VideoSurface& surface, uint32_t index) {
    const HwSurface& plane = *FindSurfacePlane(surface, index);
    return {plane.cpuAddress, plane.GetPitchInFormat(HwFormat::R8)};
}

}  // namespace

ObjectPart PartOf(const MemObject& image, const uint64_t* origin, const uint64_t* region) {
    ObjectPart part;
    for (auto rect = part.rects.begin(); const ImagePlane& plane : image.Planes()) {
        *rect = image.ScaleRectToPlane(plane, origin, region);
        rect->origin[0] *= ImageElementSize(plane.format);
        rect->region[0] *= ImageElementSize(plane.format);
        ++rect;
    }
    return part;
}

bool HostWindow::Open() {
    isDirect_ = object_.HoldForHost();
    isFetched_ = isDirect_ || (TakeFilled(copy_) && copy_.surface->Lock(0) == Status::Ok);
    return isFetched_;
}

bool HostWindow::OpenEmpty() {
    isDirect_ = object_.HoldForHost();
    return isDirect_ || (Take(copy_) && copy_.surface->Lock(0) == Status::Ok);
}

/// Fills a window that was opened empty. A direct one has its contents once the GPU has run what came before.
/// Else the application has the address of the empty copy, so another copy is filled, and copied there.
bool HostWindow::Fetch() {
    if (isDirect_) {
        isFetched_ = AwaitGraphics(object_.Surface().Device()) == Status::Ok;
        return isFetched_;
    }
    Copy filled;
    if (!TakeFilled(filled)) return false;
    {
        const SurfaceLock lock(*filled.surface, VideoSurface::kReadOnly);
        if (lock.Result() != Status::Ok) return false;
        for (uint32_t i = 0; const HwSurface* to = FindSurfacePlane(*copy_.surface, i); ++i) {
            const HwSurface& from = *FindSurfacePlane(*filled.surface, i);
            std::copy_n(from.cpuAddress, std::min(from.GetSizeBytes(), to->GetSizeBytes()), to->cpuAddress);
        }
    }
    copy_.version = filled.version;
    object_.PoolHostCopy(std::move(filled.surface));  // for the next window
    isFetched_ = true;
    return true;
}

bool HostWindow::Close(const ObjectPart* written, bool hasSurface) {
    const bool wasDirect = std::exchange(isDirect_, false),
               isWritten = std::exchange(isFetched_, false) && written;
    if (!wasDirect && !copy_.surface) return true;  // it wasn't open
    if (wasDirect && !hasSurface) return false;
    if (wasDirect) {
        if (isWritten) object_.NoteWritten();
        object_.Surface().UnlockShared();
        return true;
    }
    copy_.surface->Unlock();
    const bool isBack = !isWritten || (hasSurface && WriteBack(*written));
    object_.PoolHostCopy(std::move(copy_.surface));
    return isBack;
}

/// Where a plane of the object lies for the CPU: in the surface itself, or in its copy.
HostWindow::Plane HostWindow::PlaneOf(const ImagePlane& plane) const {
    if (!isDirect_) return PlaneIn(*copy_.surface, plane.planeIndex);
    return {plane.plane->cpuAddress, plane.plane->GetPitchInFormat(HwFormat::R8)};
}

std::span<std::byte> HostWindow::Bytes(uint64_t offset, uint64_t size) const {
    const ImagePlane& first = object_.Planes().front();
    const uint64_t end =
        isDirect_ ? object_.byteSize : CountBytesFrom(*FindSurfacePlane(*copy_.surface, first.planeIndex));
    offset = std::min(offset, end);
    return {PlaneOf(first).data + offset, std::min(size, end - offset)};
}

bool HostWindow::Take(Copy& copy) const {
    copy.surface = object_.TakeHostCopy();
    return copy.surface != nullptr;
}

/// Takes a copy with the object's contents, and notes their version.
bool HostWindow::TakeFilled(Copy& copy) const {
    if (!Take(copy)) return false;
    const std::scoped_lock graphics(object_.Surface().Device().GraphicsLock());
    const bool isFilled = object_.CopyToHost(*copy.surface) == Status::Ok;
    copy.version = object_.Surface().Version();
    return isFilled;
}

/// Writes a part of the copy back. What others have written since must stay: then takes a newer copy, and
/// adds the part to that. Other windows write back one at a time, but kernels may write meanwhile: after some
/// attempts, holds the graphics lock, which keeps them off as well. It is recursive: `turn` takes it again.
bool HostWindow::WriteBack(const ObjectPart& part) {
    constexpr int kTriesWithoutLock = 8;
    VideoSurface& surface = object_.Surface();
    const std::scoped_lock otherWindows(surface.SharedLockMutex());
    std::unique_lock graphics(surface.Device().GraphicsLock(), std::defer_lock);
    for (int tries = 0;; ++tries) {
        {
            const std::scoped_lock turn(surface.Device().GraphicsLock());
            if (surface.Version() == copy_.version) return object_.CopyFromHost(*copy_.surface) == Status::Ok;
        }
        if (tries == kTriesWithoutLock) graphics.lock();
        Copy newer;
        if (!TakeFilled(newer) || !CopyPart(*newer.surface, *copy_.surface, part)) return false;
        std::swap(copy_, newer);
        object_.PoolHostCopy(std::move(newer.surface));
    }
}

bool HostWindow::CopyPart(VideoSurface& to, VideoSurface& from, const ObjectPart& part) const {
    const SurfaceLock toLock(to), fromLock(from, VideoSurface::kReadOnly);
    if (toLock.Result() != Status::Ok || fromLock.Result() != Status::Ok) return false;
    if (part.size != 0) {  // bytes of a buffer
        const uint32_t first = object_.Planes().front().planeIndex;
        const uint64_t end = CountBytesFrom(*FindSurfacePlane(to, first)),
                       offset = std::min(part.offset, end);
        std::copy_n(PlaneIn(from, first).data + offset, std::min(part.size, end - offset),
                    PlaneIn(to, first).data + offset);
        return true;
    }
    ForEachRow(object_, part, [&](const PartRow& row) {
        std::copy_n(row.In(PlaneIn(from, row.plane.planeIndex)), row.bytes,
                    row.In(PlaneIn(to, row.plane.planeIndex)));
    });
    return true;
}

}  // namespace mmd::compute
