#include "gpu/video_surface.h"

#include <mutex>

#include "gpu/blit_module.h"
#include "gpu/command_scope.h"
#include "gpu/gpu_hang_watch.h"
#include "gpu/packet_writer.h"
#include "gpu/resource_module.h"
#include "gpu/surface_lock.h"
#include "gpu/underlay_event_view.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/clock.h"
#include "services/trace.h"

namespace mmd {
namespace {

SurfaceRect WholeOf(const VideoSurface& surface) {
    return {.right = static_cast<float>(surface.GetWidth()),
            .bottom = static_cast<float>(surface.GetHeight())};
}

/// Copies all of a surface's picture to another surface. Fails also if the host has lost the commands for it.
Status CopyWhole(VideoSurface& destination, VideoSurface& source) {
    GpuDevice& device = source.Device();
    const CommandLossWatch watch;
    return watch.FailIfLost(
        device.GetBlitModule().Blit(destination, source, WholeOf(destination), WholeOf(source)));
}

}  // namespace

SurfaceView::~SurfaceView() = default;

uint32_t SurfaceView::GetPlaneWidth() const { return surface_.GetWidth(); }

uint32_t SurfaceView::GetViewHeight() const {
    return role_ == PlaneRole::Frame ? surface_.GetHeight() : surface_.GetHeight() / 2;
}

bool SurfaceBlobSet::SetBlob(size_t index, std::span<const std::byte> data) {
    if (index >= kBlobs || data.size() < kSizes[index]) return false;
    std::ranges::copy(data.first(kSizes[index]), data_[index].begin());
    isSet_.set(index);
    return true;
}

std::span<std::byte> SurfaceBlobSet::Blob(size_t index) {
    if (index >= kBlobs || !isSet_[index]) return {};
    return std::span(data_[index]).first(kSizes[index]);
}

VideoSurface::VideoSurface(GpuDevice& device, uint32_t width, uint32_t height, SurfaceFormat format)
    : device_(device),
      width_(width),
      height_(height),
      format_(format),
      views_{SurfaceView(*this, PlaneRole::Frame), SurfaceView(*this, PlaneRole::TopField),
             SurfaceView(*this, PlaneRole::BottomField)} {}

VideoSurface::~VideoSurface() {
    if (underlayEvents_) underlayEvents_->Unregister(device_);
    SetAccountedSize(0);
}

/// Returns the frame or one of its fields. Null if the format doesn't have it: tiled decode targets have no
/// fields, and stacked ones no frame.
SurfaceView* VideoSurface::GetPlane(PlaneRole view) {
    const auto index = static_cast<size_t>(view);
    if (index >= views_.size()) {
        TraceFailure(TraceCategory::Surfaces);
        return nullptr;
    }
    const SurfaceFormat formatWithoutView =
        view == PlaneRole::Frame ? SurfaceFormat::NV12Stacked : SurfaceFormat::NV12Tiled;
    return format_ == formatWithoutView ? nullptr : &views_[index];
}

/// Keeps the surface locked for a further thread. The first `LockShared` locks it, unless it is locked
/// already: then `UnlockShared` has to leave it locked. All others find it locked, and just wait for the GPU.
Status VideoSurface::LockShared() {
    const std::scoped_lock lock(sharedLockMutex_);
    Status status = Status::Ok;
    if (sharedLocks_ == 0) isLockedByShared_ = !locked_;
    if (sharedLocks_ == 0 && isLockedByShared_)
        status = device_.Get<GpuHangWatch>().LockUnlessHung(*this);
    else
        status = AwaitGraphics(device_);
    if (status == Status::Ok) ++sharedLocks_;
    return status;
}

void VideoSurface::UnlockShared() {
    const std::scoped_lock lock(sharedLockMutex_);
    if (--sharedLocks_ == 0 && isLockedByShared_) Unlock();
}

SurfaceUse VideoSurface::Use() {
    if (isEnding_) return {};
    ++uses_;
    return SurfaceUse(this);
}

void SurfaceUseEnd::operator()(VideoSurface* surface) const {
    const std::scoped_lock graphics(surface->device_.GraphicsLock());
    --surface->uses_;
}

std::unique_lock<platform::Mutex> VideoSurface::AwaitUses() {
    std::unique_lock graphics(device_.GraphicsLock());
    isEnding_ = true;
    for (; uses_ != 0; graphics.lock()) {
        graphics.unlock();
        platform::Sleep(platform::ms{1});
    }
    return graphics;
}

/// Creates the copy for the CPU, which gets tiled and stacked pictures as usual NV12.
Status VideoSurface::CreateCpuCopy() {
    const SurfaceFormat format = IsNv12Layout(format_)       ? SurfaceFormat::NV12
                                 : IsNv12Yuy2OrP010(format_) ? format_
                                                             : SurfaceFormat::Invalid;
    const SurfaceRequest request{.heapType = HeapType::Staging,
                                 .flags = SurfaceRequest::kFixedHeap | SurfaceRequest::kUseHeapType,
                                 .cpuUse = CpuUse::Reads};
    const Status status = CreateSurface(device_, cpuCopy_, width_, height_, format, request);
    if (status != Status::Ok) return status;
    cpuCopyLocks_ = 0;
    SetupAllocation();  // this surface may not have its planes yet
    return Status::Ok;
}

/// Locks the copy for the CPU. If it doesn't have the current picture, the GPU copies that first.
Status VideoSurface::FillAndLockCpuCopy(uint32_t flags) {
    const CommandLossWatch watch;
    const bool wasCurrent = isCpuCopyCurrent_;
    if (!wasCurrent) {
        const std::scoped_lock graphics(device_.GraphicsLock());
        if (const Status status = CopyWhole(*cpuCopy_, *this); status != Status::Ok) return status;
        isCpuCopyCurrent_ = true;
        hasCpuChanges_ = false;
    }
    const uint32_t flagsToKeepPicture = flags & ~uint32_t{kDiscard};
    const Status status = device_.Get<GpuHangWatch>().LockUnlessHung(*cpuCopy_, flagsToKeepPicture);
    // The lock has submitted the commands that copy the picture. Only now it's known whether they were lost.
    const bool isLost = !wasCurrent && watch.FailIfLost(Status::Ok) != Status::Ok;
    if (isLost) isCpuCopyCurrent_ = false;
    if (status != Status::Ok) {
        TraceFailure(TraceCategory::Surfaces);
        return status;
    }
    if (isLost) cpuCopy_->Unlock();
    return isLost ? Status::Failed : Status::Ok;
}

/// Locks a copy of the picture in a layout that the CPU can read. Only the first lock fills the copy.
Status VideoSurface::LockAllocation(uint32_t flags, std::byte*& data, uint32_t& pitch) {
    Status status = cpuCopy_ ? Status::Ok : CreateCpuCopy();
    if (status == Status::Ok && cpuCopyLocks_ == 0) status = FillAndLockCpuCopy(flags);
    if (status != Status::Ok) return status;
    if ((flags & kReadOnly) == 0) hasCpuChanges_ = true;
    const HwSurface& plane = *cpuCopy_->MainPlane();
    data = plane.cpuAddress;
    pitch = plane.GetPitchInFormat(HwFormat::R8);
    ++cpuCopyLocks_;
    return Status::Ok;
}

/// Ends a lock of the copy for the CPU. The last one writes the CPU's changes back to the surface.
Status VideoSurface::UnlockAllocation() {
    if (cpuCopyLocks_ == 0) return Status::Failed;
    if (--cpuCopyLocks_ > 0) return Status::Ok;
    const Status status = cpuCopy_->Unlock();
    return status == Status::Ok && hasCpuChanges_ ? CopyBack() : status;
}

/// Writes what the CPU has changed in the copy back to the surface.
Status VideoSurface::CopyBack() {
    hasCpuChanges_ = false;
    const std::scoped_lock graphics(device_.GraphicsLock());
    const CommandLossWatch watch;
    const Status copied = CopyWhole(*this, *cpuCopy_);
    device_.MainWriter()->SubmitCommitted();
    const Status status = watch.FailIfLost(copied);
    // If that failed, the copy stays the current one, and the next lock or use still finds the changes in it.
    hasCpuChanges_ = status != Status::Ok;
    isCpuCopyCurrent_ = status != Status::Ok;
    return status;
}

/// Ends all locks of the copy for the CPU, and releases the copy.
Status VideoSurface::ReleaseAllocation() {
    Status status = Status::Ok;
    if (cpuCopyLocks_ != 0) {
        cpuCopyLocks_ = 1;  // so that the next line ends the last lock
        status = UnlockAllocation();
    }
    cpuCopy_.reset();
    isCpuCopyCurrent_ = false;
    hasCpuChanges_ = false;
    return status;
}

/// Locks a copy of the picture for the host: the decoder's `CpuPicture` if there is one that can be locked,
/// else the copy of `LockAllocation` if the surface needs one. Protected pictures are never copied.
Status VideoSurface::LockCopy(uint32_t flags, std::byte*& data, uint32_t& pitch) {
    if (isProtected_) return Status::NotSupported;
    const Status status = cpuPicture_ ? cpuPicture_->Lock(flags, data, pitch) : Status::Failed;
    if (status == Status::Ok || status == Status::Busy) return status;
    return needsCpuCopy_ ? LockAllocation(flags, data, pitch) : Status::Failed;
}

Status VideoSurface::UnlockCopy() {
    if (cpuPicture_ && cpuPicture_->Unlock() == Status::Ok) return Status::Ok;
    return needsCpuCopy_ ? UnlockAllocation() : Status::Failed;
}

/// Returns the matrix and chroma siting of the picture, with defaults for what wasn't set.
SampleCoding VideoSurface::Coding() const {
    constexpr uint64_t kStandardPixels = 768 * 576;
    SampleCoding coding{matrix_, GetChromaSiting()};
    // Without a matrix, larger video than standard definition is BT.709. For BT.2020, applications say so.
    if (coding.matrix == SampleCoding::Matrix::Unspecified)
        coding.matrix = uint64_t{width_} * height_ > kStandardPixels ? SampleCoding::Matrix::Bt709
                                                                     : SampleCoding::Matrix::Bt601;
    return coding;
}

/// Before a read, writes back what the CPU has changed in its copy, unless a lock of the copy does that when
/// it ends. Before a write, marks the copies as outdated.
void VideoSurface::AnnounceUse(uint32_t uses) {
    const bool isCopyNewer = hasCpuChanges_ && isCpuCopyCurrent_ && cpuCopyLocks_ == 0;
    if ((uses & kReadUse) && isCopyNewer) CopyBack();
    if ((uses & kWriteUse) == 0) return;
    MarkWritten();
    // If there is no lock, `CpuPicture::Unlock` just discards the copy.
    if (cpuPicture_ && !cpuPicture_->IsLocked()) cpuPicture_->Unlock();
}

bool VideoSurface::UsesUnderlays() const {
    return underlayCapable_ && InfoOf(device_).IsUnderlaySupported(device_);
}

/// Begins to track whether the display may show the surface on an underlay. The host's calls do this once for
/// each surface, so a second time is logged as a mistake.
Status VideoSurface::EnsureUnderlayEvents() {
    if (!UsesUnderlays()) return Status::Ok;
    if (underlayEvents_) {
        TraceFailure(TraceCategory::Surfaces);
        return Status::Failed;
    }
    underlayEvents_ = std::make_unique<UnderlayEventView>();
    underlayEvents_->Register(device_);
    return Status::Ok;
}

/// Tells the driver whether an underlay may show the surface. `EnsureUnderlayEvents` has to come first.
void VideoSurface::ApplyUnderlayState(bool force) {
    if (!UsesUnderlays()) return;
    if (underlayEvents_) {
        underlayEvents_->ApplyToSurface(*this, force);
    } else {
        TraceFailure(TraceCategory::Surfaces);
    }
}

/// Notes how many bytes the surface takes, and changes the device's statistics by the difference.
void VideoSurface::SetAccountedSize(uint64_t size) {
    const auto change = static_cast<int64_t>(size - accountedSize_);
    if (change == 0) return;
    SurfaceMemoryStats& stats = device_.GetResourceModule().Stats();
    stats.Add(stats.kTotal, change);
    stats.Add(decodes_ ? stats.kDecode : shared_ ? stats.kShared : stats.kOther, change);
    stats.Add(stats.CounterOf(heapType_), change);
    accountedSize_ = size;
}

/// Changes the heap type, and moves the surface's bytes between the counters of the types.
void VideoSurface::SetHeapType(HeapType heapType) {
    if (heapType != heapType_ && accountedSize_ != 0) {
        SurfaceMemoryStats& stats = device_.GetResourceModule().Stats();
        stats.Add(stats.CounterOf(heapType_), -static_cast<int64_t>(accountedSize_));
        stats.Add(stats.CounterOf(heapType), static_cast<int64_t>(accountedSize_));
    }
    heapType_ = heapType;
}

/// Releases a surface that the library made. Commands that still reference it are submitted first.
void ReleaseSurface(VideoSurface* surface) {
    if (!surface) return;
    if (surface->IsLocked()) surface->Unlock();
    surface->ReleaseAllocation();
    SubmitPendingWork(surface->Device());
    surface->Device().GetResourceModule().DestroySurface(*surface);
}

Status CreateSurface(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                     SurfaceFormat format, const SurfaceRequest& request) {
    surface.reset();
    VideoSurface* created = nullptr;
    const Status status = device.GetResourceModule().CreateSurface(created, width, height, format, request);
    surface.reset(created);
    return status;
}

}  // namespace mmd
