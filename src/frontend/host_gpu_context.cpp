#include "frontend/host_gpu_context.h"

#include <mutex>
#include <utility>

#include "capability/quality_manager.h"
#include "mmd/driver_answers.h"
#include "mmd/driver_codes.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "module/gpu_job_fence.h"
#include "power/power_capability.h"
#include "services/escape_block.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Sets the driver's values for an engine: workload and stream handle. Returns the driver's result.
uint32_t SendWords(GpuDevice& device, const EngineWordsRequest& request, const EscapeOptions& stream) {
    EngineWordsAnswer answer;
    return device.Escape(driver_escape::kEngineWords, std::as_bytes(std::span(&request, 1)),
                         WritableBytes(answer), stream);
}

/// Flags with which the host makes contexts and fences. `kOwnContext` is in all of the library's; bits 1 to 5
/// are the handle of a power state.
constexpr uint32_t kOwnContext = 0x80;
constexpr uint32_t PowerStateFlags(uint32_t handle) { return (handle & 0x1F) << 1; }

/// The flag by which the host distinguishes kinds of encoders. Only the host knows what each stands for.
constexpr uint32_t EncoderFlags(EngineKind kind) {
    switch (kind) {
        case EngineKind::OldDisplayEncode:
        case EngineKind::Encode11: return 0x1;
        case EngineKind::DisplayEncode: return 0x100;
        case EngineKind::Encode10: return 0x40;
        default: return 0;
    }
}

}  // namespace

bool HostGpuContext::IsTracked() const { return device_.Adapter().Fences().IsTracked(kind_); }

/// Flags for the context and its fences. Those of encoders contain the power state that `request` names.
uint32_t HostGpuContext::FlagsFor(const EngineRequest& request) const {
    if (form_ != ContextForm::Encoder) return kOwnContext;
    return kOwnContext | PowerStateFlags(request.powerState) | EncoderFlags(kind_);
}

Status HostGpuContext::Open(const EngineRequest& request, EngineStream& stream) {
    stream = {};
    const bool first = useCount_ == 0;
    Status status = Status::Ok;
    if (kind_ != EngineKind::Graphics) {
        if (first) status = CreateContext(request);
        if (status == Status::Ok && NeedsFence(first)) status = OpenStream(request, stream);
        if (status == Status::Ok && first) {
            status = OnFirstStreamOpen();
            if (status != Status::Ok) EndStream(std::exchange(stream, {}), /*last=*/true);
        }
        if (status != Status::Ok && first) DestroyContext();
    }
    if (status == Status::Ok) ++useCount_;
    return status;
}

/// Makes the host's context, and a power state if it needs one.
Status HostGpuContext::CreateContext(const EngineRequest& request) {
    if (form_ == ContextForm::None) return Status::Ok;
    // An earlier context is still there if the host couldn't end it: use it again.
    if (context_ != 0) {
        TraceFailure(TraceCategory::Commands);
        return Status::Ok;
    }
    uint32_t flags = FlagsFor(request);
    if (form_ == ContextForm::RequestsPowerState) {
        if (const Status status = TakePowerState(); status != Status::Ok) return status;
        flags |= PowerFlags();
    }
    context_ = MakeContext(request, flags);
    if (context_ == 0) {
        TraceFailure(TraceCategory::Commands);
        return Status::Failed;
    }
    OnContextMade();
    return Status::Ok;
}

uint32_t HostGpuContext::PowerFlags() const { return PowerStateFlags(powerState_); }

void HostGpuContext::DestroyContext() {
    ReleasePowerState();
    if (context_ != 0) EndContext();
}

/// Requests a power state for the context from the driver, unless clocks are requested for whole engines
/// (`DecodePowerQueue`), which the setting stands for, or the driver has no power states.
Status HostGpuContext::TakePowerState() {
    if (SettingsOf(device_).IsOn(Setting::Cm_EnableContextBasedPowerManagement) ||
        !QueryPowerEscapeSupport(device_)) {
        return Status::Ok;
    }
    const Status status = RequestContextPowerState(device_, /*clocks=*/{}, powerState_);
    if (status == Status::Ok) {
        QualityOf(device_).AddPowerContext(powerState_);
    } else {
        TraceFailure(TraceCategory::Commands);
    }
    return status;
}

void HostGpuContext::ReleasePowerState() {
    if (powerState_ != 0) QualityOf(device_).RemovePowerContext(std::exchange(powerState_, 0));
}

