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
    // A host that has sent a table of clocks has sent these values with it.
    if (device_.UsesClockTable()) {
        const AdapterInfo& info = InfoOf(device_);
        return {.values = {info.Hardware().encodeEngineWord, info.Hardware().encodeEngines}};
    }
    const auto answer =
        Ask<EngineReportRecord>(device_, driver_escape::kEngineReport, EngineReportRecord{.sizeAgain = 64});
    if (!answer) return {.values = {0, 1}};  // drivers that can't answer have one instance
    return {.values = answer->values, .flag = (answer->flag & 1) != 0};
}

}  // namespace mmd::first
