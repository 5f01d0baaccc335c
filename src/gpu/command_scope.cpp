#include "gpu/command_scope.h"

#include "gpu/instruments/perf_monitor.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "services/trace.h"

namespace mmd {
namespace {

thread_local bool makesSurfacesOnly = false;

}  // namespace

CommandScope::CommandScope(GpuDevice& device)
    : turn_(device.GraphicsLock()), monitor_(device.GetPerfMonitor()), writer_(device.MainWriter()) {
    constexpr uint32_t kBudget = 5000;
    if (writer_) {
        monitor_.EnsureStarted();
        writer_->BeginCommands(kBudget, true);
    } else {
        TracePoint(TraceCategory::CommandScopes);
    }
}

CommandScope::~CommandScope() {
    if (writer_) {
        monitor_.BeforeEndOfCommands();
        writer_->EndCommands();
        monitor_.AfterEndOfCommands();
    } else {
        TracePoint(TraceCategory::CommandScopes);
    }
}

void SubmitRest(GpuDevice& device) {
    if (makesSurfacesOnly) return;
    const std::scoped_lock turn(device.GraphicsLock());
    PacketWriter* const writer = device.MainWriter();
    if (writer && writer->Context().Written() != 0) writer->SubmitAndTime();
    for (uint32_t kind = 1; kind < kEngineKindCount; ++kind) {
        PacketWriter* const other = device.GetEngineWriter(EngineKind{kind});
        if (other && other->IsHeldBack()) other->SubmitAndTime();
    }
}

MakesSurfacesOnly::MakesSurfacesOnly() { makesSurfacesOnly = true; }

MakesSurfacesOnly::~MakesSurfacesOnly() { makesSurfacesOnly = false; }

SequenceWatch::SequenceWatch(const CommandWriter& writer)
    : writer_(writer), lost_(writer.CountLostSequences()) {}

SequenceWatch::SequenceWatch(GpuDevice& device) : SequenceWatch(*device.MainWriter()) {}

Status SequenceWatch::Judge(Status status) const {
    return status == Status::Ok && writer_.CountLostSequences() != lost_ ? Status::Failed : status;
}

}  // namespace mmd
