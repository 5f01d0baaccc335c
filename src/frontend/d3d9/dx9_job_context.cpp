/*
 * Gives an application's engine users one shared host context per engine kind, each with a stream
 * of its own where the engine needs one, and carries their commands to the host. The first `Open`
 * makes the context, further ones add a fence, and the `Close` that brings the use count back to 0
 * ends it. Between them, commands go through `AcquireBuffer`, `AddAllocation`, `Commit` and
 * `ReleaseBuffer`, in that order, over the shared buffer fields. Contexts, buffers and address
 * references use host callbacks that may be absent; engine words, job tags and fences that the
 * driver makes itself travel as escapes.
 */
#include "frontend/d3d9/dx9_job_context.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <utility>

#include "capability/cap_manager_strategy.h"
#include "frontend/d3d9/dx9_surface.h"
#include "mmd/guid.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/gpu_job_fence.h"
#include "module/process_state.h"
#include "power/context_clocks.h"
#include "power/power_capability.h"
#include "services/trace.h"

namespace mmd {
namespace {

// Codes for `Device::Escape`. The callers here take a result of 0 as success.
enum EscapeCode : uint32_t {
    kOpenFence = 0x03004D03,
    kCloseFence = 0x03004E03,
    kEngineWords = 0x0300AC03,
    kJobTag = 0x05000603,
};

/// What the kernel-mode driver is to do with the words that it keeps for an engine.
enum EngineWordsOperation : uint32_t { kSetWords = 0, kSetWord = 1, kQueryWords = 2 };

/// How the host makes a context for a kind of engine.
enum class ContextForm : uint8_t {
    None,     ///< the host's own stream, or engines that this host has no contexts for
    Plain,    ///< the host may have the older callback only
    Encoder,  ///< the opener brings its power state
    Powered,  ///< the library asks for a power state
};

// Indexed by the number of the engine kind. A kind that isn't listed gets `Powered`, so a new
// engine that needs no power state, or can't have a context, must be added to one of the lists.
constexpr std::array<ContextForm, kEngineKindCount> kForms = [] {
    std::array<ContextForm, kEngineKindCount> forms{};
    forms.fill(ContextForm::Powered);
    for (const size_t kind : {0, 9, 11, 20}) forms[kind] = ContextForm::None;
    for (const size_t kind : {2, 3, 7}) forms[kind] = ContextForm::Plain;
    for (const size_t kind : {4, 5, 6, 10}) forms[kind] = ContextForm::Encoder;
    return forms;
}();

ContextForm FormOf(EngineKind kind) { return kForms[static_cast<size_t>(kind)]; }

bool IsJpeg(EngineKind kind) { return kind == EngineKind::Jpeg || kind == EngineKind::NewJpeg; }

/// Flags of contexts and fences.
constexpr uint32_t kOwnContext = 0x80;
// The handle's low five bits go to bits 1 to 5, between the flags 0x1 and 0x40. Handle 3 gives
// 0x06; handle 35 gives the same, as higher bits are cut off.
constexpr uint32_t PowerStateFlags(uint32_t handle) { return (handle & 0x1F) << 1; }

// Only encoders take the power state from the request. With power level 3, kind 4 gets 0x80 | 0x06
// = 0x86, kind 6 gets 0x87 and kind 10 gets 0xC6. A `Powered` engine gets plain 0x80 here, and
// `CreateContext` adds the state that the library took.
uint32_t FlagsFor(EngineKind kind, const EngineRequest& request) {
    if (FormOf(kind) != ContextForm::Encoder) return kOwnContext;
    constexpr uint32_t kSecondEncoder = 6;
    constexpr uint32_t kLowPriorityEncoder = 10;
    uint32_t flags = kOwnContext | PowerStateFlags(request.powerLevel);
    if (static_cast<uint32_t>(kind) == kSecondEncoder) flags |= 0x1;
    if (static_cast<uint32_t>(kind) == kLowPriorityEncoder) flags |= 0x40;
    return flags;
}

/// Tells a job from others in the kernel-mode driver's log. The driver knows the kinds of tags by their type.
template <size_t kSize>
class JobTag : public EscapeBlock<kSize> {
public:
    static constexpr size_t kPayload = 24;

