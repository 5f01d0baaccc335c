#include "power/decode_power_queue.h"

#include <array>
#include <mutex>

#include "mmd/driver_answers.h"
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

/// Whether a change between these levels may wait for a delay: each change to a lower one, and all to `Low`,
/// even from `None`, as the lowest clocks are never urgent. `None` never waits: it ends all requests.
bool MayWait(DecodePowerLevel from, DecodePowerLevel to) {
    if (to == DecodePowerLevel::None) return false;
    return to == DecodePowerLevel::Low ? from != to : to < from;
}

/// An engine's number in messages to the driver. Engines that share a number are one to the driver. Kinds
/// after the first eight have the host's number.
uint32_t EngineCodeOf(EngineKind engine, const GpuDevice& device) {
    // Graphics, Decode, Unused2, Unused3, FirstEncode, FastFirstEncode, OldDisplayEncode, Unused7
    constexpr std::array<uint8_t, 8> kCodes{0, 3, 4, 8, 9, 10, 9, 8};
    const auto kind = static_cast<size_t>(engine);
    return kind < kCodes.size() ? kCodes[kind] : InfoOf(device).GetHostEngine(engine);
}

/// Sends a message about an engine's clocks to the driver, through the engine's job context. False if there
/// is no context, or the driver doesn't take the message.
template <typename Clocks, typename Answer>
bool Send(GpuDevice& device, EngineKind engine, EngineClockRequest<Clocks> message, Answer& answer) {
    message.engine = EngineCodeOf(engine, device);
    const auto request = RequestWith(driver_request::kEngineClocks, message);
    const GpuJobContext* const context = device.GetContext(engine);
    if (context &&
        context->SendEscape(DriverEscapes::kDriverRequest, request.Bytes(), WritableBytes(answer)) == 0) {
        return true;
    }
    TraceFailure(TraceCategory::Commands);
    return false;
}

using ClockMessage = EngineClockRequest<ClockRequest>;

/// Whether the GPU needs requests to raise its clocks. Newer ones don't, but get them if a setting says so.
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

/// Delays lower levels. Others cancel the pending level and are set now, on the thread pool if there is one.
Status DecodePowerQueue::Post(GpuDevice& device, DecodePowerLevel level, std::chrono::seconds delay) {
    DecodePowerTimer* const timer = Timer();
    if (!timer) return Status::Ok;
    const DecodePowerLevel requested = timer->GetRequestedLevel();
    if (delay.count() != 0 && MayWait(requested, level)) return timer->SetLevel(device, level, delay);
    timer->ClearPending();
    // Asks again, as the pending level may have been set just before it was cancelled.
    if (level == timer->GetRequestedLevel()) return Status::Ok;
    const AdapterCore& adapter = device.Adapter();
    if (adapter.Pool() && adapter.GetSettings().IsOn(Setting::EnableWimPowerQueue))
        return timer->PostLevelAsync(device, level);
    return timer->SetLevel(device, level, {});
}

Status DecodePowerQueue::RequestDecodeClocks(GpuDevice& device, const ClockRequest& request, uint32_t mode,
                                             EngineKind engine, EngineClocks* offered) {
    return SendClocks(device, request, mode, engine, offered).value_or(Status::Ok);
}

/// Requests clocks for an engine, unless GPU or settings don't need that. Returns `Adjusted` if the driver
/// offers others, and nothing if it can't be reached. Where clocks come from the host's table, nothing is
/// sent: `offered` gets those of the table. `mode` is 0 or 1; only the driver knows the difference.
std::optional<Status> DecodePowerQueue::SendClocks(GpuDevice& device, const ClockRequest& request,
                                                   uint32_t mode, EngineKind engine, EngineClocks* offered) {
    if (!RequestsClocksOfEngines(device) || !NeedsClockRequests(device)) return Status::Ok;
    const bool isKnownMode = mode < ClockMessage::kModes;
    if (!isKnownMode) TraceFailure(TraceCategory::Arguments);
    if (!isKnownMode || device.UsesHostClockTable()) {
        if (offered) *offered = InfoOf(device).GetCachedClocks(device);
        return isKnownMode ? Status::Ok : Status::NotSupported;
    }
    EngineClockAnswer answer;
    const ClockMessage message{.kind = ClockMessage::kRequest + mode, .clocks = request};
    if (!Send(device, engine, message, answer)) return {};
    if (answer.result == answer.kDone) return Status::Ok;
    if (answer.result != answer.kOffersOthers) return Status::Failed;
    if (offered) *offered = {answer.offeredEngine, answer.offeredMemory};
    return Status::Adjusted;
}

