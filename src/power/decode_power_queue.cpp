#include "power/decode_power_queue.h"

#include <array>
#include <mutex>

#include "gpu/packet_writer.h"
#include "mmd/driver_codes.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "power/power_capability.h"
#include "services/escape_block.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr uint32_t kUnitsPerMHz = 100;

bool IsStepDown(DecodePowerLevel from, DecodePowerLevel to) {
    if (to == DecodePowerLevel::None) return false;
    return to == DecodePowerLevel::Low ? from != to : to < from;
}

/// How the driver numbers the engines in a message.
uint32_t EngineCodeOf(EngineKind engine, const GpuDevice& device) {
    constexpr std::array<uint8_t, 8> kCodes{0, 3, 4, 8, 9, 10, 9, 8};
    const auto kind = static_cast<size_t>(engine);
    return kind < kCodes.size() ? kCodes[kind] : InfoOf(device).GetHostEngine(engine);
}

/// What a message to an engine is about. Requests come in two modes.
enum class MessageKind : uint32_t {
    FirstRequest = 1,
    StartActivity = 3,
    StopActivity = 4,
    ReadActivity = 5,
};
constexpr uint32_t kRequestModes = 2;

/// A message to the driver's side of an engine, sent through the engine's job context.
class EngineMessage {
public:
    EngineMessage(GpuDevice& device, EngineKind engine, MessageKind kind, uint32_t mode = 0)
        : device_(device),
          engine_(engine),
          request_(driver_request::kEngineClocks,
                   {92, 0, 0, EngineCodeOf(engine, device), static_cast<uint32_t>(kind) + mode}) {}

    template <typename T>
    void Put(size_t offset, const T& value) {
        request_.Put(offset, value);
    }
    /// False when it doesn't reach the driver.
    bool Send() {
        const PacketWriter* const writer = device_.GetEngineWriter(engine_);
        if (writer && writer->Context().SendEscape(DriverEscapes::kDriverRequest, request_.Bytes(),
                                                   answer_.Bytes()) == 0) {
            return true;
        }
        TracePoint(TraceCategory::Commands);
        return false;
    }
    /// 0: done.
    uint32_t Result() const { return Answer<uint32_t>(20); }
    template <typename T>
    T Answer(size_t offset) const {
        return answer_.At<T>(offset);
    }

private:
    GpuDevice& device_;
    const EngineKind engine_;
    DriverRequest<148> request_;
    EscapeBlock<68> answer_{64, 64};
};

EngineMessage ClockMessage(GpuDevice& device, EngineKind engine, const ClockRequest& request, uint32_t mode) {
    EngineMessage message(device, engine, MessageKind::FirstRequest, mode);
    message.Put(52, request);
    return message;
}

bool RequestsClocksOfEngines(const GpuDevice& device) {
    return SettingsOf(device).IsOn(Setting::Cm_EnableContextBasedPowerManagement);
}

/// Newer GPUs find the clocks by themselves.
bool NeedsClockRequests(const GpuDevice& device) {
    const AdapterInfo& info = InfoOf(device);
    const uint32_t family = info.GetFamilyId();
    const uint32_t revision = info.GetRevisionId();
    const bool isNewer = family >= 143 || (family == 142 && revision >= 145 && revision <= 254);
    return !isNewer || SettingsOf(device).IsOn(Setting::EnableClkRqstOstra10Above);
}

}  // namespace

void DecodePowerQueue::AttachDevice(GpuDevice& device) {
    const std::scoped_lock lock(lock_);
    if (!timer_) timer_ = std::make_unique<DecodePowerTimer>(QueryPowerEscapeSupport(device));
}

DecodePowerTimer* DecodePowerQueue::Timer() const {
    const std::scoped_lock lock(lock_);
    return timer_.get();
}

void DecodePowerQueue::Drain(GpuDevice& device) {
    if (DecodePowerTimer* const timer = Timer()) timer->Drain(device);
}

void DecodePowerQueue::ClearPending() {
    if (DecodePowerTimer* const timer = Timer()) timer->ClearPending();
}

DecodePowerLevel DecodePowerQueue::GetCurrentLevel() const {
    const DecodePowerTimer* const timer = Timer();
    return timer ? timer->GetCurrentLevel() : DecodePowerLevel::High;
}

Status DecodePowerQueue::Post(GpuDevice& device, DecodePowerLevel level, std::chrono::seconds delay) {
    DecodePowerTimer* const timer = Timer();
    if (!timer) return Status::Ok;
    const DecodePowerLevel requested = timer->GetRequestedLevel();
    if (delay.count() != 0 && IsStepDown(requested, level)) return timer->SetLevel(device, level, delay);
    timer->ClearPending();
    if (level == requested && level != DecodePowerLevel::None) return Status::Ok;
    const AdapterCore& adapter = device.Adapter();
    if (adapter.Pool() && adapter.GetSettings().IsOn(Setting::EnableWimPowerQueue)) {
        return timer->PostLevelAsync(device, level);
    }
    return timer->SetLevel(device, level, {});
}

