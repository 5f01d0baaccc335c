#include "decode/intermediate_targets.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>
#include <vector>

#include "decode/decode_caps.h"
#include "decode/decode_config.h"
#include "gpu/command_scope.h"
#include "gpu/gpu_hang_watch.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_layout_policy.h"
#include "gpu/surface_lock.h"
#include "gpu/video_surface.h"
#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/clock.h"
#include "services/settings.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/scaling/packed_fields.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

using Mode = DecodeConfig::IntermediateMode;

/// A surface for copies, in the size and the format of the request.
Status CreateCopySurface(GpuDevice& device, OwnedSurface& surface,
                         const IntermediateTargets::Request& request, uint32_t flags) {
    constexpr uint32_t kHostFlag = 0x20;
    Status status = CreateSurface(device, surface, request.width, request.height, request.format,
                                  {.heapType = HeapType::Cached,
                                   .flags = SurfaceRequest::kUseHeapType | kHostFlag | flags,
                                   .cpuUse = CpuUse::Reads});
    if (status == Status::Ok) status = surface->PrepareSync();
    if (status != Status::Ok) surface.reset();
    return status;
}

uint32_t PitchOf(const VideoSurface& surface) { return surface.MainPlane()->GetPitchInFormat(HwFormat::R8); }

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
    explicit Pool(const DecodeEnvironment& like) : environment(like) {}

    struct Place {
        OwnedSurface surface;
        Picture* owner = nullptr;  ///< whose copy it holds
    };

    Place* Find(size_t index) { return index < places.size() ? &places[index] : nullptr; }
    /// Makes do with fewer surfaces than the settings want.
    Status Fill(const Request& newRequest) {
        request = newRequest;
        places.clear();
        next = roundRobin = 0;
        Status status = Status::Ok;
        while (status == Status::Ok && places.size() < environment.config.intermediateSurfaces) {
            Place place;
            status = Equip(place);
            if (status == Status::Ok) places.push_back(std::move(place));
        }
        return places.empty() ? Status::OutOfMemory : Status::Ok;
    }
    Status Equip(Place& place) const {
        uint32_t flags = 0;
        if (environment.caps.Has(DecodeFeature::PhysicalAccess)) flags = SurfaceRequest::kPhysicalAccess;
        return CreateCopySurface(environment.device, place.surface, request, flags);
    }
    /// Chooses the place of the next copy, a free one if possible.
    void Advance() {
        const auto free = std::ranges::find(places, nullptr, &Place::owner);
        next = static_cast<size_t>(free - places.begin());
        if (free == places.end()) next = std::exchange(roundRobin, (roundRobin + 1) % places.size());
    }

    const DecodeEnvironment environment;
    Request request;
    std::vector<Place> places;
    size_t next = 0;
    size_t roundRobin = 0;
};

/// Applications read pictures on one thread while another one decodes, and whoever draws on a target gives
/// its copy up: all with the device's lock. Pictures may have no pool.
class IntermediateTargets::PoolTurn {
public:
    explicit PoolTurn(std::shared_ptr<Pool> pool) : pool_(std::move(pool)) {
        if (pool_) turn_ = std::unique_lock(pool_->environment.device.GraphicsLock());
    }

private:
    const std::shared_ptr<Pool> pool_;  ///< goes after its turn
    std::unique_lock<platform::Mutex> turn_;
};

/// The copy of one target's picture. The target owns it.
class IntermediateTargets::Picture final : public CpuPicture {
public:
    Picture(VideoSurface& target, const Tools& tools) : target_(target), tools_(tools) {}
    ~Picture() override { Unlock(); }

    /// Forgets the old copy. `pool` is null when the target has a surface of its own.
    void Renew(const Request& request, const std::shared_ptr<Pool>& pool, bool hasFields);
    Status Copy();
    /// Another copy needs the place, or the place goes. The CPU gets this copy from ordinary memory then; a
    /// surface that it has in hand stays until it is unlocked.
    Status Leave(Pool::Place& place);

    Status Lock(uint32_t flags, std::byte*& data, uint32_t& pitch) override;
    /// Forgets the copy, whether it was locked or not.
    Status Unlock() override;
    bool IsLocked() const override { return isLocked_; }

private:
    Mode GetMode() const { return tools_.environment.config.intermediateMode; }
    Pool::Place* FindPlace(const std::shared_ptr<Pool>& pool) const {
        return pool ? pool->Find(place_) : nullptr;
    }
    /// Null before there is one, and when the pool is gone.
    VideoSurface* Surface() const;
    Status LockCopied(uint32_t flags, std::byte*& data, uint32_t& pitch);
    Status CopyToOwnSurface();
    Status CopyTo(VideoSurface& surface) const;
    void Drop();

