#include "decode/intermediate_targets.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "decode/decode_caps.h"
#include "decode/decode_config.h"
#include "gpu/blit_module.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_lock.h"
#include "gpu/video_surface.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "services/trace.h"

namespace mmd {
namespace {

using Mode = DecodeConfig::IntermediateMode;

Status CreateCopySurface(const DecodeEnvironment& environment, OwnedSurface& surface, uint32_t width,
                         uint32_t height, SurfaceFormat format, uint32_t flags) {
    constexpr uint32_t kHostFlag = 0x20;
    return CreateSurface(
        environment.device, surface, width, height, format,
        {.heapType = HeapType::Cached, .flags = SurfaceRequest::kUseHeapType | kHostFlag | flags});
}

uint32_t PitchOf(const VideoSurface& surface) { return surface.MainPlane()->GetPitchInFormat(HwFormat::R8); }

/// The bytes that a lock gives access to.
size_t SizeOf(VideoSurface& surface) {
    const SurfaceView& view = *surface.GetPlane(PlaneRole::Frame);
    size_t end = 0;
    for (size_t i = 0; const HwSurface* plane = view.GetPlaneResource(i); ++i) {
        end = std::max<size_t>(end, plane->offset + plane->GetSizeBytes());
    }
    return end;
}

SurfaceRect RectOf(uint32_t width, uint32_t height) {
    return {.right = static_cast<float>(width), .bottom = static_cast<float>(height)};
}

/// Without the rows that only fill up macroblocks.
uint32_t VisibleRows(uint32_t height) {
    if (height == 1088) return 1080;
    return height == 368 ? 360 : height;
}

}  // namespace

/// The surfaces that all targets share.
struct IntermediateTargets::Pool {
    struct Place {
        OwnedSurface surface;
        Picture* owner = nullptr;  ///< whose copy it holds
    };

    Place* Find(size_t index) { return index < places.size() ? &places[index] : nullptr; }
    /// Chooses the place of the next copy, a free one if possible.
    void Advance() {
        const auto free = std::ranges::find(places, nullptr, &Place::owner);
        next = static_cast<size_t>(free - places.begin());
        if (free == places.end()) next = std::exchange(roundRobin, (roundRobin + 1) % places.size());
    }

    std::vector<Place> places;
    size_t next = 0;
    size_t roundRobin = 0;
};

/// The copy of one target's picture. The target owns it.
class IntermediateTargets::Picture final : public CpuPicture {
public:
    Picture(VideoSurface& target, const Tools& tools) : target_(target), tools_(tools) {}
    ~Picture() override { Drop(); }

    /// Forgets the old copy. `pool` is null when the target has a surface of its own.
    void Renew(const Request& request, const std::shared_ptr<Pool>& pool);
    Status Copy();
    /// Another copy needs the place; the CPU gets this one from ordinary memory then.
    Status MoveOut(Pool::Place& place);
    /// The same when the place goes: a surface that the CPU has in hand stays until it is unlocked.
    Status Leave(Pool::Place& place);

    Status Lock(uint32_t flags, std::byte*& data, uint32_t& pitch) override;
    Status Unlock() override;

private:
    Mode GetMode() const { return tools_.environment.config.intermediateMode; }
    Pool::Place* FindPlace(const std::shared_ptr<Pool>& pool) const {
        return pool ? pool->Find(place_) : nullptr;
    }
    /// Null before there is one, and when the pool is gone.
    VideoSurface* Surface() const;
    Status CopyToOwnSurface();
    Status CopyTo(VideoSurface& surface) const;
    void Drop();

    VideoSurface& target_;
    const Tools tools_;
    Request request_;
    bool isCopied_ = false;

