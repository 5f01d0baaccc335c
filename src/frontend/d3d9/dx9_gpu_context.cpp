#include "frontend/d3d9/dx9_gpu_context.h"

#include <algorithm>
#include <mutex>
#include <new>
#include <utility>

#include "frontend/d3d9/dx9_surface.h"
#include "gpu/packet_names.h"
#include "mmd/driver_codes.h"
#include "mmd/guid.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "module/process_state.h"
#include "power/context_clocks.h"
#include "services/escape_block.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// The start of a job tag: data about a job for the kernel-mode driver's log.
struct JobTagHead {
    uint32_t size = 0;
    Guid type{};  ///< kind of the tag
    uint16_t reserved20 = 0;
    uint16_t payloadSize = 0;
};
static_assert(sizeof(JobTagHead) == 24 && offsetof(JobTagHead, payloadSize) == 22);

/// The block of an escape with a job tag: the head, the payload, and three bytes that stay 0.
template <uint16_t kPayloadSize, size_t kSize = sizeof(JobTagHead) + kPayloadSize + 3>
class JobTag : public EscapeBlock<kSize> {
public:
    static constexpr size_t kPayload = sizeof(JobTagHead);  ///< offset of the payload

    explicit JobTag(const Guid& type) {
        this->Put(0, JobTagHead{.size = kSize, .type = type, .payloadSize = kPayloadSize});
    }
};
// Kinds of tags, as the driver knows them.
constexpr Guid kPassTags{0x5B1D2F6E, 0x81C4, 0x4E0B, {0x9A, 0x37, 0x6C, 0xD2, 0x15, 0xF8, 0x40, 0xB3}};
constexpr Guid kSubmissionTag{0xC07A94D1, 0x3E52, 0x47F6, {0xB5, 0x0C, 0x29, 0x8E, 0x71, 0xDA, 0x63, 0x1F}};

/// Asks the host where a context's commands lie, and whether it hangs. Empty if the host doesn't answer. GPU
/// programs can't run without the addresses, so the host is asked again if only the first try fails.
std::optional<HostContextInfo> QueryContext(HostHandle device, HostHandle context) {
    constexpr uint32_t kQuery = 1;
    const auto query = Host().HostQueryContextInfo;
    const HostContextQuery input{.context = context};
    HostContextInfo info;
    const auto ask = [&] { return query(device, kQuery, &input, sizeof(input), &info, sizeof(info)) != 0; };
    if (!query || !(ask() || ask())) return {};
    return info;
}

}  // namespace

/// Returns whether the host's context for an engine needs a power state: `Plain` ones need none, `Encoder`
/// ones get that of the caller, and for `RequestsPowerState` ones the library requests one. `None`: there is
/// no such context, as graphics uses the device's own, and Direct3D 9 hosts don't know the other three
/// engines.
HostGpuContext::ContextForm Dx9GpuContext::FormOf(EngineKind kind) {
    switch (kind) {
        case EngineKind::Graphics:
        case EngineKind::DisplayEncode:
        case EngineKind::Encode11:
        case EngineKind::Register: return ContextForm::None;
        case EngineKind::Unused2:
        case EngineKind::Unused3:
        case EngineKind::Unused7: return ContextForm::Plain;
        case EngineKind::FirstEncode:
        case EngineKind::FastFirstEncode:
        case EngineKind::OldDisplayEncode:
        case EngineKind::Encode10: return ContextForm::Encoder;
        default: return ContextForm::RequestsPowerState;
    }
}

Dx9GpuContext::~Dx9GpuContext() { DestroyContext(); }

uint32_t Dx9GpuContext::HostEngine() const { return InfoOf(device_).GetHostEngine(kind_); }

/// Whether a use of the context needs a stream, which is a fence of its own. The first use of a JPEG engine
/// doesn't: it has the fence of the context.
bool Dx9GpuContext::NeedsFence(bool isFirstUse) const { return !(isFirstUse && IsJpeg()); }

