#include "encode/first/settings/engine_report.h"

#include <algorithm>

#include "mmd/driver_answers.h"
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
    const auto answer =
        Ask<EngineReportRecord>(device_, driver_escape::kEngineReport, EngineReportRecord{.sizeAgain = 64});
    if (!answer) return {.values = {0, 1}};  // a driver that doesn't know has one engine
    return {.values = answer->values, .flag = (answer->flag & 1) != 0};
}

}  // namespace mmd::first