/// Gets the fence of a use. If the library counts the engine's fences, the host makes it, else the driver.
Status HostGpuContext::OpenStream(const EngineRequest& request, EngineStream& stream) {
    Status status = Status::Failed;
    if (IsTracked()) {
        status = CreateFence(FlagsFor(request), stream);
    } else {
        FenceRecord answer;
        if (SendEscape(driver_escape::kOpenFence, {}, WritableBytes(answer)) == 0) {
            stream.handle = answer.fence;
            status = Status::Ok;
        }
    }
    if (status != Status::Ok) TraceFailure(TraceCategory::Commands);
    return status;
}

/// Makes a fence with the next number that is free on this engine.
Status HostGpuContext::CreateFence(uint32_t flags, EngineStream& stream) {
    GpuJobFence& fences = device_.Adapter().Fences();
    const uint32_t value = fences.NextValue(kind_);
    HostHandle syncObject = 0;
    if (!MakeFence(value, flags, syncObject)) {
        fences.Release(kind_, value);
        return Status::Failed;
    }
    stream = {.handle = value, .syncObject = syncObject};
    return Status::Ok;
}

/// Ends a use. The last one also ends the context.
void HostGpuContext::Close(const EngineStream& stream) {
    if (useCount_ == 0) {
        TraceFailure(TraceCategory::Commands);
        return;
    }
    if (HasContext()) ReleaseBuffer();
    const bool last = --useCount_ == 0;
    if (kind_ == EngineKind::Graphics) return;

    // Keep this order, which the host sees: the fence ends before its context.
    if (last) ReleasePowerState();
    EndStream(stream, last);
    if (last) DestroyContext();
}

/// Ends a fence. If the driver counts fences, the last one of plain and JPEG engines ends with the context.
void HostGpuContext::EndStream(const EngineStream& stream, bool last) {
    const bool fenceEndsWithContext = last && (form_ == ContextForm::Plain || IsJpeg());
    if (IsTracked()) {
        EndFence(stream.syncObject);
        device_.Adapter().Fences().Release(kind_, stream.handle);
    } else if (stream.handle != 0 && !fenceEndsWithContext && MayCloseFence(last)) {
        const FenceRecord request{.fence = stream.handle};
        if (SendEscape(driver_escape::kCloseFence, std::as_bytes(std::span(&request, 1)), {}) != 0)
            TraceFailure(TraceCategory::Commands);
    }
}

void HostGpuContext::FlushEngineValues() {
    if (!device_.UsesHostClockTable()) return;  // only clocks from that table are chosen by these values
    const std::scoped_lock lock(valuesLock_);
    if (changedValues_ == 0) return;
    // Only changed hints are sent, without gaps. The first hint isn't used, so hint `i` has bit `i - 1`.
    EngineValues changed{};
    auto* next = changed.data();
    for (size_t i = 1; i < engineValues_.size(); ++i) {
        if (changedValues_ >> (i - 1) & 1) *next++ = engineValues_[i];
    }
    if (SendEngineValues(changed.data(), changedValues_)) {
        changedValues_ = 0;
    } else {
        TraceFailure(TraceCategory::Commands);
    }
}

uint32_t HostGpuContext::SendWorkload(const EngineStream& stream, uint32_t first, uint32_t second) const {
    return SendWords(device_, {.words = {first, second}, .operation = EngineWordsRequest::kSetBoth},
                     NameStream(stream.syncObject));
}

uint32_t HostGpuContext::ClearWorkload(const EngineStream& stream) const {
    return SendWords(device_, {.words = {stream.handle}, .operation = EngineWordsRequest::kSetFirst},
                     NameStream(stream.syncObject));
}

Status HostGpuContext::QueryEngineWords(uint32_t& first, uint32_t& second) const {
    const EngineWordsRequest request{.engine = HostEngine(), .operation = EngineWordsRequest::kRead};
    const auto answer = Ask<EngineWordsAnswer>(device_, driver_escape::kEngineWords, request, NameEngine());
    if (!answer) return Status::Failed;
    first = answer->words[0];
    second = answer->words[1];
    return Status::Ok;
}

uint32_t HostGpuContext::SendEscape(uint32_t code, std::span<const std::byte> input,
                                    std::span<std::byte> output) const {
    return device_.Escape(code, input, output, NameEngine());
}

}  // namespace mmd