    OwnedSurface own_;
    std::weak_ptr<Pool> pool_;
    size_t place_ = 0;
    std::vector<std::byte> saved_;
    uint32_t savedPitch_ = 0;
};

VideoSurface* IntermediateTargets::Picture::Surface() const {
    if (own_) return own_.get();
    const Pool::Place* const place = FindPlace(pool_.lock());
    return place ? place->surface.get() : nullptr;
}

void IntermediateTargets::Picture::Renew(const Request& request, const std::shared_ptr<Pool>& pool) {
    Drop();
    request_ = request;
    pool_ = pool;
    if (!pool) return;
    place_ = pool->next;
    // The engine must not get ahead of the copies.
    if (tools_.KeepsOrder()) tools_.EngineContext().ReleaseSecondSync(*pool->places[place_].surface);
}

void IntermediateTargets::Picture::Drop() {
    isCopied_ = false;
    saved_ = {};
    if (GetMode() != Mode::Kept) own_.reset();
    const std::shared_ptr<Pool> pool = pool_.lock();
    Pool::Place* const place = FindPlace(pool);
    if (!place || place->owner != this) return;
    place->owner = nullptr;
    pool->next = place_;
}

Status IntermediateTargets::Picture::Copy() {
    if (GetMode() != Mode::Shared) return CopyToOwnSurface();
    const std::shared_ptr<Pool> pool = pool_.lock();
    Pool::Place* const place = FindPlace(pool);
    if (!place) return Status::Failed;
    if (place->owner) {
        if (const Status status = place->owner->MoveOut(*place); status != Status::Ok) return status;
    }
    if (const Status status = CopyTo(*place->surface); status != Status::Ok) return status;
    place->owner = this;
    if (pool->next == place_) pool->Advance();
    isCopied_ = true;
    return Status::Ok;
}

Status IntermediateTargets::Picture::CopyToOwnSurface() {
    const bool isFixed = request_.fixedSize != 0;
    const uint32_t width = isFixed ? request_.width : target_.GetWidth();
    const uint32_t height = isFixed ? request_.height : target_.GetHeight();
    if (!own_ || own_->GetWidth() != width || own_->GetHeight() != height) {
        own_.reset();
        Status status = CreateCopySurface(tools_.environment, own_, width, height, SurfaceFormat::NV12,
                                          SurfaceRequest::kFixedHeap);
        if (status == Status::Ok) status = own_->EnsureAuxObject();
        if (status != Status::Ok) return status;
    }
    const Status status = CopyTo(*own_);
    isCopied_ = status == Status::Ok;
    return status;
}

Status IntermediateTargets::Picture::CopyTo(VideoSurface& surface) const {
    const bool isFixed = request_.fixedSize != 0, isFiltered = request_.fixedSize == 2;
    const uint32_t width = target_.GetWidth();
    const uint32_t height = isFixed ? VisibleRows(target_.GetHeight()) : target_.GetHeight();
    uint32_t flags = 0;
    if (width > surface.GetWidth() || height > surface.GetHeight()) {
        const bool canFilter = tools_.environment.caps.Has(DecodeFeature::FilteredCopy);
        if (isFiltered && canFilter) flags = kShrinkFiltered;
    } else if (isFiltered && (width < surface.GetWidth() || height < surface.GetHeight())) {
        flags = kMayScale;
    }

    PacketWriter& graphics = *tools_.environment.device.MainWriter();
    tools_.EngineContext().AcquireFirstSync(surface);
    graphics.SubmitAndTime();
    graphics.Context().ReleaseFirstSync(surface);
    const Status status = tools_.copy(surface, target_, RectOf(surface.GetWidth(), surface.GetHeight()),
                                      RectOf(width, height), flags);
    if (status != Status::Ok) return status;
    graphics.SubmitAndTime();
    if (tools_.KeepsOrder()) graphics.Context().AcquireSecondSync(surface);
    return Status::Ok;
}

Status IntermediateTargets::Picture::MoveOut(Pool::Place& place) {
    VideoSurface& surface = *place.surface;
    // What the CPU has in hand cannot be moved; it is copied again when it is wanted again.
    isCopied_ = !surface.IsLocked();
    if (isCopied_) {
        saved_.resize(SizeOf(surface));
        savedPitch_ = PitchOf(surface);
        const SurfaceLock lock(surface);
        if (lock.Result() != Status::Ok) {
            saved_ = {};
            return lock.Result();
        }
        std::ranges::copy(lock.Bytes().first(saved_.size()), saved_.begin());
    }
    place.owner = nullptr;
    return Status::Ok;
}

Status IntermediateTargets::Picture::Leave(Pool::Place& place) {
    if (!place.surface->IsLocked()) return MoveOut(place);
    own_ = std::move(place.surface);
    place.owner = nullptr;
    return Status::Ok;
}

Status IntermediateTargets::Picture::Lock(uint32_t flags, std::byte*& data, uint32_t& pitch) {
    if (!isCopied_) {
        WaitUntilIdle(target_);  // the engine may still be at work
        if (const Status status = Copy(); status != Status::Ok) return status;
    }
    if (!saved_.empty()) {
        data = saved_.data();
        pitch = savedPitch_;
        return Status::Ok;
    }
    VideoSurface* const surface = Surface();
    if (!surface) return Status::Failed;
    constexpr uint32_t kWhole = VideoSurface::kDiscard | VideoSurface::kReadOnly | VideoSurface::kWriteOnly;
    const uint32_t lockFlags = (flags & ~kWhole) | VideoSurface::kDoNotWait;
    Status status = surface->Lock(lockFlags);
    if (status == Status::Busy && (flags & VideoSurface::kDoNotWait) == 0) {
        status = WaitUntilIdle(*surface);
        if (status == Status::Ok) status = surface->Lock(lockFlags);
    }
    if (status != Status::Ok) return status;
    data = surface->MainPlane()->cpuAddress;
    pitch = PitchOf(*surface);
    return Status::Ok;
}

Status IntermediateTargets::Picture::Unlock() {
    VideoSurface* const surface = Surface();
    const Status status = !saved_.empty() ? Status::Ok : surface ? surface->Unlock() : Status::Failed;
    Drop();
    return status;
}

bool IntermediateTargets::IsShared() const {
    return tools_.environment.config.intermediateMode == Mode::Shared;
}

Status IntermediateTargets::Configure(const Request& request, uint32_t& pitch) {
    Release();
    const bool isFixed = request.fixedSize != 0;
    if (!tools_.copy || (isFixed && (request.width == 0 || request.height == 0))) return Status::Failed;
    request_ = request;
    if (isFixed && IsShared()) {
        if (const Status status = CreatePool(); status != Status::Ok) return status;
        pitch = PitchOf(*pool_->places[0].surface);
    } else if (isFixed) {
        OwnedSurface example;
        const Status status = CreateCopySurface(tools_.environment, example, request.width, request.height,
                                                SurfaceFormat::NV12, 0);
        if (status != Status::Ok) return status;
        pitch = PitchOf(*example);
    }
    isActive_ = true;
    return Status::Ok;
}

/// Makes do with fewer surfaces than the settings want.
Status IntermediateTargets::FillPool(Pool& pool) const {
    const DecodeEnvironment& environment = tools_.environment;
    uint32_t flags = 0;
    if (environment.caps.Has(DecodeFeature::PhysicalAccess)) flags = SurfaceRequest::kPhysicalAccess;
    pool.places.clear();
    pool.next = pool.roundRobin = 0;
    while (pool.places.size() < environment.config.intermediateSurfaces) {
        OwnedSurface surface;
        const Status status =
            CreateCopySurface(environment, surface, request_.width, request_.height, request_.format, flags);
        if (status != Status::Ok) break;
        if (const Status shared = surface->EnsureAuxObject(); shared != Status::Ok) return shared;
        pool.places.push_back({std::move(surface)});
    }
    return pool.places.empty() ? Status::OutOfMemory : Status::Ok;
}

Status IntermediateTargets::CreatePool() {
    auto pool = std::make_shared<Pool>();
    const Status status = FillPool(*pool);
    if (status == Status::Ok) pool_ = std::move(pool);
    return status;
}

Status IntermediateTargets::Resize(uint32_t width, uint32_t height) {
    if (!isActive_ || request_.fixedSize != 0 || !pool_) return Status::Ok;
    Status status = Status::Ok;
    for (Pool::Place& place : pool_->places) {
        if (place.owner && status == Status::Ok) status = place.owner->Leave(place);
    }
    request_.width = width;
    request_.height = height;
    if (status == Status::Ok) status = FillPool(*pool_);
    if (status != Status::Ok) pool_.reset();
    return status;
}

void IntermediateTargets::Release() {
    isActive_ = false;
    request_ = {};
    pool_.reset();
}

Status IntermediateTargets::Renew(VideoSurface& target) {
    if (IsShared() && !pool_) {
        request_.width = target.GetWidth();
        request_.height = target.GetHeight();
        if (const Status status = CreatePool(); status != Status::Ok) return status;
    }
    // No other class makes these.
    auto* picture = static_cast<Picture*>(target.GetCpuPicture());
    if (!picture) {
        target.ReportToHost();
        auto created = std::make_unique<Picture>(target, tools_);
        picture = created.get();
        target.SetCpuPicture(std::move(created));
    }
    picture->Renew(request_, pool_);
    return Status::Ok;
}

Status IntermediateTargets::Copy(VideoSurface& target) {
    auto* const picture = static_cast<Picture*>(target.GetCpuPicture());
    return picture ? picture->Copy() : Status::Failed;
}

GpuJobContext& IntermediateTargets::Tools::EngineContext() const {
    return environment.device.GetEngineWriter(engine)->Context();
}

bool IntermediateTargets::Tools::KeepsOrder() const {
    return !environment.device.Adapter().GetSettings().IsOn(Setting::ADT_DisableBackPressureSync);
}

}  // namespace mmd
