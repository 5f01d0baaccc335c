// CPU-readable copies of decode targets, the surfaces that the decode engine writes. For each picture,
// `Renew` is called before the engine writes it, and `Copy` afterwards, or when the CPU locks the target.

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

/// Makes a surface for a copy like `request`. `flags` are further `SurfaceRequest::Flags`.
Status CreateCopySurface(GpuDevice& device, OwnedSurface& surface,
                         const IntermediateTargets::Request& request, uint32_t flags) {
    constexpr uint32_t kHostFlag = 0x20;  // only the host knows what it means
    Status status = CreateSurface(device, surface, request.width, request.height, request.format,
                                  {.heapType = HeapType::Cached,
                                   .flags = SurfaceRequest::kUseHeapType | kHostFlag | flags,
                                   .cpuUse = CpuUse::Reads});
    if (status == Status::Ok) status = surface->PrepareSync();
    if (status != Status::Ok) surface.reset();
    return status;
}

uint32_t PitchInBytes(const VideoSurface& surface) {
    return surface.MainPlane()->GetPitchInFormat(HwFormat::R8);
}

SurfaceRect RectOf(uint32_t width, uint32_t height) {
    return {.right = static_cast<float>(width), .bottom = static_cast<float>(height)};
}

/// Returns how many rows of a target the viewer should see. Targets for 1080 and 360 rows are filled up to
/// whole macroblocks of 16 rows. Other heights are taken to be the picture's own.
uint32_t VisibleRows(uint32_t height) {
    if (height == 1088) return 1080;
    return height == 368 ? 360 : height;
}

}  // namespace

/// The surfaces for copies that all targets share, with `IntermediateMode::Shared`. There may be fewer
/// surfaces than copies: then a new copy takes the slot of an older one.
struct IntermediateTargets::Pool {
    explicit Pool(const DecodeEnvironment& like) : environment(like) {}

    struct Slot {
        OwnedSurface surface;      ///< null if the last owner kept it: see `Picture::GiveUpSlot`
        Picture* owner = nullptr;  ///< the target's picture whose copy is here; null: the slot is free
    };

    Slot* Find(size_t index) { return index < slots.size() ? &slots[index] : nullptr; }
    /// Replaces all surfaces by new ones like `newRequest`. There may be fewer than the settings want.
    Status Fill(const Request& newRequest) {
        request = newRequest;
        slots.clear();
        next = roundRobin = 0;
        Status status = Status::Ok;
        while (status == Status::Ok && slots.size() < environment.config.intermediateSurfaces) {
            Slot slot;
            status = MakeSurface(slot);
            if (status == Status::Ok) slots.push_back(std::move(slot));
        }
        return slots.empty() ? Status::OutOfMemory : Status::Ok;
    }
    Status MakeSurface(Slot& slot) const {
        uint32_t flags = 0;
        if (environment.caps.Has(DecodeFeature::PhysicalAccess)) flags = SurfaceRequest::kPhysicalAccess;
        return CreateCopySurface(environment.device, slot.surface, request, flags);
    }
    /// Chooses the slot for the next picture: a free one or, if all have owners, each in turn.
    void Advance() {
        const auto free = std::ranges::find(slots, nullptr, &Slot::owner);
        next = free != slots.end() ? static_cast<size_t>(free - slots.begin())
                                   : std::exchange(roundRobin, (roundRobin + 1) % slots.size());
    }

    const DecodeEnvironment environment;
    Request request;
    std::vector<Slot> slots;
    size_t next = 0;        ///< index of the slot for the next picture
    size_t roundRobin = 0;  ///< index of the slot that is taken away next if none is free
};

/// Keeps a pool locked, as an application may read pictures on one thread while another one decodes. Locks
/// the device's graphics mutex, which is recursive: functions that need it may call each other.
class IntermediateTargets::PoolLock {
public:
    /// Locks nothing if `pool` is null.
    explicit PoolLock(std::shared_ptr<Pool> pool) : pool_(std::move(pool)) {
        if (pool_) lock_ = std::unique_lock(pool_->environment.device.GraphicsLock());
    }

private:
    const std::shared_ptr<Pool> pool_;  ///< released after the lock, which needs its device
    std::unique_lock<platform::Mutex> lock_;
};

/// The CPU-readable copy of one target's picture. The target owns it, and may live longer than the pool. The
/// copy is in one of three places:
///     a slot of `pool_`   with `IntermediateMode::Shared`
///     `savedCopy_`        ordinary memory, after another picture has taken the slot
///     `ownSurface_`       in other modes, or if the pool's surfaces don't fit
/// If the CPU has locked a slot that another picture takes, the slot's surface becomes the `ownSurface_`.
class IntermediateTargets::Picture final : public CpuPicture {
public:
    Picture(VideoSurface& target, const Tools& tools) : target_(target), tools_(tools) {}
    ~Picture() override { Unlock(); }