/// Makes the host's context for the engine. Older hosts can only make those without a power state.
HostHandle Dx9GpuContext::MakeContext(const EngineRequest&, uint32_t flags) {
    // Engines that the host doesn't list have the number of graphics, and get no context.
    constexpr uint32_t kGraphics = 0;
    if (HostEngine() == kGraphics) return 0;
    const HostCallbacks& host = Host();
    if (host.HostCreateContextEx) {
        const HostContextRequest input{.flags = flags, .engine = HostEngine()};
        HostCreatedObject output;
        return host.HostCreateContextEx(device_.HostDevice(), &input, &output) == 0 ? output.handle : 0;
    }
    const bool hasOlderForm = form_ == ContextForm::Plain && host.HostCreateContext;
    return hasOlderForm ? host.HostCreateContext(device_.HostDevice(), HostEngine(), 0) : 0;
}

void Dx9GpuContext::EndContext() {
    const auto destroy = Host().HostDestroyContext;
    if (!destroy) return;
    if (destroy(device_.HostDevice(), context_) == kHostCallNotImplemented)
        TraceFailure(TraceCategory::Commands);
    context_ = 0;
    DropBuffer();
}

void Dx9GpuContext::OnContextMade() { RequestContextClocks(device_, kind_, ClockRules::Dx9); }

bool Dx9GpuContext::MakeFence(uint32_t value, uint32_t flags, HostHandle& syncObject) {
    const auto create = Host().HostCreateSyncObject;
    const HostSyncObjectRequest input{.flags = flags, .engine = HostEngine(), .value = value};
    HostCreatedObject output;
    if (!create || create(device_.HostDevice(), &input, &output) != 0) return false;
    syncObject = output.handle;
    return true;
}

void Dx9GpuContext::EndFence(HostHandle syncObject) {
    if (const auto destroy = Host().HostDestroySyncObject) destroy(device_.HostDevice(), syncObject);
}

bool Dx9GpuContext::IsContextHealthy() {
    const auto info = QueryContext(device_.HostDevice(), context_);
    if (!info || info->hung == 0) return true;
    TraceFailure(TraceCategory::Commands);
    return false;
}

/// Gets a command buffer from the host, and its addresses. Fails if the host has none.
Status Dx9GpuContext::AcquireBuffer(uint32_t dwords, uint32_t allocations) try {
    const auto acquire = Host().HostAcquireCommandBuffer;
    buffer_ = nullptr;
    pending_ = committed_ = 0;
    if (kind_ == EngineKind::Graphics) {
        // Reserve the memory now: `AddAllocation` and `ReleaseBuffer` can't report that it has run out.
        named_.reserve(named_.size() + allocations);
        syncInUse_.reserve(named_.capacity());
    }
    if (acquire && HasContext())
        buffer_ = static_cast<uint32_t*>(acquire(device_.HostDevice(), context_, dwords, allocations));
    if (!buffer_) {
        TraceFailure(TraceCategory::Commands);
        return Status::Failed;
    }
    capacity_ = Room();
    // CPU and GPU address must be from the same answer, or they may belong to different buffers.
    const HostContextInfo info = QueryContext(device_.HostDevice(), context_).value_or(HostContextInfo{});
    streamStart_ = info.streamStart;
    streamAddress_ = info.streamAddress;
    return Status::Ok;
} catch (const std::bad_alloc&) {
    TraceFailure(TraceCategory::Commands);
    return Status::OutOfMemory;
}

void Dx9GpuContext::Commit() {
    if (!buffer_) return;
    const auto commit = Host().HostCommitCommandBuffer;
    if (!commit) {
        TraceFailure(TraceCategory::Commands);
        DropBuffer();  // nothing will run
        return;
    }
    commit(device_.HostDevice(), context_, pending_);
    committed_ += pending_;
    pending_ = 0;
    // `ReleaseBuffer` asks the host to run these commands, and for graphics has a second request follow.
    hasCommitted_ = kind_ == EngineKind::Graphics;
}