    VideoSurface& target_;
    const Tools tools_;
    Request request_;
    bool hasFields_ = false;
    std::atomic<bool> isCopied_ = false;
    bool isLocked_ = false;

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

void IntermediateTargets::Picture::Renew(const Request& request, const std::shared_ptr<Pool>& pool,
                                         bool hasFields) {
    Drop();
    const PoolTurn turn(pool);
    hasFields_ = hasFields;
    request_ = request;
    pool_ = pool;
    if (!pool) return;
    place_ = pool->next;
    // The engine must not get ahead of the copies.
    VideoSurface* const surface = pool->places[place_].surface.get();
    if (surface && tools_.KeepsOrder())
        tools_.EngineWriter()->Context().BeginAccess(SyncSide::VideoEngines, *surface);
}

void IntermediateTargets::Picture::Drop() {
    const PoolTurn turn(pool_.lock());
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
    const PoolTurn turn(pool_.lock());
    if (GetMode() != Mode::Shared) return CopyToOwnSurface();
    const std::shared_ptr<Pool> pool = pool_.lock();
    Pool::Place* const place = FindPlace(pool);
    if (!place) return Status::Failed;
    const bool isForOthers = request_.fixedSize == 0 && (pool->request.width != target_.GetWidth() ||
                                                         pool->request.height != target_.GetHeight());
    if (isForOthers) return CopyToOwnSurface();  // the stream has changed its size
    Status status = place->owner ? place->owner->Leave(*place) : Status::Ok;
    if (status == Status::Ok && !place->surface) status = pool->Equip(*place);
    if (status == Status::Ok) status = CopyTo(*place->surface);
    if (status != Status::Ok) return status;
    place->owner = this;
    if (pool->next == place_) pool->Advance();
    isCopied_ = true;
    return Status::Ok;
}

Status IntermediateTargets::Picture::CopyToOwnSurface() {
    Request request = request_;
    if (request.fixedSize == 0) {
        request.width = target_.GetWidth();
        request.height = target_.GetHeight();
    }
    if (!own_ || own_->GetWidth() != request.width || own_->GetHeight() != request.height ||
        own_->GetFormat() != request.format) {
        const Status status =
            CreateCopySurface(tools_.environment.device, own_, request, SurfaceRequest::kFixedHeap);
        if (status != Status::Ok) return status;
    }
    const Status status = CopyTo(*own_);
    isCopied_ = status == Status::Ok;
    return status;
}

Status IntermediateTargets::Picture::CopyTo(VideoSurface& surface) const {
    const bool isFixed = request_.fixedSize != 0, isFiltered = request_.fixedSize == 2;
    const uint32_t width = target_.GetWidth();
    const bool isCut = isFixed && surface.GetHeight() != target_.GetHeight();
    const uint32_t height = isCut ? VisibleRows(target_.GetHeight()) : target_.GetHeight();
    BlitOptions options;
    if (width > surface.GetWidth() || height > surface.GetHeight()) {
        options.isSmooth = options.shrinksByPhases =
            isFiltered && tools_.environment.caps.Has(DecodeFeature::FilteredCopy);
    } else {
        options.isSmooth = isFiltered;
    }

    const auto graphics = tools_.environment.device.MainWriter();
    const SequenceWatch watch;
    tools_.EngineWriter()->Context().EndAccess(SyncSide::VideoEngines, surface);
    graphics->SubmitAndTime();
    const bool packsFields = hasFields_ && surface.GetFormat() == SurfaceFormat::YUY2 &&
                             target_.GetPlane(PlaneRole::TopField) && width == surface.GetWidth() &&
                             height == surface.GetHeight();
    // Most films have chroma where packed pictures have it. Whoever shows this one may have said otherwise.
    const ChromaSiting siting = target_.GetChromaSiting();
    for (VideoSurface* const picture : {&target_, &surface}) picture->SetChromaSiting(ChromaSiting::Left);
    const Status status =
        packsFields ? tools_.environment.device.Get<PackedFields>()->Pack(surface, target_)
                    : BlitSurface(surface, target_, WholeRect(surface), RectOf(width, height), options);
    target_.SetChromaSiting(siting);
    graphics->SubmitAndTime();
    return watch.Judge(status);
}

Status IntermediateTargets::Picture::Leave(Pool::Place& place) {
    place.owner = nullptr;
    if (place.surface->IsLocked()) {
        own_ = std::move(place.surface);
        return Status::Ok;
    }
    isCopied_ = false;
    const SurfaceLock lock(*place.surface);
    if (lock.Result() != Status::Ok) return lock.Result();
    const std::span<const std::byte> bytes = lock.Bytes();
    saved_.assign(bytes.begin(), bytes.end());
    savedPitch_ = PitchOf(*place.surface);
    isCopied_ = true;
    return Status::Ok;
}

Status IntermediateTargets::Picture::Lock(uint32_t flags, std::byte*& data, uint32_t& pitch) {
    if (isLocked_) return Status::Failed;
    if (!isCopied_) WaitUntilIdle(target_);  // the engine may still be at work
    constexpr platform::ms kLongestWait{2000};
    constexpr uint32_t kTry = VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
    Status status = Status::Busy;
    const auto isAnswered = [&](uint32_t how) {
        const PoolTurn turn(pool_.lock());
        status = isCopied_ ? Status::Ok : Copy();
        if (status == Status::Ok) status = LockCopied(flags | how, data, pitch);
        isLocked_ = status == Status::Ok;
        return status != Status::Busy;
    };
    if (isAnswered(VideoSurface::kDoNotWait) || (flags & VideoSurface::kDoNotWait) != 0) return status;
    if (target_.Device().Get<GpuHangWatch>().IsHung(SyncSide::Graphics)) return status;
    // Others go on while the GPU makes the copy. A host that has lost it only tells who would wait.
    if (!platform::WaitUntil([&] { return isAnswered(kTry); }, kLongestWait)) isAnswered(0);
    return status;
}

Status IntermediateTargets::Picture::LockCopied(uint32_t flags, std::byte*& data, uint32_t& pitch) {
    if (!saved_.empty()) {
        data = saved_.data();
        pitch = savedPitch_;
        return Status::Ok;
    }
    VideoSurface* const surface = Surface();
    if (!surface) return Status::Failed;
    constexpr uint32_t kWhole = VideoSurface::kDiscard | VideoSurface::kReadOnly | VideoSurface::kWriteOnly;
    const Status status = target_.Device().Get<GpuHangWatch>().LockUnlessHung(*surface, flags & ~kWhole);
    if (status != Status::Ok) return status;
    data = surface->MainPlane()->cpuAddress;
    pitch = PitchOf(*surface);
    return Status::Ok;
}

Status IntermediateTargets::Picture::Unlock() {
    const PoolTurn turn(pool_.lock());
    if (!std::exchange(isLocked_, false)) {
        Drop();
        return Status::Failed;
    }
    VideoSurface* const surface = Surface();
    const Status status = !saved_.empty() ? Status::Ok : surface ? surface->Unlock() : Status::Failed;
    Drop();
    return status;
}

bool IntermediateTargets::CanWrite(GpuDevice& device, SurfaceFormat format) {
    return format != SurfaceFormat::YV12 ||
           device.Get<ShaderLibrary>().HasProgram(passes::kDivideChroma.shader);
}

bool IntermediateTargets::IsShared() const {
    return tools_.environment.config.intermediateMode == Mode::Shared;
}

Status IntermediateTargets::Configure(const Request& request, uint32_t& pitch) {
    Release();
    const bool isFixed = request.fixedSize != 0;
    if (isFixed && (request.width == 0 || request.height == 0)) return Status::Failed;
    if (isFixed && std::max(request.width, request.height) > SurfaceLayoutPolicy::kLargestSide) {
        return Status::Failed;
    }
    if (!CanWrite(tools_.environment.device, request.format)) return Status::Failed;
    request_ = request;
    if (isFixed && IsShared()) {
        if (const Status status = CreatePool(); status != Status::Ok) return status;
        pitch = PitchOf(*pool_->places[0].surface);
    } else if (isFixed) {
        OwnedSurface example;
        const Status status = CreateCopySurface(tools_.environment.device, example, request, 0);
        if (status != Status::Ok) return status;
        pitch = PitchOf(*example);
    }
    isActive_ = true;
    return Status::Ok;
}

Status IntermediateTargets::CreatePool() {
    auto pool = std::make_shared<Pool>(tools_.environment);
    const Status status = pool->Fill(request_);
    if (status == Status::Ok) pool_ = std::move(pool);
    return status;
}

Status IntermediateTargets::Resize(uint32_t width, uint32_t height) {
    if (!isActive_ || request_.fixedSize != 0 || !pool_) return Status::Ok;
    const PoolTurn turn(pool_);
    Status status = Status::Ok;
    for (Pool::Place& place : pool_->places) {
        if (place.owner && status == Status::Ok) status = place.owner->Leave(place);
    }
    request_.width = width;
    request_.height = height;
    if (status == Status::Ok) status = pool_->Fill(request_);
    if (status != Status::Ok) ReleasePool();  // the next picture makes one
    return status;
}

void IntermediateTargets::Release() {
    isActive_ = false;
    request_ = {};
    ReleasePool();
}

void IntermediateTargets::ReleasePool() {
    if (!pool_) return;
    const PoolTurn turn(pool_);
    for (Pool::Place& place : pool_->places) {
        if (place.owner && place.surface->IsLocked()) place.owner->Leave(place);
    }
    pool_.reset();
}

Status IntermediateTargets::Renew(VideoSurface& target, bool hasFields) {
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
    picture->Renew(request_, pool_, hasFields);
    return Status::Ok;
}

Status IntermediateTargets::Copy(VideoSurface& target) {
    auto* const picture = static_cast<Picture*>(target.GetCpuPicture());
    return picture ? picture->Copy() : Status::Failed;
}

platform::Locked<PacketWriter> IntermediateTargets::Tools::EngineWriter() const {
    return environment.device.GetEngineWriter(engine);
}

bool IntermediateTargets::Tools::KeepsOrder() const {
    return !SettingsOf(environment.device).IsOn(Setting::ADT_DisableBackPressureSync);
}

}  // namespace mmd
