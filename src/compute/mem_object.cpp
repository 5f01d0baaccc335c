#include "compute/mem_object.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "gpu/blit_module.h"
#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_lock.h"
#include "module/device_base.h"
#include "services/trace.h"

namespace mmd::compute {
namespace {

/// Null when the surface has no such plane.
HwSurface* FindPlane(VideoSurface& surface, uint32_t index) {
    SurfaceView* const frame = surface.GetPlane(PlaneRole::Frame);
    if (!frame || index >= SurfaceView::kPlanes) return nullptr;
    for (uint32_t i = 0; i < index; ++i) {
        if (!frame->GetPlaneResource(i)) return nullptr;
    }
    return frame->GetPlaneResource(index);
}

/// From the plane to the end of its surface's memory. Some hosts count all rows as those of luma.
uint64_t CountBytesFrom(const HwSurface& plane) {
    VideoSurface& surface = plane.owner->Surface();
    const auto endOf = [](const HwSurface& other) { return other.offset + other.GetAllocSizeBytes(); };
    uint64_t end = endOf(*FindPlane(surface, 0));
    const HwSurface* const second = FindPlane(surface, 1);
    if (second && end <= second->offset)
        for (uint32_t i = 1; const HwSurface* other = FindPlane(surface, i); ++i) end = endOf(*other);
    return end - plane.offset;
}

}  // namespace

uint64_t CountPlaneBytes(const HwSurface& plane) {
    return std::min<uint64_t>(plane.GetAllocSizeBytes(), CountBytesFrom(plane));
}

ImageDesc DescribePlane(const HwSurface& plane, uint64_t width, uint64_t height) {
    return {.width = width,
            .height = height,
            .depth = 1,
            .arraySize = 1,
            .rowPitch = plane.GetPitchInFormat(HwFormat::R8),
            .slicePitch = CountPlaneBytes(plane)};
}

MemObject::MemObject(Context& context, VideoSurface& surface)
    : Object(&context), context_(context), root_(*this), surface_(&surface), foreign_(&surface) {}

MemObject::MemObject(Context& context, OwnedSurface surface)
    : Object(&context), context_(context), root_(*this), owned_(std::move(surface)), surface_(owned_.get()) {}

MemObject::MemObject(Context& context, OwnedSurface copy, VideoSurface& shared)
    : Object(&context),
      context_(context),
      root_(*this),
      owned_(std::move(copy)),
      surface_(owned_.get()),
      shared_(&shared),
      foreign_(&shared) {
    context.Copies().push_back(this);
}

MemObject::MemObject(MemObject& source)
    : Object(&source),
      desc(source.desc),
      format(source.format),
      flags(source.flags),
      hostResource(source.hostResource),
      hostSurfaceInfo(source.hostSurfaceInfo),
      context_(source.context_),
      root_(source.root_),
      surface_(source.surface_),
      planes_(source.planes_),
      planeCount_(source.planeCount_) {}

/// Maps end with the object that they were made from.
MemObject::~MemObject() {
    for (; mapCount > 0 && MemObject::IsUsable(); --mapCount) UnlockForHost();
    if (!shared_) return;
    const std::scoped_lock recording(context_.RecordingLock());
    std::erase(context_.Copies(), this);
}

bool MemObject::IsUsable() const {
    if (!IsShared()) return true;
    if (!root_.foreign_) return false;
    const ImagePlane& first = planes_[0];
    return planeCount_ == 0 || root_.shared_ || first.plane == FindPlane(*surface_, first.planeIndex);
}

CallStatus MemObject::AttachSurfacePlanes() {
    uint32_t count = 0;
    while (FindPlane(*surface_, count)) ++count;
    if (count == 0 || count > planes_.size()) return CallStatus::OutOfResources;
    for (uint32_t i = 0; i < count; ++i) planes_[i] = {.plane = FindPlane(*surface_, i), .planeIndex = i};
    planeCount_ = count;
    return CallStatus::Success;
}

void MemObject::SetPlane(const ImagePlane& plane) {
    planes_[0] = plane;
    planeCount_ = 1;
    desc = plane.desc;
    format = plane.format;
}

PlaneRect MemObject::ScaleRectToPlane(const ImagePlane& plane, const uint64_t* origin,
                                      const uint64_t* region) const {
    PlaneRect rect{{origin[0], origin[1]}, {region[0], region[1]}};
    const std::array sizes{plane.desc.width, plane.desc.height}, whole{desc.width, desc.height};
    if (sizes == whole) return rect;
    for (size_t i = 0; i < 2; ++i) {
        const float scale = static_cast<float>(sizes[i]) / static_cast<float>(whole[i]);
        const auto edge = [&](uint64_t at) {
            return static_cast<uint64_t>(static_cast<float>(at) * scale + 0.5f);
        };
        rect.origin[i] = edge(origin[i]);
        rect.region[i] = edge(origin[i] + region[i]) - rect.origin[i];
    }
    return rect;
}

bool MemObject::LockForHost(bool writes) {
    MemObject& root = root_;
    const std::scoped_lock recording(context_.RecordingLock());
    if (!IsUsable()) return false;
    if (root.lockCount_ == 0) {
        if (CopyFromSharedSurface() != Status::Ok) return false;
        root.hostWay_ = FindHostWay();
        if (root.hostWay_ == HostWay::None) return false;
    } else if (root.hostWay_ != HostWay::Copy && !RefreshForHost()) {
        return false;
    }
    if (root.hostWay_ == HostWay::Copy) {
        uint32_t pitch = 0;
        const uint32_t use = writes ? 0 : uint32_t{VideoSurface::kReadOnly};
        if (surface_->LockAllocation(use, root.copy_.data, pitch) != Status::Ok) return false;
        root.copy_.pitch = pitch;
    }
    root.isWritten_ |= writes;
    ++root.lockCount_;
    return true;
}

MemObject::HostWay MemObject::FindHostWay() {
    if (surface_->IsGpuAccessible()) return HostWay::Copy;
    if (IsLinear(*planes_[0].plane)) {
        if (surface_->IsLocked()) return HostWay::Shared;
        if (!root_.staging_ && surface_->Lock(0) == Status::Ok) return HostWay::Direct;
    }
    const bool isStaged = HasStaging() && CopySurface(*root_.staging_, *surface_) == Status::Ok &&
                          root_.staging_->Lock(0) == Status::Ok;
    return isStaged ? HostWay::Staging : HostWay::None;
}

bool MemObject::RefreshForHost() {
    return root_.hostWay_ == HostWay::Staging ? RefreshStaging() : context_.WaitForDispatches();
}

bool MemObject::LockPlaceForHost() {
    MemObject& root = root_;
    const std::scoped_lock recording(context_.RecordingLock());
    const bool isCopied = surface_->IsGpuAccessible() || root.shared_ || !IsLinear(*planes_[0].plane);
    if (root.lockCount_ != 0 || !isCopied) return LockForHost(false);
    if (!IsUsable() || !HasStaging() || root.staging_->Lock(0) != Status::Ok) return false;
    root.hostWay_ = HostWay::Staging;
    ++root.lockCount_;
    return true;
}

/// Maps may have ended before their turn.
bool MemObject::FetchForHost(bool writes) {
    MemObject& root = root_;
    const std::scoped_lock recording(context_.RecordingLock());
    if (root.lockCount_ == 0) return true;
    if (!IsUsable() || CopyFromSharedSurface() != Status::Ok || !RefreshForHost()) return false;
    root.isWritten_ |= writes;
    return true;
}

Status MemObject::CreateStaging(OwnedSurface& staging) const {
    return CreateSurface(surface_->Device(), staging, surface_->GetWidth(), surface_->GetHeight(),
                         surface_->GetFormat(), {.heapType = HeapType::Cached, .kind = 2});
}

bool MemObject::HasStaging() {
    MemObject& root = root_;
    if (!root.staging_ && CreateStaging(root.staging_) != Status::Ok) return false;
    return std::ranges::all_of(root.Planes(), [&](const ImagePlane& plane) {
        return FindPlane(*root.staging_, plane.planeIndex) != nullptr;
    });
}

/// Applications keep their addresses, so the staging surface stays locked. What they have written stays, too.
bool MemObject::RefreshStaging() {
    if (root_.isWritten_) return true;
    OwnedSurface newer;
    if (CreateStaging(newer) != Status::Ok || CopySurface(*newer, *surface_) != Status::Ok) return false;
    const SurfaceLock lock(*newer);
    if (lock.Result() != Status::Ok) return false;
    for (const ImagePlane& plane : root_.Planes()) {
        const HwSurface &from = *FindPlane(*newer, plane.planeIndex),
                        &to = *FindPlane(*root_.staging_, plane.planeIndex);
        std::copy_n(from.cpuAddress, std::min(from.GetSizeBytes(), to.GetSizeBytes()), to.cpuAddress);
    }
    return true;
}

Status MemObject::CopySurface(VideoSurface& to, VideoSurface& from) const {
    const SurfaceRect all{0, 0, static_cast<float>(from.GetWidth()), static_cast<float>(from.GetHeight())};
    GpuDevice& device = surface_->Device();
    const SequenceWatch watch(device);
    if (!IsShared()) return watch.Judge(device.GetBlitModule().Blit(to, from, all, all));
    SharedSurface().AddToResidency();
    const Status status = device.GetBlitModule().Blit(to, from, all, all);
    device.MainWriter()->SubmitAndTime();
    SharedSurface().RemoveFromResidency();
    return watch.Judge(status);
}

bool MemObject::IsCopyOf(const VideoSurface& surface) const {
    return foreign_.Get() == &surface && shared_ && surface_->GetWidth() == surface.GetWidth() &&
           surface_->GetHeight() == surface.GetHeight();
}

Status MemObject::CopyFromSharedSurface() const {
    const MemObject& root = root_;
    return root.shared_ && !root.isCopyAhead_ ? CopySurface(*surface_, *root.shared_) : Status::Ok;
}

Status MemObject::CopyToSharedSurface() const {
    MemObject& root = root_;
    if (!std::exchange(root.isCopyAhead_, false)) return Status::Ok;
    return CopySurface(*root.shared_, *surface_);
}

bool MemObject::UnlockForHost() {
    MemObject& root = root_;
    const std::scoped_lock recording(context_.RecordingLock());
    if (root.lockCount_ == 0) {
        TracePoint(TraceCategory::Compute);
        return true;
    }
    if (!IsUsable()) return false;
    Status status = root.hostWay_ == HostWay::Copy ? surface_->UnlockAllocation() : Status::Ok;
    if (--root.lockCount_ > 0) return status == Status::Ok;

    const HostWay way = std::exchange(root.hostWay_, HostWay::None);
    const bool isWritten = std::exchange(root.isWritten_, false);
    if (way == HostWay::Direct) surface_->Unlock();
    if (way == HostWay::Staging) {
        root.staging_->Unlock();
        if (isWritten) status = CopySurface(*surface_, *root.staging_);
    }
    if (isWritten) NoteWritten();
    return CopyToSharedSurface() == Status::Ok && status == Status::Ok;
}

MemObject::HostPlane MemObject::HostPlaneOf(const ImagePlane& plane) const {
    if (root_.hostWay_ == HostWay::Staging) {
        const HwSurface& copy = *FindPlane(*root_.staging_, plane.planeIndex);
        return {copy.cpuAddress, copy.GetPitchInFormat(HwFormat::R8)};
    }
    if (root_.hostWay_ != HostWay::Copy)
        return {plane.plane->cpuAddress, plane.plane->GetPitchInFormat(HwFormat::R8)};
    // Chroma follows luma there.
    const auto& [data, pitch] = root_.copy_;
    return {data + (plane.planeIndex == 0 ? 0 : pitch * surface_->GetHeight()), pitch};
}

std::span<std::byte> MemObject::HostBytes(uint64_t offset, uint64_t size) const {
    const ImagePlane& first = planes_[0];
    uint64_t end = byteSize;
    if (root_.hostWay_ == HostWay::Staging) {
        end = CountBytesFrom(*FindPlane(*root_.staging_, first.planeIndex));
    } else if (root_.hostWay_ == HostWay::Copy) {
        const uint64_t chromaRows = surface_->GetHeight() / 2;
        end = root_.copy_.pitch * (first.planeIndex == 0 ? surface_->GetHeight() + chromaRows : chromaRows);
    }
    offset = std::min(offset, end);
    return {HostPlaneOf(first).data + offset, std::min(size, end - offset)};
}

bool MemObject::CanReinterpretFormat(const ImageFormat& newFormat) const {
    if (planeCount_ == 0) return false;
    if (IsLinear(*planes_[0].plane)) return true;
    return ChannelTypeSize(newFormat.type) == ChannelTypeSize(format.type) &&
           ImageElementSize(newFormat) == ImageElementSize(format);
}

bool IsLinear(const HwSurface& plane) {
    return (plane.tileMode == 0 || plane.tileMode == kNoTileMode) &&
           (plane.swizzleMode == 0 || plane.swizzleMode == kNoSwizzleMode);
}

void RescalePlaneWidth(ImagePlane& plane, const ImageFormat& format) {
    const uint32_t oldSize = ImageElementSize(plane.format), newSize = ImageElementSize(format);
    if (newSize != 0) plane.desc.width = plane.desc.width * oldSize / newSize;
    plane.format = format;
}

void MemObject::BecomeBuffer() {
    isBuffer = true;
    byteSize = 0;
    for (const ImagePlane& plane : Planes()) byteSize += plane.plane->GetAllocSizeBytes();
    if (planeCount_ != 0) byteSize = std::min(byteSize, CountBytesFrom(*planes_[0].plane));
}

Ref<MemObject> CreateImageFromSurfacePlane(Context& context, VideoSurface& surface, uint32_t index) {
    HwSurface* const plane = FindPlane(surface, index);
    if (!plane) return {};
    auto buffer = Ref<MemObject>::Adopt(new MemObject(context, surface));
    buffer->SetPlane({.plane = plane, .planeIndex = index});
    buffer->BecomeBuffer();
    return buffer;
}

Ref<MemObject> CreateImageFromSurfacePlaneAs(Context& context, VideoSurface& surface, uint32_t index,
                                             const ImageFormat& format) {
    HwSurface* const plane = FindPlane(surface, index);
    const std::optional<ElementView> view = FindElementView(format);
    if (!plane || !view || plane->GetPitchInFormat(view->format) == 0) return {};
    auto image = Ref<MemObject>::Adopt(new MemObject(context, surface));
    image->SetPlane({.plane = plane,
                     .desc = DescribePlane(*plane, plane->GetWidthInFormat(view->format), plane->height),
                     .format = format,
                     .planeIndex = index});
    return image;
}

}  // namespace mmd::compute
