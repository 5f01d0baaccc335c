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

/// What one context of an engine gets. The driver may give it another handle.
class ContextRequest {
public:
    ContextRequest(uint32_t handle, const EngineClocks& clocks)
        : request_(driver_request::kPowerState, {kSetClocks, handle, 3, clocks.engine, clocks.memory}) {
        request_.Put(72, uint32_t{1});
    }

    void Put(size_t offset, uint32_t value) { request_.Put(offset, value); }
    Status Send(GpuDevice& device, uint32_t& handle) const {
        EscapeBlock<140> answer{136, 136};
        if (device.EscapeCommand(request_.Bytes(), answer.Bytes()) != 0) return Status::Failed;
        handle = answer.At<uint32_t>(12);
        return Status::Ok;
    }

private:
    static constexpr uint32_t kSetClocks = 3;
    DriverRequest<156> request_;
};

bool HasEngineRequests(const GpuDevice& device) {
    return SettingsOf(device).IsOn(Setting::Cm_EnableContextBasedPowerManagement);
}

}  // namespace

std::optional<std::array<uint32_t, 4>> QueryPowerCapability(DriverEscapes& driver,
                                                            PowerCapability capability) {
    const DriverRequest<28> request(driver_request::kPowerSupport, {static_cast<uint32_t>(capability)});
    EscapeBlock<28> answer{20, 20};
    if (driver.EscapeCommand(request.Bytes(), answer.Bytes()) != 0) return {};
    return answer.At<std::array<uint32_t, 4>>(8);
}

bool QueryPowerEscapeSupport(DriverEscapes& driver) {
    const auto answer = QueryPowerCapability(driver, PowerCapability::ContextRequests);
    return answer && answer->front() != 0;
}

Status RequestContextPowerState(GpuDevice& device, const EngineClocks& clocks, uint32_t& handle) {
    return HasEngineRequests(device) ? Status::Ok : ContextRequest(handle, clocks).Send(device, handle);
}

Status RequestContextPowerFloor(GpuDevice& device, const EngineLevelLimits& limits, uint32_t& handle) {
    if (HasEngineRequests(device)) return Status::Ok;
    ContextRequest request(handle, {.engine = limits.lowestEngineClock});
    request.Put(88, limits.highestVideoClock);
    request.Put(92, limits.highestDecodeClock);
    request.Put(96, limits.fewestUnits);
    return request.Send(device, handle);
}

}  // namespace mmd