    /// Drops the copy of the last picture. `pool` is null if targets have surfaces of their own.
    void Renew(const Request& request, const std::shared_ptr<Pool>& pool, bool hasFields);
    /// Has the GPU copy the target's picture, after the engine has written it.
    Status Copy();
    /// Frees the slot for another picture. Saves the copy to ordinary memory or, if the CPU has locked the
    /// slot's surface, keeps that surface.
    Status GiveUpSlot(Pool::Slot& slot);

    /// Gives the CPU the copy, and makes it first if necessary.
    Status Lock(uint32_t flags, std::byte*& data, uint32_t& pitch) override;
    /// Drops the copy, whether it was locked or not.
    Status Unlock() override;
    bool IsLocked() const override { return isLocked_; }

private:
    Mode GetMode() const { return tools_.environment.config.intermediateMode; }
    Pool::Slot* FindSlot(const std::shared_ptr<Pool>& pool) const {
        return pool ? pool->Find(slot_) : nullptr;
    }
    VideoSurface* Surface() const;
    Status LockCopied(uint32_t flags, std::byte*& data, uint32_t& pitch);
    Status CopyToOwnSurface();
    Status CopyTo(VideoSurface& surface) const;
    void Drop();

    VideoSurface& target_;
    const Tools tools_;
    Request request_;
    bool hasFields_ = false;              ///< see `DecodeSubmission::hasFields`
    std::atomic<bool> isCopied_ = false;  ///< there is a copy of the present picture
    bool isLocked_ = false;

    OwnedSurface ownSurface_;           ///< null if the copy is elsewhere
    std::weak_ptr<Pool> pool_;          ///< empty if the pool is gone, or wasn't used
    size_t slot_ = 0;                   ///< index of the copy's slot in the pool
    std::vector<std::byte> savedCopy_;  ///< empty if the copy is elsewhere
    uint32_t savedPitch_ = 0;           ///< of `savedCopy_`, in bytes
};

/// Returns the surface with the copy, or null if there is none.
VideoSurface* IntermediateTargets::Picture::Surface() const {
    if (ownSurface_) return ownSurface_.get();
    const Pool::Slot* const slot = FindSlot(pool_.lock());
    return slot ? slot->surface.get() : nullptr;
}

void IntermediateTargets::Picture::Renew(const Request& request, const std::shared_ptr<Pool>& pool,
                                         bool hasFields) {
    Drop();
    const PoolLock lock(pool);
    hasFields_ = hasFields;
    request_ = request;
    pool_ = pool;
    if (!pool) return;
    slot_ = pool->next;
    // Have the decode engine wait until graphics has made the earlier copy in this slot. So the engine can't
    // get far ahead of the copies. `CopyTo` ends this access.
    VideoSurface* const surface = pool->slots[slot_].surface.get();
    const Settings& settings = SettingsOf(tools_.environment.device);
    if (surface && !settings.IsOn(Setting::ADT_DisableBackPressureSync))
        tools_.EngineWriter()->Context().BeginAccess(SyncSide::VideoEngines, *surface);
}

/// Drops the copy, and frees its slot.
void IntermediateTargets::Picture::Drop() {
    const PoolLock lock(pool_.lock());
    isCopied_ = false;
    savedCopy_ = {};
    if (GetMode() != Mode::Kept) ownSurface_.reset();
    const std::shared_ptr<Pool> pool = pool_.lock();
    Pool::Slot* const slot = FindSlot(pool);
    if (!slot || slot->owner != this) return;
    slot->owner = nullptr;
    pool->next = slot_;  // the next picture needn't look for a free slot
}

Status IntermediateTargets::Picture::Copy() {
    const PoolLock lock(pool_.lock());
    if (GetMode() != Mode::Shared) return CopyToOwnSurface();
    const std::shared_ptr<Pool> pool = pool_.lock();
    Pool::Slot* const slot = FindSlot(pool);
    if (!slot) return Status::Failed;
    // After the stream has changed its size, the pool's surfaces don't fit older targets.
    const bool hasOtherSize = request_.HasTargetSize() && (pool->request.width != target_.GetWidth() ||
                                                           pool->request.height != target_.GetHeight());
    if (hasOtherSize) return CopyToOwnSurface();
    Status status = slot->owner ? slot->owner->GiveUpSlot(*slot) : Status::Ok;
    if (status == Status::Ok && !slot->surface) status = pool->MakeSurface(*slot);
    if (status == Status::Ok) status = CopyTo(*slot->surface);
    if (status != Status::Ok) return status;
    slot->owner = this;
    // Since `Renew`, another target may have dropped its copy, so that its slot is the next one. Keep that.
    if (pool->next == slot_) pool->Advance();
    isCopied_ = true;
    return Status::Ok;
}

