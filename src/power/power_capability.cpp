#include "power/power_capability.h"

#include "services/driver_escapes.h"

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

}  // namespace mmd
