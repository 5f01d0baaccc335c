#include "power/power_capability.h"

#include "mmd/driver_codes.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "power/decode_power_queue.h"
#include "services/escape_block.h"
#include "services/settings.h"

namespace mmd {
namespace {

/// Sends a power state for one engine context to the kernel-mode driver, and stores the handle that the
/// driver returns. A handle of 0 creates a new power state.
Status SendForContext(GpuDevice& device, PowerStateRequest state, uint32_t& handle) {
    state.handle = handle;
    state.reserved8 = 3;  // drivers expect these two values for contexts
    state.reserved48 = 1;
    PowerStateAnswer answer;
    const auto request = RequestWith(driver_request::kPowerState, state);
    if (device.EscapeCommand(request.Bytes(), WritableBytes(answer)) != 0) return Status::Failed;
    handle = answer.handle;
    return Status::Ok;
}

}  // namespace

bool RequestsClocksOfEngines(const GpuDevice& device) {
    return SettingsOf(device).IsOn(Setting::Cm_EnableContextBasedPowerManagement);
}

std::optional<std::array<uint32_t, 4>> QueryPowerCapability(DriverEscapes& driver,
                                                            PowerCapability capability) {
    const auto request = RequestWith(driver_request::kPowerSupport, capability);
    PowerSupportAnswer answer;
    const auto room = WritableBytes(answer).first(answer.SizeFor(capability));
    if (driver.EscapeCommand(request.Bytes(), room) != 0) return {};
    return answer.values;
}

bool QueryPowerEscapeSupport(DriverEscapes& driver) {
    const auto answer = QueryPowerCapability(driver, PowerCapability::ContextRequests);
    return answer && answer->front() != 0;
}

Status RequestContextPowerState(GpuDevice& device, const EngineClocks& clocks, uint32_t& handle) {
    if (RequestsClocksOfEngines(device)) return Status::Ok;
    return SendForContext(device, {.lowestEngineClock = clocks.engine, .lowestMemoryClock = clocks.memory},
                          handle);
}

Status RequestContextPowerLimits(GpuDevice& device, const EngineLevelLimits& limits, uint32_t& handle) {
    if (RequestsClocksOfEngines(device)) return Status::Ok;
    return SendForContext(device,
                          {.lowestEngineClock = limits.lowestEngineClock,
                           .highestVideoClock = limits.highestVideoClock,
                           .highestDecodeClock = limits.highestDecodeClock,
                           .fewestUnits = limits.fewestUnits},
                          handle);
}

}  // namespace mmd