/// Copies the picture to a surface that only this target uses. Makes that surface first if necessary.
Status IntermediateTargets::Picture::CopyToOwnSurface() {
    Request request = request_;
    if (request.HasTargetSize()) {
        request.width = target_.GetWidth();
        request.height = target_.GetHeight();
    }
    if (!ownSurface_ || ownSurface_->GetWidth() != request.width ||
        ownSurface_->GetHeight() != request.height || ownSurface_->GetFormat() != request.format) {
        const Status status =
            CreateCopySurface(tools_.environment.device, ownSurface_, request, SurfaceRequest::kFixedHeap);
        if (status != Status::Ok) return status;
    }
    const Status status = CopyTo(*ownSurface_);
    isCopied_ = status == Status::Ok;
    return status;
}

/// Draws the target's picture into `surface`, converted and scaled as the application has requested.
Status IntermediateTargets::Picture::CopyTo(VideoSurface& surface) const {
    // The size of what is copied. If the height is scaled, leave out rows that viewers shouldn't see.
    const bool isHeightScaled = !request_.HasTargetSize() && surface.GetHeight() != target_.GetHeight();
    const uint32_t width = target_.GetWidth();
    const uint32_t height = isHeightScaled ? VisibleRows(target_.GetHeight()) : target_.GetHeight();
    const bool isShrunk = width > surface.GetWidth() || height > surface.GetHeight();
    const bool canFilter = !isShrunk || tools_.environment.caps.Has(DecodeFeature::FilteredCopy);
    BlitOptions options;
    options.fourTaps = request_.IsFiltered() && canFilter;
    options.usesVpScalePass = options.fourTaps && isShrunk;

    // Graphics writes the copy. To have it wait for the decode engine, end that engine's access (`Renew`).
    const auto graphics = tools_.environment.device.MainWriter();
    const CommandLossWatch watch;
    tools_.EngineWriter()->Context().EndAccess(SyncSide::VideoEngines, surface);
    graphics->SubmitCommitted();
    // The fields of an interlaced picture have chroma of their own, so convert each field separately. That
    // isn't possible if the picture is scaled.
    const bool isScaled = width != surface.GetWidth() || height != surface.GetHeight();
    const bool packsFields = hasFields_ && !isScaled && surface.GetFormat() == SurfaceFormat::YUY2 &&
                             target_.GetPlane(PlaneRole::TopField);
    // Ignore the player's chroma siting: with the same one on both sides, chroma needn't be resampled.
    const ChromaSiting siting = target_.GetChromaSiting();
    for (VideoSurface* const picture : {&target_, &surface}) picture->SetChromaSiting(ChromaSiting::Left);
    const Status status =
        packsFields ? tools_.environment.device.Get<PackedFields>()->Pack(surface, target_)
                    : BlitSurface(surface, target_, WholeRect(surface), RectOf(width, height), options);
    target_.SetChromaSiting(siting);
    graphics->SubmitCommitted();
    return watch.FailIfLost(status);
}

Status IntermediateTargets::Picture::GiveUpSlot(Pool::Slot& slot) {
    slot.owner = nullptr;  // first, so that the slot is free even if saving the copy fails
    if (slot.surface->IsLocked()) {
        ownSurface_ = std::move(slot.surface);
        return Status::Ok;
    }
    isCopied_ = false;
    const SurfaceLock lock(*slot.surface);
    if (lock.Result() != Status::Ok) return lock.Result();
    const std::span<const std::byte> bytes = lock.Bytes();
    savedCopy_.assign(bytes.begin(), bytes.end());
    savedPitch_ = PitchInBytes(*slot.surface);
    isCopied_ = true;
    return Status::Ok;
}

