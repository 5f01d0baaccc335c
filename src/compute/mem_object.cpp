/*
 * Presents the planes of video surfaces to OpenCL as images and buffers, and moves their pixels to
 * and from memory that the CPU can reach. An object works on a surface of its own, directly on a
 * shared one, or on a copy of a shared one. Such a copy is refreshed before it is read and written
 * back after a change, with a flag telling which side is newer. Objects made from another object
 * use the state of its root: the copy, that flag and the pooled host copy. The graphics lock
 * guards shared surfaces and the recording of copies, while each object's host lock guards its
 * maps.
 */
#include "compute/mem_object.h"

#include <algorithm>
#include <iterator>
#include <mutex>
#include <utility>

#include "compute/host_map.h"
#include "gpu/blit_module.h"
#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "gpu/picture_flags.h"
#include "module/device_base.h"

namespace mmd::compute {

/// Finds plane `index` of a surface. Null unless all planes before it exist, too.
HwSurface* FindSurfacePlane(VideoSurface& surface, uint32_t index) {
    // An index past the last possible plane gives null, so callers can count planes by raising the
    // index until nothing is found.
    SurfaceView* const frame = surface.GetPlane(PlaneRole::Frame);
    if (!frame || index >= SurfaceView::kPlanes) return nullptr;
    for (uint32_t i = 0; i < index; ++i) {
        if (!frame->GetPlaneResource(i)) return nullptr;
    }
    return frame->GetPlaneResource(index);
}

/// Bytes from a plane to the end of its surface. On some hosts, the first plane's size includes the others.
/// If it doesn't reach the second plane, each has a size of its own, and the surface ends with the last one.
uint64_t CountBytesFrom(const HwSurface& plane) {
    VideoSurface& surface = plane.owner->Surface();
    const auto endOf = [](const HwSurface& other) { return other.offset + other.GetAllocSizeBytes(); };
    // For NV12 at 1920x1080, the second plane starts at 2073600. If the first reports 3110400
    // bytes, that is already the end. If it reports 2073600, the loop goes on to the last plane
    // and ends at 3110400, too. Either way, 1036800 bytes remain from the second plane on.
    uint64_t end = endOf(*FindSurfacePlane(surface, 0));
    const HwSurface* const second = FindSurfacePlane(surface, 1);
    if (second && end <= second->offset)
        for (uint32_t i = 1; const HwSurface* other = FindSurfacePlane(surface, i); ++i) end = endOf(*other);
    return end - plane.offset;
}

uint64_t CountPlaneBytes(const HwSurface& plane) {
    // A plane's own size may reach past the end of the surface, so the smaller of the two counts.
    return std::min<uint64_t>(plane.GetAllocSizeBytes(), CountBytesFrom(plane));
}

ImageDesc DescribePlane(const HwSurface& plane, uint64_t width, uint64_t height) {
    // R8 elements have one byte, so the row pitch comes out in bytes.
    return {.width = width,
            .height = height,
            .depth = 1,
            .arraySize = 1,
            .rowPitch = plane.GetPitchInFormat(HwFormat::R8),
            .slicePitch = CountPlaneBytes(plane)};
}

MemObject::MemObject(Context& context, VideoSurface& surface)
    : Object(&context), context_(context), root_(*this), surface_(&surface), foreign_(&surface) {}

// Members are initialised in the order of their declaration, so `owned_` must be declared before
// `surface_`, which takes its pointer from it. The parameter is empty after the move.
MemObject::MemObject(Context& context, OwnedSurface surface)
    : Object(&context), context_(context), root_(*this), owned_(std::move(surface)), surface_(owned_.get()) {}

MemObject::MemObject(Context& context, OwnedSurface copy, VideoSurface& shared)
    : Object(&context),
      context_(context),
      root_(*this),
      owned_(std::move(copy)),
      surface_(owned_.get()),
      copied_(&shared),
      foreign_(&shared) {
    // `surface_` is the copy, on which kernels work, while `copied_` and `foreign_` both name the
    // shared surface. The destructor takes the object off this list.
    context.Copies().push_back(this);
}

// Makes another object on the same surface. It takes over the root of its source, so `root_` names
// the first object however long the chain is. Ownership and the link to a shared surface aren't
// copied, so methods must look for these in the root.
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

MemObject::~MemObject() {
    // Maps end first, while the surface and all other members still exist, and before the graphics
    // lock is taken.
    maps_.clear();
    if (!copied_) return;
    const std::scoped_lock graphics(context_.HostDevice().GraphicsLock());
    std::erase(context_.Copies(), this);
}

bool MemObject::IsUsable() const {
    if (!IsShared()) return true;
    const std::scoped_lock graphics(context_.HostDevice().GraphicsLock());  // keeps the surface from ending
    if (!root_.foreign_) return false;                                      // it has ended
    // If the host has laid the surface out anew, it has another first plane. Copies keep their planes.
    const ImagePlane& first = planes_[0];
    // An object without planes has none that could be outdated. `first` then refers to an unused
    // entry of the fixed array, and is not read.
    return planeCount_ == 0 || root_.copied_ || first.plane == FindSurfacePlane(*surface_, first.planeIndex);
}

SurfaceUse MemObject::Use() const {
    // Held across both steps, so that the surface can't end between the check and the use.
    // `IsUsable` takes the same lock again, so it must be recursive.
    const std::scoped_lock graphics(context_.HostDevice().GraphicsLock());
    return IsUsable() ? SharedSurface().Use() : SurfaceUse();
}

/// Shows all planes of the surface. Fails if there is none, or more than an object can have.
CallStatus MemObject::AttachSurfacePlanes() {
    uint32_t count = 0;
    while (FindSurfacePlane(*surface_, count)) ++count;
    // Checked before anything is stored, so a failure leaves the planes as they were.
    if (count == 0 || count > planes_.size()) return CallStatus::OutOfResources;
    for (uint32_t i = 0; i < count; ++i)
        planes_[i] = {.plane = FindSurfacePlane(*surface_, i), .planeIndex = i};
    planeCount_ = count;
    return CallStatus::Success;
}

// Makes this the only plane, and gives the object its size and format. `ScaleRectToPlane` then
// returns rectangles unchanged.
void MemObject::SetPlane(const ImagePlane& plane) {
    planes_[0] = plane;
    planeCount_ = 1;
    desc = plane.desc;
    format = plane.format;
}

/// Chroma planes are smaller than the image. Rounds the edges to the nearest element.
PlaneRect MemObject::ScaleRectToPlane(const ImagePlane& plane, const uint64_t* origin,
                                      const uint64_t* region) const {
    PlaneRect rect{{origin[0], origin[1]}, {region[0], region[1]}};
    const std::array sizes{plane.desc.width, plane.desc.height}, whole{desc.width, desc.height};
    // Besides saving work, this keeps large coordinates exact, as a float holds whole numbers only
    // up to 2^24 without gaps.
    if (sizes == whole) return rect;
    for (size_t i = 0; i < 2; ++i) {
        const float scale = static_cast<float>(sizes[i]) / static_cast<float>(whole[i]);
        const auto edge = [&](uint64_t at) {
            return static_cast<uint64_t>(static_cast<float>(at) * scale + 0.5f);
        };
        // Both edges are rounded, not the size, so neighbouring rectangles still meet in the
        // plane. At half size, origin 101 and region 50 give the edges 51 and 76, so a region of
        // 25. A single pixel at 101 has both edges at 51 and becomes empty.
        rect.origin[i] = edge(origin[i]);
        rect.region[i] = edge(origin[i] + region[i]) - rect.origin[i];
    }
    return rect;
}

/// Locks the surface for the CPU, if its rows lie there as they are. Once that has failed, copies are used.
bool MemObject::HoldForHost() {
    MemObject& root = root_;
    const bool isPlain = !root.copied_ && !surface_->NeedsCpuCopy() && planes_[0].plane->IsLinear();
    if (!isPlain || root.isHidden_) return false;
    // On success the surface stays locked, and the caller has to unlock it. The flag lies in the
    // root, so one failure sends all objects of this surface to copies.
    root.isHidden_ = surface_->LockShared() != Status::Ok;
    return !root.isHidden_;
}

OwnedSurface MemObject::TakeHostCopy() {
    OwnedSurface copy;
    {
        // Taking the pooled copy leaves the pool empty, so a second caller makes its own and two
        // never share one. The lock ends before a surface is created.
        const std::scoped_lock lock(root_.hostLock_);
        copy = std::move(root_.hostCopy_);
    }
    // The copy is linear, even if the surface is tiled.
    const SurfaceFormat own = surface_->GetFormat(), plain = IsNv12Layout(own) ? SurfaceFormat::NV12 : own;
    if (!copy && CreateSurface(surface_->Device(), copy, surface_->GetWidth(), surface_->GetHeight(), plain,
                               {.heapType = HeapType::Cached, .cpuUse = CpuUse::Writes}) != Status::Ok)
        return {};
    // A copy is of use only if it has a counterpart for each plane of the root. Otherwise the
    // caller gets an empty pointer, as when creation fails.
    const bool hasAllPlanes = std::ranges::all_of(root_.Planes(), [&](const ImagePlane& plane) {
        return FindSurfacePlane(*copy, plane.planeIndex) != nullptr;
    });
    return hasAllPlanes ? std::move(copy) : OwnedSurface{};
}

void MemObject::PoolHostCopy(OwnedSurface copy) {
    const std::scoped_lock lock(root_.hostLock_);
    // The pool holds one copy. If another came back first, this one is freed.
    if (!root_.hostCopy_) root_.hostCopy_ = std::move(copy);
}

Status MemObject::CopyToHost(VideoSurface& copy) const {
    return SubmitCopies([&] {
        Status status = IsShared() ? PrepareShared(VideoSurface::kReadUse) : Status::Ok;
        // A copy of a shared surface must be up to date before it is read, so this refresh is
        // recorded ahead of the copy to the host.
        if (status == Status::Ok) status = CopyFromSharedSurface();
        return status == Status::Ok ? CopySurface(copy, *surface_) : status;
    });
}

Status MemObject::CopyFromHost(VideoSurface& copy) const {
    return SubmitCopies([&] {
        Status status = IsShared() ? PrepareShared(VideoSurface::kWriteUse) : Status::Ok;
        // Overwrites the whole surface, so nothing is refreshed first, and `copy` must hold the
        // complete picture, not just the changed part.
        if (status == Status::Ok) status = CopySurface(*surface_, copy);
        if (status != Status::Ok) return status;
        // Must come before `CopyToSharedSurface`, which does nothing unless the copy is marked as
        // newer.
        NoteWritten();
        return CopyToSharedSurface();
    });
}

/// Submits at once what `copy` records: callers can wait for it, and learn if it doesn't get to the GPU.
template <typename Copy>
Status MemObject::SubmitCopies(const Copy& copy) const {
    GpuDevice& device = surface_->Device();
    const std::scoped_lock graphics(device.GraphicsLock());
    // Starts before anything is recorded and is asked after the submission, so it covers commands
    // lost in either step.
    const CommandLossWatch watch;
    if (IsShared()) SharedSurface().BeginGraphicsUse();
    const Status status = copy();
    // Runs even if recording failed, as does the end of the graphics use, so that each begin has
    // its end.
    device.MainWriter()->SubmitCommitted();
    if (IsShared()) SharedSurface().EndGraphicsUse();
    return watch.FailIfLost(status);
}

/// Records the copy of a whole surface. It runs with the next submission.
Status MemObject::CopySurface(VideoSurface& to, VideoSurface& from) const {
    // One rectangle serves both sides, so the surfaces should have the same size.
    const SurfaceRect all{0, 0, static_cast<float>(from.GetWidth()), static_cast<float>(from.GetHeight())};
    const CommandLossWatch watch;
    return watch.FailIfLost(surface_->Device().GetBlitModule().Blit(to, from, all, all));
}

bool MemObject::IsCopyOf(const VideoSurface& surface) const {
    // A copy whose size differs from the surface doesn't count, as `CopySurface` doesn't scale.
    return foreign_.Get() == &surface && copied_ && surface_->GetWidth() == surface.GetWidth() &&
           surface_->GetHeight() == surface.GetHeight();
}

/// Updates the copy from the shared surface, unless the copy has been written since.
Status MemObject::CopyFromSharedSurface() const {
    const MemObject& root = root_;
    // While the copy is ahead, a refresh would overwrite what has been written to it.
    return root.copied_ && !root.isCopyAhead_ ? CopySurface(*surface_, *root.copied_) : Status::Ok;
}

void MemObject::NoteWritten() const {
    const std::scoped_lock graphics(context_.HostDevice().GraphicsLock());
    surface_->MarkWritten();
    root_.isCopyAhead_ = root_.copied_ != nullptr;
    // Video processors must not improve a picture that an application's own program has made.
    if (IsShared()) PictureRecordOf(SharedSurface())[kBypassedByte] = std::byte{1};
}

Status MemObject::CopyToSharedSurface() const {
    MemObject& root = root_;
    // Clears the flag as it reads it, so a second call without new writes records nothing.
    if (!std::exchange(root.isCopyAhead_, false)) return Status::Ok;
    return CopySurface(*root.copied_, *surface_);
}

void MemObject::AddMap(std::shared_ptr<HostMap> map) {
    const std::scoped_lock lock(hostLock_);
    maps_.push_back(std::move(map));
}

std::shared_ptr<HostMap> MemObject::TakeMap(const void* address) {
    const std::scoped_lock lock(hostLock_);
    if (maps_.empty()) return {};
    // Without an address, the latest map is taken. With one, it is the earliest of those that have
    // this address.
    const auto map = address
                         ? std::ranges::find(maps_, address, [](const auto& made) { return made->Address(); })
                         : std::prev(maps_.end());
    if (map == maps_.end()) return {};
    // Moved out before its entry is erased, so the map isn't destroyed under the lock.
    std::shared_ptr<HostMap> taken = std::move(*map);
    maps_.erase(map);
    return taken;
}

uint32_t MemObject::CountMaps() const {
    const std::scoped_lock lock(hostLock_);
    return static_cast<uint32_t>(maps_.size());
}

bool MemObject::CanReinterpretFormat(const ImageFormat& newFormat) const {
    if (planeCount_ == 0) return false;
    // In linear rows, bytes can be regrouped into other elements. A tiled plane must keep both
    // sizes: four 8-bit channels can't become one of 32 bits, though both elements have 4 bytes.
    if (planes_[0].plane->IsLinear()) return true;
    return ChannelTypeSize(newFormat.type) == ChannelTypeSize(format.type) &&
           ImageElementSize(newFormat) == ImageElementSize(format);
}

void RescalePlaneWidth(ImagePlane& plane, const ImageFormat& format) {
    const uint32_t oldSize = ImageElementSize(plane.format), newSize = ImageElementSize(format);
    // Keeps the bytes of a row: 1920 elements of 1 byte become 480 of 4. A remainder is dropped,
    // and an unknown format leaves the width as it is.
    if (newSize != 0) plane.desc.width = plane.desc.width * oldSize / newSize;
    plane.format = format;
}

void MemObject::BecomeBuffer() {
    isBuffer = true;
    // Stays 0 if the surface can't be used any more.
    byteSize = 0;
    const SurfaceUse use = Use();
    if (!use) return;
    for (const ImagePlane& plane : Planes()) byteSize += plane.plane->GetAllocSizeBytes();
    // If the first plane's size includes the others, the sum counts them twice. For NV12 at
    // 1920x1080, 3110400 + 1036800 is cut back to 3110400.
    if (planeCount_ != 0) byteSize = std::min(byteSize, CountBytesFrom(*planes_[0].plane));
}

Ref<MemObject> ShowPlaneAsBuffer(Context& context, VideoSurface& surface, uint32_t index) {
    HwSurface* const plane = FindSurfacePlane(surface, index);
    if (!plane) return {};
    auto buffer = Ref<MemObject>::Adopt(new MemObject(context, surface));
    // The plane must be set first, as `BecomeBuffer` computes the size from it.
    buffer->SetPlane({.plane = plane, .planeIndex = index});
    buffer->BecomeBuffer();
    return buffer;
}

Ref<MemObject> ShowPlaneAsImage(Context& context, VideoSurface& surface, uint32_t index,
                                const ImageFormat& format) {
    HwSurface* const plane = FindSurfacePlane(surface, index);
    const std::optional<ElementView> view = FindElementView(format);
    // A pitch of 0 means that the plane can't be read in this format. All checks precede the
    // creation of the object, so a refusal leaves nothing behind.
    if (!plane || !view || plane->GetPitchInFormat(view->format) == 0) return {};
    auto image = Ref<MemObject>::Adopt(new MemObject(context, surface));
    image->SetPlane({.plane = plane,
                     .desc = DescribePlane(*plane, plane->GetWidthInFormat(view->format), plane->height),
                     .format = format,
                     .planeIndex = index});
    return image;
}

}  // namespace mmd::compute