    // Writes the head: the size of the whole block at 0, the 16 bytes of the type at 4, and the
    // size of the payload at 22. The payload begins right after, at 24, and the caller fills it
    // in.
    JobTag(const Guid& type, uint16_t payloadSize) {
        this->Put(0, static_cast<uint32_t>(kSize));
        this->Put(4, type);
        this->Put(22, payloadSize);
    }
};
constexpr Guid kRegisterTag{0x5B1D2F6E, 0x81C4, 0x4E0B, {0x9A, 0x37, 0x6C, 0xD2, 0x15, 0xF8, 0x40, 0xB3}};
constexpr Guid kSubmissionTag{0xC07A94D1, 0x3E52, 0x47F6, {0xB5, 0x0C, 0x29, 0x8E, 0x71, 0xDA, 0x63, 0x1F}};

/// Null for a surface that no other engine uses.
HostObjectPair* SyncObjects(VideoSurface& surface) {
    return static_cast<Dx9VideoSurface&>(surface).AuxObject();
}

/// What the host knows of a context; empty when it doesn't tell.
std::optional<HostContextInfo> QueryContext(HostHandle device, HostHandle context) {
    constexpr uint32_t kStream = 1;
    const auto query = Host().HostQueryContextInfo;
    const HostContextQuery input{.context = context};
    HostContextInfo info;
    // This callback returns nonzero on success, whereas those that create objects return 0.
    if (!query || !query(device, kStream, &input, sizeof(input), &info, sizeof(info))) return {};
    return info;
}

}  // namespace

Dx9JobContext::~Dx9JobContext() { DestroyContext(); }

// Translates the library's number of the engine to the host's, with a table that the whole process
// shares. Contexts, fences and escapes must carry this number and not `kind_`.
uint32_t Dx9JobContext::HostEngine() const {
    return ProcessState::Get()->engineIds.HostEngineOf(static_cast<size_t>(kind_));
}

// Makes the context for the first user; later ones share it and only get a fence. Graphics is
// merely counted, and its `stream` stays empty.
Status Dx9JobContext::Open(const EngineRequest& request, EngineStream& stream) {
    stream = {};
    const bool first = useCount_ == 0;
    Status status = Status::Ok;
    if (kind_ != EngineKind::Graphics) {
        if (first) status = CreateContext(request);
        // The first user of a JPEG engine needs no fence.
        if (status == Status::Ok && !(first && IsJpeg(kind_))) status = OpenStream(request, stream);
        // Undoes a half-finished first opening, including a power state that was taken before the
        // context failed. When a later user fails, the context must stay, as others still use it.
        if (status != Status::Ok && first) DestroyContext();
    }
    // Only successful calls count, so a failed `Open` must not be followed by `Close`.
    if (status == Status::Ok) ++useCount_;
    return status;
}

Status Dx9JobContext::CreateContext(const EngineRequest& request) {
    const HostCallbacks& host = Host();
    const ContextForm form = FormOf(kind_);
    if (form == ContextForm::None) return Status::Ok;
    // Occurs when `DestroyContext` found no callback and left the context in place. The next first
    // user takes it over, and no new power state or clocks are requested.
    if (context_ != 0) {  // the host has no way to end one
        TracePoint(TraceCategory::Commands);
        return Status::Ok;
    }
    uint32_t flags = FlagsFor(kind_, request);
    // The power state has to be there before the context, because its handle is part of the flags
    // that the context is created with.
    if (form == ContextForm::Powered) {
        if (const Status status = TakePowerState(); status != Status::Ok) return status;
        flags |= PowerStateFlags(powerState_);
    }
    if (host.HostCreateContextEx) {
        const HostContextRequest input{.flags = flags, .engine = HostEngine()};
        HostCreatedObject output;
        // On failure `context_` stays 0, which the check below turns into an error for both
        // callbacks.
        if (host.HostCreateContextEx(device_.HostDevice(), &input, &output) == 0) context_ = output.handle;
    } else if (form == ContextForm::Plain && host.HostCreateContext) {
        context_ = host.HostCreateContext(device_.HostDevice(), HostEngine(), 0);
    }
    if (context_ == 0) {
        TracePoint(TraceCategory::Commands);
        return Status::Failed;
    }
    RequestContextClocks(device_, kind_);
    return Status::Ok;
}

// May be called repeatedly, and without a context. The power state is given back before the early
// return, so that it isn't kept when the host never made a context.
void Dx9JobContext::DestroyContext() {
    ReleasePowerState();
    const auto destroy = Host().HostDestroyContext;
    if (context_ == 0 || !destroy) return;
    if (destroy(device_.HostDevice(), context_) == kHostCallNotImplemented) {
        TracePoint(TraceCategory::Commands);
    }
    // Cleared whatever the host answered, so that the next `Open` makes a new context and the
    // destructor doesn't end this one twice.
    context_ = 0;
    DropBuffer();
}

Status Dx9JobContext::TakePowerState() {
    const AdapterCore& adapter = device_.Adapter();
    if (adapter.GetSettings().IsOn(Setting::Cm_EnableContextBasedPowerManagement) ||
        !QueryPowerEscapeSupport(device_)) {
        // Success without a power state: `powerState_` stays 0, which adds nothing to the flags
        // and gives `ReleasePowerState` nothing to do.
        return Status::Ok;
    }
    const Status status = RequestContextPowerState(device_, {}, powerState_);
    if (status == Status::Ok) {
        adapter.Strategy().AddPowerContext(powerState_);
    } else {
        TracePoint(TraceCategory::Commands);
    }
    return status;
}

void Dx9JobContext::ReleasePowerState() {
    // The exchange leaves 0 behind, so a second call does nothing. `Close` relies on this, as it
    // releases the state itself and then calls `DestroyContext`, which tries again.
    if (powerState_ != 0) device_.Adapter().Strategy().RemovePowerContext(std::exchange(powerState_, 0));
}

// There are two sources of fences. For a tracked engine the library picks the value and the host
// makes the object; otherwise the driver makes the fence, and its answer holds the handle at
// offset 4.
Status Dx9JobContext::OpenStream(const EngineRequest& request, EngineStream& stream) {
    Status status = Status::Failed;
    if (device_.Adapter().Fences().IsTracked(kind_)) {
        status = CreateFence(FlagsFor(kind_, request), stream);
    } else {
        EscapeBlock<64> answer{64};
        if (SendEscape(kOpenFence, {}, answer.Bytes()) == 0) {
            stream.handle = answer.At<uint32_t>(4);
            status = Status::Ok;
        }
    }
    if (status != Status::Ok) TracePoint(TraceCategory::Commands);
    return status;
}

Status Dx9JobContext::CreateFence(uint32_t flags, EngineStream& stream) {
    const auto create = Host().HostCreateSyncObject;
    // Checked before a value is taken, so that there is none to give back here.
    if (!create) return Status::Failed;
    GpuJobFence& fences = device_.Adapter().Fences();
    const HostSyncObjectRequest input{
        .flags = flags, .engine = HostEngine(), .value = fences.NextValue(kind_)};
    HostCreatedObject output;
    if (create(device_.HostDevice(), &input, &output) != 0) {
        // `NextValue` has already handed out this value, so it goes back if no object was made for
        // it.
        fences.Release(kind_, input.value);
        return Status::Failed;
    }
    // For tracked engines the fence's value serves as the handle, and `ReleaseFence` returns it
    // under that name. Fences of the driver leave `syncObject` empty.
    stream = {.handle = input.value, .syncObject = output.handle};
    return Status::Ok;
}

void Dx9JobContext::Close(const EngineStream& stream) {
    // Without this check the count would wrap around at an unmatched call, and the context would
    // never see its last user.
    if (useCount_ == 0) {
        TracePoint(TraceCategory::Commands);
        return;
    }
    // The buffer goes first, while the context and its fence still exist.
    if (HasStream()) ReleaseBuffer();
    const bool last = --useCount_ == 0;
    if (kind_ == EngineKind::Graphics) return;

    if (last) ReleasePowerState();
    // For these engines the last fence needs no escape, as the end of the context takes care of
    // it. With two users of a `Plain` engine, the first `Close` sends `kCloseFence` and the second
    // only destroys the context.
    const bool fenceEndsWithContext = last && (FormOf(kind_) == ContextForm::Plain || IsJpeg(kind_));
    if (device_.Adapter().Fences().IsTracked(kind_)) {
        // A fence that the driver made is closed by escape instead. That is skipped for handle 0,
        // which the first user of a JPEG engine has, and on a hanging context unless this is the
        // last user.
        ReleaseFence(stream);
    } else if (stream.handle != 0 && !fenceEndsWithContext && (last || IsContextHealthy())) {
        const EscapeBlock<64> request{64, stream.handle};
        if (SendEscape(kCloseFence, request.Bytes(), {}) != 0) TracePoint(TraceCategory::Commands);
    }
    if (last) DestroyContext();
}

void Dx9JobContext::ReleaseFence(const EngineStream& stream) {
    if (const auto destroy = Host().HostDestroySyncObject) destroy(device_.HostDevice(), stream.syncObject);
    device_.Adapter().Fences().Release(kind_, stream.handle);
}

// A host that can't tell counts as healthy, so that fences are still closed there.
bool Dx9JobContext::IsContextHealthy() {
    const auto info = QueryContext(device_.HostDevice(), context_);
    if (!info || info->hung == 0) return true;
    TracePoint(TraceCategory::Commands);
    return false;
}

Status Dx9JobContext::AcquireBuffer(uint32_t dwords, uint32_t allocations) {
    const auto acquire = Host().HostAcquireCommandBuffer;
    buffer_ = nullptr;
    // The counts belong to one buffer, so they restart even if the host then has none to give.
    pending_ = committed_ = 0;
    if (acquire && HasStream()) {
        buffer_ = static_cast<uint32_t*>(acquire(device_.HostDevice(), context_, dwords, allocations));
    }
    if (!buffer_) {
        TracePoint(TraceCategory::Commands);
        return Status::Failed;
    }
    if (capacity_ == 0) capacity_ = Room();
    // One query yields both addresses, so they describe the same buffer. If the host doesn't
    // answer, they get their defaults and the call still succeeds.
    const HostContextInfo info = QueryContext(device_.HostDevice(), context_).value_or(HostContextInfo{});
    streamStart_ = info.streamStart;
    streamAddress_ = info.streamAddress;
    return Status::Ok;
}

void Dx9JobContext::Commit() {
    if (!buffer_) return;
    const auto commit = Host().HostCommitCommandBuffer;
    if (!commit) {
        TracePoint(TraceCategory::Commands);
        return;
    }
    commit(device_.HostDevice(), context_, pending_);
    // `pending_` is what was written since the last commit, `committed_` the sum for this buffer:
    // commits of 10 and 6 leave 16 and 0.
    committed_ += pending_;
    pending_ = 0;
}

void Dx9JobContext::ReleaseBuffer() {
    if (HasStream()) {
        if (const auto release = Host().HostReleaseCommandBuffer) {
            release(device_.HostDevice(), context_);
        } else {
            TracePoint(TraceCategory::Commands);
        }
    }
    DropBuffer();
}

uint32_t Dx9JobContext::Room() {
    const auto getSize = Host().HostGetCommandBufferSize;
    return getSize ? getSize(device_.HostDevice(), context_) : 0;
}

// Uses the newest callback that the host has. A `highKind` of 0 means that only the low half of
// the address is reported, for which the 64-bit callback isn't used. The oldest callback takes
// just the low half in any case.
void Dx9JobContext::AddAllocation(const Relocation& relocation) {
    const HostCallbacks& host = Host();
    const HostHandle device = device_.HostDevice();
    if (!buffer_) {
        TracePoint(TraceCategory::Commands);
        return;
    }
    bool known = false;
    if (relocation.highKind != 0 && host.HostAddAllocationRefEx2) {
        const HostAllocationRef64 reference{.context = context_,
                                            .position = NextDword(),
                                            .allocation = relocation.allocation,
                                            .lowValue = relocation.lowValue,
                                            .lowKind = relocation.lowKind,
                                            .lowDword = relocation.lowDword,
                                            .highValue = relocation.highValue,
                                            .highKind = relocation.highKind,
                                            .highDword = relocation.highDword,
                                            .lastValue = relocation.lastValue};
        known = host.HostAddAllocationRefEx2(device, &reference) != 0;
    } else if (host.HostAddAllocationRefEx) {
        HostAllocationRef reference{.context = context_,
                                    .position = NextDword(),
                                    .allocation = relocation.allocation,
                                    .value = relocation.lowValue,
                                    .kind = relocation.lowKind,
                                    .lastValue = relocation.lastValue,
                                    .dword = relocation.lowDword};
        // Announces that the other half follows in a second call, which clears the flag again.
        if (relocation.highKind != 0) reference.flags = HostAllocationRef::kFirstHalf;
        known = host.HostAddAllocationRefEx(device, &reference) != 0;
        if (relocation.highKind != 0) {
            reference.value = relocation.highValue;
            reference.kind = relocation.highKind;
            reference.dword = relocation.highDword;
            reference.flags = 0;
            // `known` stands last so that the second half is reported even when the first was
            // refused; the result is true only if both were accepted.
            known = host.HostAddAllocationRefEx(device, &reference) != 0 && known;
        }
    } else if (host.HostAddAllocationRef) {
        known = host.HostAddAllocationRef(device, context_, NextDword(), relocation.allocation,
                                          relocation.lowValue, relocation.lowKind, relocation.lastValue,
                                          relocation.lowDword) != 0;
    }
    if (!known) TracePoint(TraceCategory::Commands);
}

void Dx9JobContext::AddMarker(uint32_t value) {
    constexpr uint32_t kMarker = 222;
    constexpr uint32_t kNoAddress = 149;
    // Names no allocation. As `highKind` isn't 0, the marker takes the same way as a full address,
    // and the host receives both kinds.
    AddAllocation({.lowValue = value, .lowKind = kMarker, .highKind = kNoAddress});
}

void Dx9JobContext::AcquireFirstSync(VideoSurface& surface) {
    if (HostObjectPair* const objects = SyncObjects(surface)) objects->first->Acquire(context_);
}

void Dx9JobContext::AcquireSecondSync(VideoSurface& surface) {
    if (HostObjectPair* const objects = SyncObjects(surface)) objects->second->Acquire(context_);
}

// Whichever of the two is held lets the other engines in.

void Dx9JobContext::ReleaseFirstSync(VideoSurface& surface) {
    HostObjectPair* const objects = SyncObjects(surface);
    // The second object is released only if the first one's `Release` returns false.
    // `ReleaseSecondSync` tries them the other way round.
    if (objects && !objects->first->Release(context_)) objects->second->Release(context_);
}

void Dx9JobContext::ReleaseSecondSync(VideoSurface& surface) {
    HostObjectPair* const objects = SyncObjects(surface);
    if (objects && !objects->second->Release(context_)) objects->first->Release(context_);
}

// Sends just the values that changed, packed without gaps. Bit i - 1 of the mask stands for
// `engineValues_[i]`, and element 0 is never sent. With a mask of 0b101, elements 1 and 3 become
// the first two values, and the mask tells the host which they are.
void Dx9JobContext::FlushEngineValues() {
    if (!device_.UseVcopForClocks()) return;
    const std::scoped_lock lock(valuesLock_);
    if (changedValues_ == 0) return;
    EngineValues changed{};
    auto* next = changed.data();
    for (size_t i = 1; i < engineValues_.size(); ++i) {
        if (changedValues_ >> (i - 1) & 1) *next++ = engineValues_[i];
    }
    const HostEngineValues values{.context = context_, .values = changed.data(), .mask = changedValues_};
    if (const auto send = Host().HostSendEngineValues) {
        send(device_.HostDevice(), &values);
        // Cleared only after sending. Without the callback the bits stay set, and the next flush
        // tries again.
        changedValues_ = 0;
    } else {
        TracePoint(TraceCategory::Commands);
    }
}

EscapeOptions Dx9JobContext::OptionsFor(HostHandle syncObject) const {
    EscapeOptions options{.word = HostEngine()};
    // Only tracked engines have a fence object of the host to name; for others the driver made the
    // fence itself.
    if (device_.Adapter().Fences().IsTracked(kind_)) options.longWord = syncObject;
    return options;
}

uint32_t Dx9JobContext::SetEngineWords(uint32_t first, uint32_t second, HostHandle syncObject) {
    const EscapeBlock<64> request{64, first, second, 0, kSetWords};
    EscapeBlock<64> answer{64};
    return device_.Escape(kEngineWords, request.Bytes(), answer.Bytes(), OptionsFor(syncObject));
}

uint32_t Dx9JobContext::SetEngineWord(uint32_t word, HostHandle syncObject) {
    const EscapeBlock<64> request{64, word, 0, 0, kSetWord};
    EscapeBlock<64> answer{64};
    return device_.Escape(kEngineWords, request.Bytes(), answer.Bytes(), OptionsFor(syncObject));
}

Status Dx9JobContext::QueryEngineWords(uint32_t& first, uint32_t& second) {
    // The operation is the last word of the request. A query also carries the engine in the fourth
    // word, which is 0 when words are set.
    const EscapeBlock<64> request{64, 0, 0, HostEngine(), kQueryWords};
    EscapeBlock<64> answer{64};
    // On failure the caller's variables stay as they were.
    if (SendEscape(kEngineWords, request.Bytes(), answer.Bytes()) != 0) return Status::Failed;
    first = answer.At<uint32_t>(0);
    second = answer.At<uint32_t>(4);
    return Status::Ok;
}

// Names the engine but no fence, which suits requests such as `kOpenFence`, where there is none
// yet.
uint32_t Dx9JobContext::SendEscape(uint32_t code, std::span<const std::byte> input,
                                   std::span<std::byte> output) {
    return device_.Escape(code, input, output, {.word = HostEngine()});
}

void Dx9JobContext::SendRegisterTag(uint64_t dirtyRegisters) {
    if (!device_.Adapter().GetSettings().IsOn(Setting::JobTagging)) return;
    // 67 bytes are the head of 24, the payload of 40 and 3 more. The engine lies at offset 24 of
    // the block and the register mask at 40.
    JobTag<67> tag(kRegisterTag, 40);
    tag.Put(tag.kPayload, HostEngine());
    tag.Put(tag.kPayload + 16, dirtyRegisters);
    device_.Escape(kJobTag, tag.Bytes(), {});
}

void Dx9JobContext::SendSubmissionTag(SubmissionTag& submission) {
    if (kind_ != EngineKind::Graphics || !device_.Adapter().GetSettings().IsOn(Setting::JobTagging)) return;
    const auto words = std::span(submission.words).first<8>();
    // Without a bit in the first eight words there is nothing to report, and the escape is saved.
    if (std::ranges::all_of(words, [](uint32_t word) { return word == 0; })) return;
    JobTag<99> tag(kSubmissionTag, sizeof(submission));
    tag.Put(tag.kPayload, submission);
    device_.Escape(kJobTag, tag.Bytes(), {});
    // `words` is a view of the caller's record, so this changes the record itself. It has to come
    // after the tag was sent, which contains the words as they were; the other five keep their
    // values.
    words[0] = words[2] = words[3] = 0;
}

}  // namespace mmd