Status DecodePowerQueue::RequestDecodeClocks(GpuDevice& device, const ClockRequest& request, uint32_t mode,
                                             EngineKind engine, EngineClocks* offered) {
    return SendClocks(device, request, mode, engine, offered).value_or(Status::Ok);
}

/// Empty when the driver didn't hear of it.
std::optional<Status> DecodePowerQueue::SendClocks(GpuDevice& device, const ClockRequest& request,
                                                   uint32_t mode, EngineKind engine, EngineClocks* offered) {
    if (!RequestsClocksOfEngines(device) || !NeedsClockRequests(device)) return Status::Ok;
    const bool isKnownMode = mode < kRequestModes;
    if (!isKnownMode) TracePoint(TraceCategory::Arguments);
    if (!isKnownMode || device.UsesClockTable()) {
        if (offered) *offered = InfoOf(device).GetCachedClocks(device);
        return isKnownMode ? Status::Ok : Status::NotSupported;
    }
    EngineMessage message = ClockMessage(device, engine, request, mode);
    if (!message.Send()) return {};
    if (message.Result() == 0) return Status::Ok;

    constexpr uint32_t kOffersOthers = 20;
    if (message.Result() != kOffersOthers) return Status::Failed;
    if (offered) *offered = {message.Answer<uint32_t>(28), message.Answer<uint32_t>(32)};
    return Status::Adjusted;
}

Status DecodePowerQueue::RequestSystemClocks(GpuDevice& device, const ClockRequest& request, uint32_t mode,
                                             EngineKind engine) {
    const Status status = SendClocks(device, request, mode, engine, nullptr).value_or(Status::Failed);
    return status == Status::Adjusted ? Status::Failed : status;
}

Status DecodePowerQueue::SendEngineLevelRequest(GpuDevice& device, const EngineLevelLimits& limits,
                                                uint32_t mode, EngineKind engine) {
    if (!RequestsClocksOfEngines(device)) return Status::Ok;
    if (mode >= kRequestModes) {
        TracePoint(TraceCategory::Arguments);
        return Status::NotSupported;
    }
    EngineMessage message(device, engine, MessageKind::FirstRequest, mode);
    message.Put(52, limits.lowestEngineClock);
    message.Put(68, limits.highestVideoClock);
    message.Put(76, limits.highestDecodeClock);
    message.Put(84, limits.fewestUnits);
    return !message.Send() || message.Result() == 0 ? Status::Ok : Status::Failed;
}

std::optional<SustainableClocks> DecodePowerQueue::QuerySustainableClocks(GpuDevice& device) {
    if (!RequestsClocksOfEngines(device)) return SustainableClocks{};
    if (device.UsesClockTable()) {
        const EngineClocks clocks = InfoOf(device).GetCachedClocks(device);
        return SustainableClocks{.engine = clocks.engine / kUnitsPerMHz,
                                 .memory = clocks.memory / kUnitsPerMHz};
    }
    const DriverRequest<20> request(driver_request::kSustainableClocks);
    EscapeBlock<36> answer{32, 32};
    if (device.EscapeCommand(request.Bytes(), answer.Bytes()) != 0) return {};
    SustainableClocks clocks{.engine = answer.At<uint32_t>(8) / kUnitsPerMHz,
                             .units = answer.At<uint32_t>(12)};
    if (clocks.engine == 0 && clocks.units == 0) {
        clocks = {.engine = answer.At<uint32_t>(16) / kUnitsPerMHz,
                  .units = answer.At<uint32_t>(24),
                  .memory = answer.At<uint32_t>(20) / kUnitsPerMHz};
    }
    if (clocks.engine == 0 || clocks.units == 0) return {};
    return clocks;
}

Status DecodePowerQueue::QueryEngineState(GpuDevice& device, ActivityQuery query, EngineActivity* activity) {
    constexpr std::array kKinds{MessageKind::StartActivity, MessageKind::StopActivity,
                                MessageKind::ReadActivity};
    EngineMessage message(device, EngineKind::Graphics, kKinds[static_cast<size_t>(query)]);
    if (!message.Send()) return Status::Failed;

    constexpr uint32_t kSmallestAnswer = 56;
    if (activity && query != ActivityQuery::Start && message.Answer<uint32_t>(4) >= kSmallestAnswer) {
        *activity = {.total = message.Answer<uint32_t>(8),
                     .graphics = message.Answer<uint32_t>(12),
                     .video = message.Answer<uint32_t>(16),
                     .engineClock = message.Answer<uint32_t>(24),
                     .decodeClock = message.Answer<uint32_t>(28),
                     .videoClock = message.Answer<uint32_t>(32),
                     .start = message.Answer<uint64_t>(36),
                     .end = message.Answer<uint64_t>(44)};
    }
    return message.Result() == 0 ? Status::Ok : Status::Failed;
}

bool DecodePowerQueue::IsQueueModeSupported(GpuDevice& device) {
    const auto answer = QueryPowerCapability(device, PowerCapability::QueueMode);
    return answer && answer->front() == 1 && answer->back() == 1 &&
           !SettingsOf(device).IsOn(Setting::Cm_WimQMode);
}

}  // namespace mmd