/// Has the host run the committed commands, while graphics has access to the shared surfaces they reference.
bool Dx9GpuContext::ReleaseBuffer() {
    DropBuffer();
    if (!HasContext()) return true;
    const auto release = Host().HostReleaseCommandBuffer;
    FindShared();
    for (const auto& objects : syncInUse_) objects->BeginAccess(SyncSide::Graphics, context_);
    if (release) release(device_.HostDevice(), context_);
    for (const auto& objects : syncInUse_) objects->EndAccess(SyncSide::Graphics, context_);
    syncInUse_.clear();
    // The host doesn't say whether it has run the commands, and may have ignored the request.
    // `SubmitPendingWork`, which runs before a surface is released, repeats it while `committed_` isn't 0: 1
    // is no count here, but asks for that. There is no third request, as a host that ignores two would never
    // show a frame.
    committed_ = std::exchange(hasCommitted_, false) ? 1 : 0;
    return release != nullptr;
}

uint32_t Dx9GpuContext::Room() {
    const auto getSize = Host().HostGetCommandBufferSize;
    return getSize ? getSize(device_.HostDevice(), context_) : 0;
}

/// Tells the host in which allocation an address in the next commands lies.
void Dx9GpuContext::AddAllocation(const Relocation& relocation) {
    if (!buffer_) {
        TraceFailure(TraceCategory::Commands);
        return;
    }
    if (kind_ == EngineKind::Graphics && (named_.empty() || named_.back() != relocation.allocation))
        named_.push_back(relocation.allocation);
    const bool wantsLowHalfOnly = relocation.highKind == 0;
    if (wantsLowHalfOnly ? ReportHalf(relocation, /*flags=*/0) : ReportBothHalves(relocation)) return;
    DropBuffer();  // the GPU would read or write at a wrong address
    TraceFailure(TraceCategory::Commands);
}

/// Reports both halves of a GPU address, with one callback or two. Returns false if the host refuses.
bool Dx9GpuContext::ReportBothHalves(const Relocation& relocation) const {
    const auto nameBoth = Host().HostAddAllocationRefEx2;
    if (!nameBoth) {
        // The oldest hosts only take the low half, and find the other one themselves.
        if (!Host().HostAddAllocationRefEx) return ReportHalf(relocation, 0);
        const Relocation high{.allocation = relocation.allocation,
                              .lowValue = relocation.highValue,
                              .lowKind = relocation.highKind,
                              .lowDword = relocation.highDword,
                              .lastValue = relocation.lastValue};
        const bool isLowKnown = ReportHalf(relocation, HostAllocationRef::kFirstHalf);
        return ReportHalf(high, 0) && isLowKnown;
    }
    const HostAllocationRef64 reference{.context = GetContext(),
                                        .position = NextDword(),
                                        .allocation = relocation.allocation,
                                        .lowValue = relocation.lowValue,
                                        .lowKind = relocation.lowKind,
                                        .lowDword = relocation.lowDword,
                                        .highValue = relocation.highValue,
                                        .highKind = relocation.highKind,
                                        .highDword = relocation.highDword,
                                        .lastValue = relocation.lastValue};
    return nameBoth(device_.HostDevice(), &reference) != 0;
}

/// Reports the half of an address that the `low` fields of `half` describe, with the host's newest callback.
bool Dx9GpuContext::ReportHalf(const Relocation& half, uint32_t flags) const {
    const HostCallbacks& host = Host();
    const HostHandle device = device_.HostDevice();
    if (!host.HostAddAllocationRefEx)
        return host.HostAddAllocationRef &&
               host.HostAddAllocationRef(device, context_, NextDword(), half.allocation, half.lowValue,
                                         half.lowKind, half.lastValue, half.lowDword) != 0;
    const HostAllocationRef reference{.context = GetContext(),
                                      .position = NextDword(),
                                      .allocation = half.allocation,
                                      .value = half.lowValue,
                                      .kind = half.lowKind,
                                      .lastValue = half.lastValue,
                                      .dword = half.lowDword,
                                      .flags = flags};
    return host.HostAddAllocationRefEx(device, &reference) != 0;
}

/// References no memory: the host recognises a marker by the two kinds, and signals it when the engine gets
/// here.
void Dx9GpuContext::AddMarker(uint32_t value) {
    AddAllocation({.lowValue = value, .lowKind = field::kMarker, .highKind = field::kResident});
}

