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
    stateFlags_ = {/*kForbidsDisplays=*/info.forbidsDisplays};
}

EngineReport::EngineInfo EngineReport::QueryEngineInfo() const {
    // Hosts that send a table of clocks have sent the first two values with the adapter's properties.
    if (device_.UsesHostClockTable()) {
        const AdapterInfo& info = InfoOf(device_);
        return {.values = {info.Hardware().encodeEngineWord, info.Hardware().encodeEngines}};
    }
    const EngineReportRecord question{.sizeAgain = EngineReportRecord{}.size};
    const auto answer = Ask<EngineReportRecord>(device_, driver_escape::kEngineReport, question);
    if (!answer) return {.values = {0, /*instances=*/1}};  // the driver doesn't know the question
    return {.values = answer->values, .forbidsDisplays = (answer->flag & 1) != 0};
}

}  // namespace mmd::first
