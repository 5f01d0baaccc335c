#include "power/power_capability.h"

#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"

namespace mmd {

std::optional<std::array<uint32_t, 4>> QueryPowerCapability(DriverEscapes& driver,
                                                            PowerCapability capability) {
    constexpr uint32_t kCommand = 0x00C00001;
    const DriverRequest<28> request(kCommand, {static_cast<uint32_t>(capability)});
    EscapeBlock<28> answer{20, 20};
    if (driver.EscapeCommand(request.Bytes(), answer.Bytes()) != 0) return {};
    return answer.At<std::array<uint32_t, 4>>(8);
}

bool QueryPowerEscapeSupport(DriverEscapes& driver) {
    const auto answer = QueryPowerCapability(driver, PowerCapability::ContextRequests);
    return answer && answer->front() != 0;
}

Status RequestContextPowerState(MmdDeviceBase& device, const EngineClocks& clocks, uint32_t& handle) {
    if (device.Adapter().GetSettings().IsOn(Setting::Cm_EnableContextBasedPowerManagement)) return Status::Ok;
    constexpr uint32_t kCommand = 0x00C00033;
    constexpr uint32_t kSetClocks = 3;
    DriverRequest<156> request(kCommand, {kSetClocks, handle, 3, clocks.engine, clocks.memory});
    request.Put(72, uint32_t{1});
    EscapeBlock<140> answer{136, 136};
    if (device.EscapeCommand(request.Bytes(), answer.Bytes()) != 0) return Status::Failed;
    handle = answer.At<uint32_t>(12);
    return Status::Ok;
}

}  // namespace mmd
