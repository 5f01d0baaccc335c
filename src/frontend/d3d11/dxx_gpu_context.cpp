#include "frontend/d3d11/dxx_gpu_context.h"

#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/dxx_surface.h"
#include "gpu/packet_names.h"
#include "module/adapter_info.h"
#include "module/device_services.h"
#include "module/process_state.h"
#include "power/context_clocks.h"
#include "services/trace.h"

namespace mmd {

/// The library makes contexts for all engines (see `EngineKind`) but graphics, which uses the host's own one.
HostGpuContext::ContextForm DxxGpuContext::FormOf(EngineKind kind) {
    using enum EngineKind;
    const auto isOneOf = [kind](auto... kinds) { return (... || (kind == kinds)); };
    if (kind == Graphics) return ContextForm::None;
    if (isOneOf(Unused2, Unused3, Unused7)) return ContextForm::Plain;
    if (isOneOf(FirstEncode, FastFirstEncode, OldDisplayEncode, DisplayEncode, Encode10, Encode11))
        return ContextForm::Encoder;
    return ContextForm::RequestsPowerState;
}

DxxGpuContext::DxxGpuContext(DxxDevice& device, EngineKind kind)
    : HostGpuContext(device, kind, FormOf(kind)) {
    if (kind == EngineKind::Graphics) context_ = device.GraphicsContext();
    CreateSyncObject();
}

DxxGpuContext::~DxxGpuContext() {
    const auto destroy = Device().Callbacks().DestroySyncObject;
    if (syncObject_ != 0 && destroy) destroy(device_.HostDevice(), syncObject_);
    if (kind_ != EngineKind::Graphics) DestroyContext();
    if (endOfJob_) ProcessState::Get()->markerWords.GiveBack(*endOfJob_);
}

const DxxDevice& DxxGpuContext::Device() const { return static_cast<const DxxDevice&>(device_); }

/// Makes the synchronisation object, if GPU and host have all that it needs.
void DxxGpuContext::CreateSyncObject() {
    const auto create = Device().Callbacks().CreateSyncObject;
    DxxSyncObject created;
    // Without the function that signals it, every wait would succeed at once.
    const bool isComplete = Device().Callbacks().SignalSyncObject && Device().Callbacks().DestroySyncObject;
    if (!create || !isComplete || !InfoOf(device_).Hardware().hasSyncObjects) return;
    if (create(device_.HostDevice(), &created) == 0) syncObject_ = created.handle;
}

uint32_t DxxGpuContext::HostEngine() const { return Device().Engines().Of(kind_).id; }

/// Plain and JPEG engines need no fences. The register engine needs none for its first use, but one for each
/// further use that begins before the first one ends.
bool DxxGpuContext::NeedsFence(bool isFirstUse) const {
    if (isFirstUse && kind_ == EngineKind::Register) return false;
    return form_ != ContextForm::Plain && !IsJpeg();
}

HostHandle DxxGpuContext::MakeContext(const EngineRequest& request, uint32_t flags) {
    if (kind_ == EngineKind::Unused2) return 0;  // no host has this engine
    const DxxContextRequest input{.engine = Device().Engines().Of(kind_).type,
                                  .commandSize = request.commandSize,
                                  .allocationCount = request.allocationCount,
                                  .patchCount = request.allocationCount,
                                  .flags = flags};
    DxxCreatedObject output;
    const auto create = Device().Callbacks().CreateContext;
    return create(device_.HostDevice(), &input, &output, /*data=*/nullptr) == 0 ? output.handle : 0;
}

void DxxGpuContext::EndContext() {
    const DxxObjectRecord record{.handle = context_};
    if (Device().Callbacks().DestroyContext(device_.HostDevice(), &record) != 0) {
        TraceFailure(TraceCategory::Commands);
    }
    context_ = 0;
    DropBuffer();
}

/// Requests the engine's clocks. A decode engine that the GPU lacks has none.
Status DxxGpuContext::OnFirstStreamOpen() {
    if (!Device().Engines().IsListed(kind_)) return Status::Ok;
    return RequestContextClocks(device_, kind_, ClockRules::Dxx);
}

/// Has the host make a fence with the number `value`. This host does so when an engine is registered.
bool DxxGpuContext::MakeFence(uint32_t value, uint32_t flags, HostHandle& syncObject) {
    if (useCount_ == 0) flags |= PowerFlags();  // the first use's fence has the context's power state
    const DxxEngineRegistration input{
        .engine = Device().Engines().Of(kind_).type, .value = value, .flags = flags};
    DxxCreatedObject output;
    const auto create = Device().Callbacks().RegisterEngine;
    if (!create || create(device_.HostDevice(), &input, &output) != 0) return false;
    syncObject = output.handle;
    return true;
}

void DxxGpuContext::EndFence(HostHandle syncObject) {
    const DxxObjectRecord record{.handle = syncObject};
    if (const auto end = Device().Callbacks().UnregisterEngine) end(device_.HostDevice(), &record);
}

/// Passes on hints about the engine's next work, by which its clocks are chosen.
bool DxxGpuContext::SendEngineValues(const uint32_t* values, uint32_t mask) {
    const auto send = Device().Callbacks().SendEngineValues;
    const DxxEngineValues record{.context = context_, .values = values, .mask = mask};
    return send && send(device_.HostDevice(), &record) == 0;
}

/// The kernel-mode driver knows the engine by its context.
EscapeOptions DxxGpuContext::NameEngine() const {
    if (context_ == 0) TraceFailure(TraceCategory::Commands);
    return {.longWord = context_};
}

/// If the library counts the engine's fences, the driver knows the stream by its fence. That `word` is set
/// tells the host that the handle is a fence's, not a context's.
EscapeOptions DxxGpuContext::NameStream(HostHandle syncObject) const {
    if (!IsTracked()) return NameEngine();
    return {.word = HostEngine(), .longWord = syncObject};
}

/// Gets a command buffer from the host, and its addresses. Fails if the host has none.
Status DxxGpuContext::AcquireBuffer(uint32_t dwords, uint32_t allocations) {
    const DxxRuntimeCallbacks& host = Device().Callbacks();
    DropBuffer();
    // Commands in the wrong mode (protected or not) have no effect: no buffer if the host refuses the mode.
    if (HasContext() && TellProtection()) {
        host.PrepareCommandBuffer(device_.HostDevice(), context_, dwords, allocations);
        buffer_ = static_cast<uint32_t*>(host.GetCommandBuffer(device_.HostDevice(), context_, dwords));
    }
    if (!buffer_) {
        TraceFailure(TraceCategory::Commands);
        return Status::Failed;
    }
    capacity_ = dwords;
    if (kind_ == EngineKind::Graphics && host.SendEngineValues) {
        constexpr EngineValues kGraphicsWork{0, 0, 0, 0, 0, /*doesGraphics=*/1};
        SetEngineValues(kGraphicsWork);
    }
    const DxxContextQuery query{.context = context_};
    DxxContextInfo info;
    // GPU programs read data in the command buffer by its GPU address, so a host that refuses is asked twice.
    const auto ask = [&] { return host.QueryContext(device_.HostDevice(), &query, &info) == 0; };
    if (host.QueryContext && !(ask() || ask())) info = {};
    streamStart_ = info.streamStart;
    streamAddress_ = info.streamAddress;
    return Status::Ok;
}

/// Commits the commands that were written since the last commit. If the host refuses, they are dropped.
void DxxGpuContext::Commit() {
    if (!buffer_) return;
    if (kind_ == EngineKind::Decode || kind_ == EngineKind::NewDecode) MarkEndOfJob();  // may drop `buffer_`
    if (buffer_ && Device().Callbacks().CommitCommandBuffer(device_.HostDevice(), context_, pending_) == 0) {
        committed_ += pending_;
        pending_ = 0;
        return;
    }
    DropBuffer();
    // `MarkEndOfJob` has cleared the word, which the host sets when a job ends. This one won't run. If no
    // earlier one still does, nothing would set the word, and the engine would seem to hang: set it here.
    if (earlierJobsEnded_) *endOfJob_ = MarkerWords::kReached;
    TraceFailure(TraceCategory::Commands);
}

/// Has the host run the committed commands. Returns false if it refuses.
bool DxxGpuContext::ReleaseBuffer() {
    const uint32_t committed = committed_;
    DropBuffer();
    if (!HasContext()) return true;
    const auto release = [this] {
        return Device().Callbacks().ReleaseCommandBuffer(device_.HostDevice(), context_) == 0;
    };
    // Refused commands stay committed, and run with later ones, which may repeat them: ask a second time now.
    // `SubmitPendingWork` asks again before a surface is released.
    const bool isReleased = release() || release();
    if (!isReleased) committed_ = committed;
    return isReleased;
}

/// Tells the host in which allocation an address in the next commands lies. Of each half of the address, it
/// gets the value, the kind (what the field is for) and the dword (its index in the commands).
void DxxGpuContext::AddAllocation(const Relocation& relocation) {
    if (!buffer_) {
        TraceFailure(TraceCategory::Commands);
        return;
    }
    // `lastValue` says more about some kinds of addresses, such as the number of a colour target.
    DxxAllocationRef reference{.context = context_,
                               .allocation = relocation.allocation,
                               .lastValue = relocation.lastValue,
                               .lowValue = relocation.lowValue,
                               .lowKind = relocation.lowKind,
                               .lowDword = pending_ + relocation.lowDword};
    if (relocation.highKind != 0) {
        reference.highValue = relocation.highValue;
        reference.highKind = relocation.highKind;
        reference.highDword = pending_ + relocation.highDword;
        reference.flags = DxxAllocationRef::kHasHigh;
    }
    if (Device().Callbacks().AddAllocationRef(device_.HostDevice(), &reference) != 0) {
        DropBuffer();  // the GPU would read or write anywhere
        TraceFailure(TraceCategory::Commands);
    }
}

void DxxGpuContext::AddMarker(uint32_t value) {
    AddAllocation({.lowValue = value, .lowKind = field::kMarker});
}

/// Has the host set a word when the engine has come to this place in the commands: `IsContextHealthy` sees by
/// it whether the engine hangs. The host, not the GPU, writes the word, so it gets the CPU address: the low
/// half (`lastValue` 0), then the high half (`lastValue` 1).
void DxxGpuContext::MarkEndOfJob() {
    if (!InfoOf(device_).Hardware().marksJobs) return;
    if (!endOfJob_) endOfJob_ = &ProcessState::Get()->markerWords.Take();
    const auto address = reinterpret_cast<uint64_t>(endOfJob_);
    earlierJobsEnded_ = endOfJob_->exchange(0) == MarkerWords::kReached;
    AddAllocation({.lowValue = static_cast<uint32_t>(address), .lowKind = field::kEndOfJob});
    AddAllocation(
        {.lowValue = static_cast<uint32_t>(address >> 32), .lowKind = field::kEndOfJob, .lastValue = 1});
}

/// Asked when a use of the context ends. False while a job runs, as nothing tells whether it hangs.
bool DxxGpuContext::IsContextHealthy() {
    if (!endOfJob_ || *endOfJob_ == MarkerWords::kReached) return true;
    TraceFailure(TraceCategory::Commands);
    return false;
}

/// Has the GPU signal the next fence value when the commands so far are done. Fails after 2^32 values: from 0
/// on, the object would have reached each value already, and callers can do without fences.
Status DxxGpuContext::SignalSyncObject() {
    if (syncObject_ == 0) return Status::Ok;
    if (fenceValue_ == 0) return Status::Failed;
    const DxxSyncSignal record{.context = context_, .handle = syncObject_, .value = fenceValue_};
    if (Device().Callbacks().SignalSyncObject(device_.HostDevice(), &record) != 0) return Status::Failed;
    ++fenceValue_;
    return Status::Ok;
}

Status DxxGpuContext::WaitSyncObject(uint32_t value) const {
    const auto wait = Device().Callbacks().WaitSyncObject;
    if (!wait || syncObject_ == 0) return Status::Failed;
    const DxxSyncWait record{.handle = syncObject_, .value = value};
    return wait(device_.HostDevice(), &record, syncObject_) == 0 ? Status::Ok : Status::Failed;
}

Status DxxGpuContext::GetFenceValue(uint32_t& value) {
    value = fenceValue_;
    return Status::Ok;
}

/// Keeps the surfaces in GPU memory until `Evict`. The engine reads `input`, and writes the others.
Status DxxGpuContext::MakeResident(std::span<VideoSurface* const> surfaces, const VideoSurface* input) {
    resident_.clear();
    for (const VideoSurface* const surface : surfaces) {
        resident_.push_back({.surface = static_cast<const DxxVideoSurface*>(surface),
                             .slices = 1,
                             .isInput = surface == input});
    }
    const Status status = Device().Residency().MakeResident(kind_, resident_);
    if (status != Status::Ok) resident_.clear();
    return status;
}

void DxxGpuContext::Evict() {
    if (Device().Residency().Evict(kind_, resident_) != Status::Ok) TraceFailure(TraceCategory::Commands);
    resident_.clear();
}

bool DxxGpuContext::SetWorksOnProtected(bool works) {
    worksOnProtected_ = works;
    return TellProtection() || TellProtection();  // asked twice: the host itself may use the context next
}

/// Tells the host if the next commands work on protected surfaces, if that has changed. False if refused.
bool DxxGpuContext::TellProtection() {
    const auto set = Device().Callbacks().SetContextMode;
    if (!set || isProtected_ == worksOnProtected_) return true;
    const DxxContextMode record{.context = context_, .mode = worksOnProtected_};
    if (set(device_.HostDevice(), &record) != 0) return false;
    isProtected_ = worksOnProtected_;
    return true;
}

}  // namespace mmd