Status DecodePowerQueue::RequestSystemClocks(GpuDevice& device, const ClockRequest& request, uint32_t mode,
                                             EngineKind engine) {
    const Status status = SendClocks(device, request, mode, engine, nullptr).value_or(Status::Failed);
    return status == Status::Adjusted ? Status::Failed : status;
}

/// Requests limits for an engine's clocks. If the driver can't be reached, succeeds, as the engine also runs
/// without them. `mode` is 0 or 1; only the driver knows the difference.
Status DecodePowerQueue::SendEngineLevelRequest(GpuDevice& device, const EngineLevelLimits& limits,
                                                uint32_t mode, EngineKind engine) {
    if (!RequestsClocksOfEngines(device)) return Status::Ok;
    using Message = EngineClockRequest<ClockBounds>;
    if (mode >= Message::kModes) {
        TraceFailure(TraceCategory::Arguments);
        return Status::NotSupported;
    }
    EngineClockAnswer answer;
    const Message message{.kind = Message::kRequest + mode,
                          .clocks = {.lowestEngine = limits.lowestEngineClock,
                                     .highestVideo = limits.highestVideoClock,
                                     .highestDecode = limits.highestDecodeClock,
                                     .fewestUnits = limits.fewestUnits}};
    const bool isSent = Send(device, engine, message, answer);
    return !isSent || answer.result == answer.kDone ? Status::Ok : Status::Failed;
}

/// Reads the clocks and compute units that the GPU can keep up, from the host's table or the driver. Empty if
/// the driver reports none. All 0 (unknown), which is no failure, if settings forbid such requests.
std::optional<SustainableClocks> DecodePowerQueue::QuerySustainableClocks(GpuDevice& device) {
    if (!RequestsClocksOfEngines(device)) return SustainableClocks{};
    if (device.UsesHostClockTable()) {
        const EngineClocks clocks = InfoOf(device).GetCachedClocks(device);
        return SustainableClocks{.engine = clocks.engine / kClockUnitsPerMHz,
                                 .memory = clocks.memory / kClockUnitsPerMHz};
    }
    const DriverRequest<20> request(driver_request::kSustainableClocks);  // 20 bytes: it has no parameters
    SustainableClocksAnswer answer;
    if (device.EscapeCommand(request.Bytes(), WritableBytes(answer)) != 0) return {};
    // Drivers fill either the first two fields of the answer, or the `other` ones.
    SustainableClocks clocks{.engine = answer.engine / kClockUnitsPerMHz, .units = answer.units};
    if (clocks.engine == 0 && clocks.units == 0) {
        clocks = {.engine = answer.otherEngine / kClockUnitsPerMHz,
                  .units = answer.otherUnits,
                  .memory = answer.otherMemory / kClockUnitsPerMHz};
    }
    if (clocks.engine == 0 || clocks.units == 0) return {};
    return clocks;
}

/// Starts, reads or stops the driver's measurement of how busy the GPU is. `activity` stays as it is if the
/// driver fills in fewer bytes of its answer than the measured values take.
Status DecodePowerQueue::QueryEngineState(GpuDevice& device, ActivityQuery query, EngineActivity* activity) {
    // In the order of `ActivityQuery`.
    constexpr std::array kKinds{ClockMessage::kStartActivity, ClockMessage::kStopActivity,
                                ClockMessage::kReadActivity};
    EngineActivityAnswer answer;
    const ClockMessage message{.kind = kKinds[static_cast<size_t>(query)]};
    if (!Send(device, EngineKind::Graphics, message, answer)) return Status::Failed;

    if (activity && query != ActivityQuery::Start && answer.filled >= answer.kLeastFilled) {
        *activity = {.total = answer.total,
                     .graphics = answer.graphics,
                     .video = answer.video,
                     .engineClock = answer.engineClock,
                     .decodeClock = answer.decodeClock,
                     .videoClock = answer.videoClock,
                     .start = answer.start,
                     .end = answer.end};
    }
    return answer.result == EngineClockAnswer::kDone ? Status::Ok : Status::Failed;
}

/// Whether hosts can submit work through queues of the driver. The setting switches that off.
bool DecodePowerQueue::IsQueueModeSupported(GpuDevice& device) {
    // The first and the last value of the answer are flags; the others aren't read.
    const auto answer = QueryPowerCapability(device, PowerCapability::QueueMode);
    return answer && answer->front() == 1 && answer->back() == 1 &&
           !SettingsOf(device).IsOn(Setting::Cm_WimQMode);
}

}  // namespace mmd
