#include "encode/first/settings/engine_report.h"

#include <algorithm>

#include "mmd/driver_codes.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/escape_block.h"

namespace mmd::first {

void EngineReport::Refresh() {
    const EngineInfo info = QueryEngineInfo();
    std::copy_n(info.values.begin(), engineValues_.size(), engineValues_.begin());
    stateFlags_ = {info.flag};
}

EngineReport::EngineInfo EngineReport::QueryEngineInfo() const {
    if (device_.UsesClockTable()) {
        const AdapterInfo& info = InfoOf(device_);
        return {.values = {info.Hardware().encodeEngineWord, info.Hardware().encodeEngines}};
    }
    const EscapeBlock<68> request{64, 64};
    EscapeBlock<68> answer{64};
    // A driver that doesn't know has one engine.
    if (device_.Escape(driver_escape::kEngineReport, request.Bytes(), answer.Bytes()) != 0)
        return {.values = {0, 1}};
    return {.values = answer.At<std::array<uint32_t, 8>>(8), .flag = (answer.At<uint8_t>(56) & 1) != 0};
}

}  // namespace mmd::first
