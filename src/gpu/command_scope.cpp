#include "gpu/command_scope.h"

#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "services/trace.h"

namespace mmd {

CommandScope::CommandScope(MmdDeviceBase& device) : writer_(device.MainWriter()) {
    constexpr uint32_t kBudget = 5000;
    if (writer_) {
        writer_->BeginCommands(kBudget, true);
    } else {
        TracePoint(TraceCategory::CommandScopes);
    }
}

CommandScope::~CommandScope() {
    if (writer_) {
        writer_->EndCommands();
    } else {
        TracePoint(TraceCategory::CommandScopes);
    }
}

}  // namespace mmd