Status IntermediateTargets::Picture::Lock(uint32_t flags, std::byte*& data, uint32_t& pitch) {
    if (isLocked_) return Status::Failed;
    if (!isCopied_) WaitUntilIdle(target_);  // the engine may still write the picture
    constexpr platform::ms kLongestWait{2000};
    constexpr uint32_t kTry = VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
    // Makes the copy if necessary, and locks it, with `moreFlags`, too. Sets `status`, and returns whether
    // that is final: false if the GPU is still making the copy.
    Status status = Status::Busy;
    const auto tryLock = [&](uint32_t moreFlags) {
        const PoolLock lock(pool_.lock());
        status = isCopied_ ? Status::Ok : Copy();
        if (status == Status::Ok) status = LockCopied(flags | moreFlags, data, pitch);
        isLocked_ = status == Status::Ok;
        return status != Status::Busy;
    };
    if (tryLock(VideoSurface::kDoNotWait) || (flags & VideoSurface::kDoNotWait) != 0) return status;
    if (target_.Device().Get<GpuHangWatch>().IsHung(SyncSide::Graphics)) return status;
    // Wait for the GPU by trying again and again, for up to two seconds. `PoolLock` is free between the
    // tries, so other threads can continue. Then make a last try that waits, even though it blocks other
    // threads: if the host has lost the copy, the other tries return `Busy`, and only this one fails.
    if (!platform::WaitUntil([&] { return tryLock(kTry); }, kLongestWait)) tryLock(0);
    return status;
}

/// Locks the copy where it is now: in ordinary memory, or in a surface.
Status IntermediateTargets::Picture::LockCopied(uint32_t flags, std::byte*& data, uint32_t& pitch) {
    if (!savedCopy_.empty()) {
        data = savedCopy_.data();
        pitch = savedPitch_;
        return Status::Ok;
    }
    VideoSurface* const surface = Surface();
    if (!surface) return Status::Failed;
    // Leave out what the flags say about the application's use of the target: `kDiscard` would lose the copy.
    constexpr uint32_t kUses = VideoSurface::kDiscard | VideoSurface::kReadOnly | VideoSurface::kWriteOnly;
    const Status status = target_.Device().Get<GpuHangWatch>().LockUnlessHung(*surface, flags & ~kUses);
    if (status != Status::Ok) return status;
    data = surface->MainPlane()->cpuAddress;
    pitch = PitchInBytes(*surface);
    return Status::Ok;
}

Status IntermediateTargets::Picture::Unlock() {
    const PoolLock lock(pool_.lock());
    if (!std::exchange(isLocked_, false)) {
        Drop();
        return Status::Failed;
    }
    VideoSurface* const surface = Surface();
    const Status status = !savedCopy_.empty() ? Status::Ok : surface ? surface->Unlock() : Status::Failed;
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
    const bool hasOwnSize = !request.HasTargetSize();
    const bool isValidSize = request.width != 0 && request.height != 0 &&
                             std::max(request.width, request.height) <= SurfaceLayoutPolicy::kLargestSide;
    if (hasOwnSize && !isValidSize) return Status::Failed;
    if (!CanWrite(tools_.environment.device, request.format)) return Status::Failed;
    request_ = request;
    if (hasOwnSize && IsShared()) {
        if (const Status status = CreatePool(); status != Status::Ok) return status;
        pitch = PitchInBytes(*pool_->slots[0].surface);
    } else if (hasOwnSize) {
        // There are no copies yet: make a surface like theirs to find out its pitch.
        OwnedSurface example;
        const Status status = CreateCopySurface(tools_.environment.device, example, request, /*flags=*/0);
        if (status != Status::Ok) return status;
        pitch = PitchInBytes(*example);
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
    if (!isActive_ || !request_.HasTargetSize() || !pool_) return Status::Ok;
    const PoolLock lock(pool_);
    Status status = Status::Ok;
    for (Pool::Slot& slot : pool_->slots) {  // pictures keep their copies, but not in the pool
        if (slot.owner && status == Status::Ok) status = slot.owner->GiveUpSlot(slot);
    }
    request_.width = width;
    request_.height = height;
    if (status == Status::Ok) status = pool_->Fill(request_);
    if (status != Status::Ok) ReleasePool();  // `Renew` makes a new one
    return status;
}

void IntermediateTargets::Release() {
    isActive_ = false;
    request_ = {};
    ReleasePool();
}

/// Releases the pool, but leaves surfaces that the CPU has locked to their pictures.
void IntermediateTargets::ReleasePool() {
    if (!pool_) return;
    const PoolLock lock(pool_);
    for (Pool::Slot& slot : pool_->slots) {
        if (slot.owner && slot.surface->IsLocked()) slot.owner->GiveUpSlot(slot);
    }
    pool_.reset();
}

Status IntermediateTargets::Renew(VideoSurface& target, bool hasFields) {
    // If copies have the size of their targets, the pool is made for the first target.
    if (IsShared() && !pool_) {
        request_.width = target.GetWidth();
        request_.height = target.GetHeight();
        if (const Status status = CreatePool(); status != Status::Ok) return status;
    }
    // Only this class gives targets a `CpuPicture`.
    auto* picture = static_cast<Picture*>(target.GetCpuPicture());
    if (!picture) {
        target.ReportToHost();  // from now on, the surface has a picture of its own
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

}  // namespace mmd