std::shared_ptr<SyncObjects> Dx9GpuContext::Share(HostHandle allocation) const {
    const std::scoped_lock lock(sharedLock_);
    std::erase_if(shared_, [](const auto& entry) { return entry.second.expired(); });
    std::weak_ptr<SyncObjects>& known = shared_[allocation];
    auto objects = known.lock();
    if (objects) return objects;
    objects = SyncObjects::Create(device_.HostDevice());
    known = objects;
    // Graphics may have used the allocation before, so others wait for its commands so far.
    if (objects) objects->EndAccess(SyncSide::Graphics, context_);
    return objects;
}

/// Finds the synchronisation objects of all allocations that the next commands reference.
void Dx9GpuContext::FindShared() {
    const std::scoped_lock lock(sharedLock_);
    for (const HostHandle allocation : shared_.empty() ? std::span<HostHandle>() : std::span(named_)) {
        const auto known = shared_.find(allocation);
        auto objects = known == shared_.end() ? nullptr : known->second.lock();
        if (objects && std::ranges::find(syncInUse_, objects) == syncInUse_.end())
            syncInUse_.push_back(std::move(objects));
    }
    named_.clear();
}

Status Dx9GpuContext::MakeResident(std::span<VideoSurface* const> surfaces, const VideoSurface*) {
    if (kind_ == EngineKind::Graphics || !Host().HostCreateObject) return Status::Ok;
    const auto isReady = [](VideoSurface* surface) { return surface->PrepareSync() == Status::Ok; };
    return std::ranges::all_of(surfaces, isReady) ? Status::Ok : Status::OutOfMemory;
}

void Dx9GpuContext::BeginAccess(SyncSide side, VideoSurface& surface) {
    if (const auto objects = static_cast<Dx9VideoSurface&>(surface).GetSyncObjects())
        objects->BeginAccess(side, context_);
}

void Dx9GpuContext::EndAccess(SyncSide side, VideoSurface& surface) {
    if (const auto objects = static_cast<Dx9VideoSurface&>(surface).GetSyncObjects())
        objects->EndAccess(side, context_);
}

/// Sends hints about this engine's next work, by which its clocks are chosen: a value for each bit of `mask`.
bool Dx9GpuContext::SendEngineValues(const uint32_t* values, uint32_t mask) {
    const auto send = Host().HostSendEngineValues;
    const HostEngineValues record{.context = context_, .values = values, .mask = mask};
    if (send) send(device_.HostDevice(), &record);
    return send != nullptr;
}

EscapeOptions Dx9GpuContext::NameEngine() const { return {.word = HostEngine()}; }

EscapeOptions Dx9GpuContext::NameStream(HostHandle syncObject) const {
    EscapeOptions options = NameEngine();
    if (IsTracked()) options.longWord = syncObject;  // else the driver has made the fence itself
    return options;
}

/// Reports what the submission did, for the driver's log: `tags` has a bit for each `pass_tag`.
void Dx9GpuContext::SendPassTags(uint64_t tags) {
    if (!SettingsOf(device_).IsOn(Setting::JobTagging)) return;
    constexpr size_t kEngine = 0, kTags = 16;  // offsets in the payload, whose other bytes stay 0
    JobTag</*kPayloadSize=*/40> tag(kPassTags);
    tag.Put(tag.kPayload + kEngine, HostEngine());
    tag.Put(tag.kPayload + kTags, tags);
    device_.Escape(driver_escape::kJobTag, tag.Bytes(), {});
}

/// Reports data about a submission of graphics, for the driver's log.
void Dx9GpuContext::SendSubmissionTag(SubmissionTag& submission) {
    if (kind_ != EngineKind::Graphics || !SettingsOf(device_).IsOn(Setting::JobTagging)) return;
    const auto words = std::span(submission.words).first<8>();
    if (std::ranges::all_of(words, [](uint32_t word) { return word == 0; })) return;
    JobTag<sizeof(submission)> tag(kSubmissionTag);
    tag.Put(tag.kPayload, submission);
    device_.Escape(driver_escape::kJobTag, tag.Bytes(), {});
    // The words have a bit for each shader that the submission uses. Three are cleared here, and all of them
    // by `CommandWriter` after this call.
    words[0] = words[2] = words[3] = 0;
}

}  // namespace mmd
