#include "frontend/d3d9/dx9_surface.h"

#include <algorithm>
#include <mutex>
#include <new>

#include "decode/decode_caps.h"
#include "frontend/d3d9/allocation_desc.h"
#include "frontend/d3d9/display_plane.h"
#include "frontend/d3d9/dx9_gpu_context.h"
#include "frontend/d3d9/dx9_overlay.h"
#include "frontend/host_result.h"
#include "gpu/command_scope.h"
#include "gpu/heap_type_module.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_layout_policy.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "module/process_state.h"
#include "services/settings.h"
#include "services/traced.h"

namespace mmd {
namespace {

/// Flags of `HostAllocationRecord`: what the library says about a surface's memory.
enum HostAllocationFlags : uint32_t {
    kNoOverlay = 0x1,  ///< the host sets it; removed for surfaces of overlays
    kIsBuffer = 0x10,
    kHasHeaps = 0x40,    ///< `heaps` is the library's choice
    kHasLayout = 0x120,  ///< `layoutSize` and `layoutAlignment` are valid; only the host knows why two bits
    kPhysicalAccess = 0x800,
};

constexpr uint32_t kAbgr2101010 = 31;  // Direct3D 9 format number
/// What memory each of the host's pools is (`HostCreateArguments::Pool`). There is no pool 0.
constexpr HeapType kHeapOfPool[] = {HeapType::HostsChoice, HeapType::System, HeapType::Video,
                                    HeapType::Video,       HeapType::Upload, HeapType::HostsChoice};

/// Whether the pool exists, and suits the surface: GPU programs can't write to system memory.
bool IsValid(const HostCreateArguments& arguments) {
    constexpr uint32_t kSystemPool = 1;
    constexpr uint32_t kProcessorTarget = 1 << 23;  // video processors draw onto the surface
    if (arguments.pool == 0 || arguments.pool >= std::size(kHeapOfPool)) return false;
    return arguments.pool != kSystemPool || (arguments.flags & kProcessorTarget) == 0;
}

/// Asks the host about a surface. Returns `answer` as it was given if the host doesn't know.
template <typename Answer>
Answer QueryHost(const GpuDevice& device, HostHandle resource, uint32_t subresource, HostSurfaceQuery query,
                 Answer answer = {}) {
    if (const auto ask = Host().HostQueryAllocationInfo)
        ask(device.HostDevice(), resource, subresource, static_cast<uint32_t>(query), &answer);
    return answer;
}

/// Finds the surface for a host's entry. Null if the host passes no device, which the entry needs as well.
VideoSurface* FindOn(const GpuDevice* device, Ticket ticket) {
    return device ? Find<VideoSurface>(ticket) : nullptr;
}

}  // namespace

template <typename Answer>
Answer Dx9VideoSurface::Query(HostSurfaceQuery query) const {
    return QueryHost<Answer>(device_, resource_, subresource_, query);
}

/// Makes the library's half of a surface, and says in `allocation` what memory it needs.
Ticket Dx9VideoSurface::Create(GpuDevice* device, const HostCreateArguments* arguments, uint32_t subresource,
                               HostAllocationRecord* allocation) try {
    if (!device || !arguments || !allocation || !IsValid(*arguments)) {
        TraceFailure(TraceCategory::Surfaces);
        return Ticket::None;
    }
    auto surface = std::make_unique<Dx9VideoSurface>(*device, *arguments, subresource, *allocation);
    allocation->format = arguments->format;
    const bool isOfApplication = arguments->resource != 0;  // else of the library, which has chosen the heaps
    if (arguments->flags & HostCreateArguments::kDecodeTarget && isOfApplication &&
        IsNv12OrP010(surface->format_)) {
        const HeapType heapType = DecodeCapsOf(*device).Heaps().target;
        const HeapPreference preference = HeapTypeModule(*device).GetHeapPreference(heapType);
        allocation->flags |= kHasHeaps;
        allocation->heapCount = preference.count;
        allocation->heaps = preference.heaps;
    }
    if (arguments->flags & HostCreateArguments::kOverlay && isOfApplication) {
        allocation->flags &= ~uint32_t{kNoOverlay};
        if (!surface->UseOverlayPlane()) return TraceRefusal(TraceCategory::Surfaces, Ticket::None);
    }
    if (surface->needsPhysicalAccess_) allocation->flags |= kPhysicalAccess;
    // On some GPUs the library may lay out decode targets itself, in a way that suits the decode engine.
    if (surface->format_ == SurfaceFormat::NV12 && device->Get<SurfaceLayoutPolicy>().LaysOutTargets()) {
        surface->allowsOwnLayout_ = surface->AskForLayoutMemory(*allocation);
        if (!surface->allowsOwnLayout_) TraceFailure(TraceCategory::Surfaces);
    }
    // The host has no plain buffers, so a decoder's input buffer becomes a linear picture.
    if (arguments->flags & HostCreateArguments::kCompressedBuffer) {
        allocation->flags |= kIsBuffer;
        allocation->format = SurfaceFormatToD3dFormat(SurfaceFormat::XRGB8888);
        allocation->swizzle = 0;
    }
    return device->Hosted().Add(std::move(surface));
} catch (const std::bad_alloc&) {
    TraceFailure(TraceCategory::Surfaces);
    return Ticket::None;
}

/// Makes the plane's surfaces now, so that there is memory for them when the application shows this one.
/// Returns false if there is none, or if the plane has surfaces of another format.
bool Dx9VideoSurface::UseOverlayPlane() {
    // This hides an overlay that was given up, whose surfaces may have another format.
    Dx9Overlay::IsPlaneFree(device_);
    usesOverlayPlane_ = device_.Get<DisplayPlane>()->CreateForHost(format_) == Status::Ok;
    return usesOverlayPlane_;
}

/// Has the host allocate memory for any layout of a decode target. False if layouts can't be computed.
bool Dx9VideoSurface::AskForLayoutMemory(HostAllocationRecord& allocation) const {
    uint32_t alignment = 0;
    uint32_t size = 0;
    for (const SurfaceFormat format : {SurfaceFormat::NV12Stacked, SurfaceFormat::NV12Tiled}) {
        TargetLayout layout;
        const Status status =
            device_.Get<SurfaceLayoutPolicy>().ComputeNv12Layout(width_, height_, format, layout);
        if (status != Status::Ok) return false;
        alignment = std::max(alignment, layout.alignment);
        size = std::max(size, layout.size);
    }
    allocation.flags |= kHasLayout;
    allocation.layoutAlignment = alignment;
    allocation.layoutSize = size;
    return true;
}

void Dx9VideoSurface::Destroy(GpuDevice* device, Ticket ticket) {
    if (!device) return;
    EndSurface(HostedObjects::Take<VideoSurface>(ticket));
}

/// Gives an application access to a surface that the host can't map itself: a copy for the CPU.
uint32_t Dx9VideoSurface::LockByHost(GpuDevice* device, Ticket ticket, HostLockArguments* lock) try {
    VideoSurface* const surface = FindOn(device, ticket);
    if (!surface || !lock) return host_result::kFailed;
    uint32_t flags = 0;
    if (lock->flags & HostLockArguments::kDiscard) flags |= kDiscard;
    if (lock->flags & HostLockArguments::kDoNotWait) flags |= kDoNotWait;
    if (lock->flags & HostLockArguments::kReadOnly) flags |= kReadOnly;
    if (lock->flags & HostLockArguments::kWriteOnly) flags |= kWriteOnly;
    std::byte* data = nullptr;
    if (surface->LockCopy(flags, data, lock->pitch) != Status::Ok) return host_result::kFailed;
    lock->data = data;
    return 0;
} catch (const std::bad_alloc&) {
    return host_result::kFailed;
}

/// Ends that access, and copies back what the application has written.
uint32_t Dx9VideoSurface::UnlockByHost(GpuDevice* device, Ticket ticket, const void* unlock) try {
    VideoSurface* const surface = FindOn(device, ticket);
    if (!surface || !unlock || !surface->IsCopyLocked()) return 0;
    // If what the application has written couldn't be copied back, only this result tells it.
    return host_result::From(surface->UnlockCopy(), host_result::kFailed);
} catch (const std::bad_alloc&) {
    return host_result::kFailed;
}

void Dx9VideoSurface::SetSize(GpuDevice* device, Ticket ticket, uint64_t size) {
    if (VideoSurface* const surface = FindOn(device, ticket)) surface->SetAccountedSize(size);
}

Dx9VideoSurface* Dx9VideoSurface::Find(GpuDevice& device, HostHandle resource, uint32_t subresource) {
    if (resource == 0) return nullptr;
    const auto ticket = QueryHost<Ticket>(device, resource, subresource, HostSurfaceQuery::LibrarySurface);
    auto* const surface = mmd::Find<Dx9VideoSurface>(ticket);
    return surface && &surface->Device() == &device ? surface : nullptr;
}

/// The surface, or the one that stands in for it, with its planes set up; null if that fails.
Dx9VideoSurface* Dx9VideoSurface::FindForCpu(GpuDevice& device, HostHandle resource, uint32_t subresource) {
    Dx9VideoSurface* surface = Find(device, resource, subresource);
    if (surface && surface->linked_) surface = surface->linked_.Get();
    return surface && surface->SetupAllocation() == Status::Ok ? surface : nullptr;
}

Dx9VideoSurface* Dx9VideoSurface::FindForGpu(GpuDevice& device, HostHandle resource, uint32_t subresource) {
    Dx9VideoSurface* const surface = FindForCpu(device, resource, subresource);
    return surface && surface->HasAddress() ? surface : nullptr;
}

Dx9VideoSurface::Dx9VideoSurface(GpuDevice& device, const HostCreateArguments& arguments,
                                 uint32_t subresource, const HostAllocationRecord& allocation)
    : VideoSurface(device, allocation.width, allocation.height, SurfaceFormatFromD3dFormat(arguments.format)),
      resource_(allocation.resource),
      subresource_(subresource),
      hasAddress_(kHeapOfPool[arguments.pool] != HeapType::System),
      hostFormat_(format_) {
    constexpr uint32_t kDecodes = HostCreateArguments::kDecodeTarget | HostCreateArguments::kCompressedBuffer;
    const Settings& settings = SettingsOf(device);
    decodes_ = arguments.flags & kDecodes;
    shared_ = arguments.resource != 0;  // it belongs to an application's resource, not to the library
    tenBitsBeginWithRed_ = arguments.format == kAbgr2101010;
    heapType_ = kHeapOfPool[arguments.pool];
    // Video in these formats may be read by encode engines, some of which need memory with physical access.
    needsPhysicalAccess_ =
        IsNv12Yuy2OrP010(format_) || settings.GetValue(Setting::ForceVidMemAccessedPhysically) == 1;
}

Dx9VideoSurface::~Dx9VideoSurface() {
    if (usesOverlayPlane_) device_.Get<DisplayPlane>()->Release();
    // An application may end a surface while its compute commands still have it mapped.
    if (locked_) Dx9VideoSurface::Unlock();
    ReleaseAllocation();
}

/// The host makes the library's own `X8` and `XX88` surfaces in a 32-bit format, which the library changes
/// afterwards. Surfaces of applications keep the host's format, in which a pixel is one element.
uint32_t Dx9VideoSurface::ElementsInHostPixel() const {
    return format_ == hostFormat_ ? 1 : mmd::ElementsInHostPixel(format_);
}

/// Asks the host where the surface's memory lies and how it is laid out. Returns false if it doesn't answer.
/// Linear memory only needs an address, a pitch and a number of rows. Tiled memory also needs the values that
/// describe its tiles (`TileSwizzle`, `LayoutWordA` and `B`). Memory that the library lays out itself
/// (`hasOwnLayout_`) needs these as well, but keeps its pitch and rows.
bool Dx9VideoSurface::AskForLayout(AllocationLayout& layout) {
    const bool hasSwizzleModes = InfoOf(device_).Hardware().hasSwizzleModes;
    // If the host doesn't know an answer, it leaves the value as it is. 0 would be a valid answer, and tiled
    // memory would be taken for linear.
    constexpr uint32_t kNoAnswer = 0xFFFFFFFE;
    bool isAnswered = true;
    const auto ask = [&](HostSurfaceQuery query) {
        const uint32_t answer = QueryHost(device_, resource_, subresource_, query, kNoAnswer);
        isAnswered &= answer != kNoAnswer;
        return answer != kNoAnswer ? answer : 0;
    };
    layout.allocation = AskForAllocation();
    if (layout.allocation == 0) return false;
    if (!hasOwnLayout_) {
        layout.pitch = Query<uint32_t>(HostSurfaceQuery::Pitch);
        layout.height = Query<uint32_t>(HostSurfaceQuery::Rows);
        if (layout.pitch == 0 || layout.height == 0) return false;
        const uint32_t mode =
            ask(hasSwizzleModes ? HostSurfaceQuery::SwizzleMode : HostSurfaceQuery::TileMode);
        if (hasSwizzleModes && mode < kNoSwizzleMode) layout.swizzleMode = mode;
        if (!hasSwizzleModes && mode < kNoTileMode) layout.tileMode = mode;
        if (!isAnswered) return false;
    }
    if (hasAddress_) {
        layout.gpuAddress = Query<uint64_t>(
            Host().queriesExtendedAddresses ? HostSurfaceQuery::ExtendedAddress : HostSurfaceQuery::Address);
        if (layout.gpuAddress == 0) return false;  // engines would take it for an address
        layout.tileSwizzle = ask(HostSurfaceQuery::TileSwizzle);
        if (!hasSwizzleModes) {
            layout.layoutWordA = ask(HostSurfaceQuery::LayoutWordA);
            layout.layoutWordB = ask(HostSurfaceQuery::LayoutWordB);
        }
    }
    const bool isLinear = !hasOwnLayout_ && layout.tileMode == 0 && layout.swizzleMode == 0;
    return isAnswered || isLinear;
}

/// Makes the descriptors of the surface's planes, if the host has moved its memory or laid it out anew.
Status Dx9VideoSurface::SetupAllocation() {
    const std::scoped_lock turn(layoutLock_);
    if (width_ == 0 || height_ == 0) return Status::Failed;
    AllocationLayout layout = hasOwnLayout_ ? layout_ : AllocationLayout{};
    if (!AskForLayout(layout)) return Status::Failed;
    // `Rows` includes chroma, which has half as many rows as luma: two thirds of all rows are luma.
    if (format_ == SurfaceFormat::NV12 || format_ == SurfaceFormat::P010)
        layout.chromaOffset = uint64_t{layout.pitch} * layout.height * 2 / 3;
    // Keep planes whose memory hasn't moved: other threads may be using them.
    if (MainPlane() && laidOutAs_ == format_ && layout == layout_) {
        // The CPU can't read a layout of the library's own, but a decoder may have cleared the flag. It is
        // only written if it changes, as other threads may be reading it.
        if (hasOwnLayout_ && !needsCpuCopy_) needsCpuCopy_ = true;
        return Status::Ok;
    }
    const Status status = BuildPlanes(layout);
    if (status != Status::Ok) TraceFailure(TraceCategory::Surfaces);
    layout_ = layout;
    laidOutAs_ = status == Status::Ok ? format_ : SurfaceFormat::Invalid;
    return status;
}

/// Asks the host again, in case the memory has moved.
Status Dx9VideoSurface::RefreshAllocation() {
    {
        const std::scoped_lock turn(layoutLock_);
        if (laidOutAs_ != format_) return Status::Ok;  // after `SetFormat`, callers set the planes up anyway
    }
    return SetupAllocation();
}

uint32_t Dx9VideoSurface::GetTileMode(uint32_t hostMode) const {
    if (InfoOf(device_).Hardware().hasSwizzleModes) return kNoTileMode;
    return hostMode < kNoTileMode ? hostMode : 0;
}

/// Gives the CPU access to the surface. `flags` are those of `VideoSurface`.
Status Dx9VideoSurface::Lock(uint32_t flags) {
    const auto lock = Host().HostLockAllocation;
    // Not `Busy`: callers would repeat the lock forever.
    if (!lock || !lockable_ || locked_) return Status::Failed;
    if ((flags & kDoNotFlush) == 0) device_.MainWriter()->SubmitCommitted();

    auto* const data = static_cast<std::byte*>(
        lock(device_.HostDevice(), resource_, subresource_, flags & (kDiscard | kDoNotWait), 0));
    if (!data) return flags & kDoNotWait ? Status::Busy : Status::Failed;
    locked_ = true;
    // The host may have replaced discarded memory by other memory.
    if (flags & kDiscard) {
        if (const Status status = SetupAllocation(); status != Status::Ok) {
            Unlock();
            return status;
        }
    }
    SetPlaneCpuAddresses(data);
    return Status::Ok;
}

Status Dx9VideoSurface::Unlock(uint32_t hostFlags) {
    if (!locked_) return Status::Failed;
    if (const auto unlock = Host().HostUnlockAllocation)
        unlock(device_.HostDevice(), resource_, subresource_, hostFlags);
    ClearPlaneCpuAddresses();
    locked_ = false;
    return Status::Ok;
}

std::shared_ptr<SyncObjects> Dx9VideoSurface::GetSyncObjects() const {
    const std::scoped_lock turn(layoutLock_);
    return syncObjects_;
}

/// Makes the synchronisation objects, which graphics then also uses.
Status Dx9VideoSurface::PrepareSync() try {
    const std::scoped_lock turn(layoutLock_);
    if (syncObjects_) return Status::Ok;
    const HostHandle allocation = AskForAllocation();
    if (allocation == 0) return Status::Failed;
    syncObjects_ =
        static_cast<const Dx9GpuContext&>(*device_.GetContext(EngineKind::Graphics)).Share(allocation);
    return syncObjects_ ? Status::Ok : Status::Failed;
} catch (const std::bad_alloc&) {
    return Status::OutOfMemory;
}

HostHandle Dx9VideoSurface::AskForAllocation() {
    if (allocation_ == 0) allocation_ = Query<HostHandle>(HostSurfaceQuery::Allocation);
    return allocation_;
}

void Dx9VideoSurface::SetProperty(const HostAllocationProperty& property) {
    if (const auto set = Host().HostSetAllocationProperty)
        set(device_.HostDevice(), resource_, subresource_, &property);
}

/// Called when the library has written the surface. The host may have another surface stand in for this one
/// (`RedirectTo`): `kPlain` ends that, as there is a picture of its own now.
void Dx9VideoSurface::ReportToHost() {
    VideoSurface::ReportToHost();
    SetProperty({.kind = HostAllocationProperty::kPlain});
}

void Dx9VideoSurface::RedirectTo(Dx9VideoSurface* other) {
    linked_ = other;
    HostAllocationProperty property{.kind = HostAllocationProperty::kLink};
    if (other) {
        property.resource = other->resource_;
        property.subresource = other->subresource_;
    }
    SetProperty(property);
}

void Dx9VideoSurface::SetColorConversion(const HostColorConversion* conversion) {
    if (const auto set = Host().HostSetColorConversion)
        set(device_.HostDevice(), resource_, subresource_, conversion);
}

/// Tells the host that the GPU is going to read or write the surface.
void Dx9VideoSurface::AnnounceUse(uint32_t uses) {
    if (const auto announce = Host().HostLockAllocationEx) {
        const HostAccessRecord access{
            .resource = resource_, .subresource = subresource_, .flags = uses & (kReadUse | kWriteUse)};
        // The host writes an answer that the library doesn't need.
        std::array<uint64_t, 16> answer{};
        announce(device_.HostDevice(), &access, &answer, &device_);
    }
    VideoSurface::AnnounceUse(uses);
}

uint32_t Dx9VideoSurface::AllocationNumber() const {
    return Query<uint32_t>(HostSurfaceQuery::AllocationNumber);
}

uint32_t Dx9VideoSurface::CachedAllocationNumber() {
    if (allocationNumber_ == 0) allocationNumber_ = AllocationNumber();
    return allocationNumber_;
}

// Nothing in the library asks for these three values, of which only the host knows the meaning.
bool Dx9VideoSurface::IsHostInfo13Set() const { return Query<uint32_t>(HostSurfaceQuery::Word13) == 1; }
uint32_t Dx9VideoSurface::QueryHostInfo14() const { return Query<uint32_t>(HostSurfaceQuery::Word14); }
uint32_t Dx9VideoSurface::QueryHostInfo15() const { return Query<uint32_t>(HostSurfaceQuery::Word15); }

}  // namespace mmd
