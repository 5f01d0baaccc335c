#include "gpu/command_scope.h"

#include <exception>
#include <mutex>
#include <new>

#include "gpu/arrival_watch.h"
#include "gpu/instruments/perf_monitor.h"
#include "gpu/packet_writer.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Set while the thread has a `MakesSurfacesOnly`: no commands reference its surfaces, and it must not submit
/// those of other threads.
thread_local bool makesSurfacesOnly = false;

}  // namespace

CommandScope::CommandScope(GpuDevice& device)
    : writer_(device.MainWriter()),
      monitor_(device.GetPerfMonitor()),
      exceptions_(std::uncaught_exceptions()) {
    constexpr uint32_t kBudget = 5000;  // dwords
    if (writer_) {
        monitor_.EnsureStarted();
        writer_->BeginCommands(kBudget, /*wantPreamble=*/true);
    } else {
        TraceFailure(TraceCategory::CommandScopes);
    }
}

/// Writes what instruments and watches want at the sequence's end. Returns false if the commands must be
/// dropped, as an exception is under way or there is no memory for that.
bool CommandScope::Finish() try {
    if (std::uncaught_exceptions() != exceptions_) return false;
    monitor_.BeforeEndOfCommands(*writer_);
    ArrivalWatch::WriteWatchFence(*writer_);
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

/// Commits the sequence or, if it can't be finished, drops it.
CommandScope::~CommandScope() {
    if (!writer_) {
        TraceFailure(TraceCategory::CommandScopes);
    } else if (Finish()) {
        writer_->EndCommands();
        monitor_.AfterEndOfCommands(*writer_);
    } else {
        writer_->AbortCommands();
        monitor_.AfterLostCommands();
        writer_->SubmitCommitted();  // earlier sequences may reference surfaces that are released next
    }
}

/// Submits the commands that may still reference surfaces: those of graphics, which collects them, and those
/// that the host has refused to run for another engine. (Kind 0 is graphics.)
void SubmitPendingWork(GpuDevice& device) {
    if (makesSurfacesOnly) return;
    const auto writer = device.MainWriter();
    if (writer && writer->Context().Written() != 0) writer->SubmitCommitted();
    for (uint32_t kind = 1; kind < kEngineKindCount; ++kind) {
        const auto other = device.GetEngineWriter(EngineKind{kind});
        if (other && other->HasRefusedWork()) other->SubmitCommitted();
    }
}

void EndSurface(std::unique_ptr<VideoSurface> surface) {
    // No other thread knows the surfaces of a `MakesSurfacesOnly`, which mustn't wait for the host's thread.
    if (!surface || makesSurfacesOnly) return;
    const auto turn = surface->AwaitUses();
    SubmitPendingWork(surface->Device());
    surface.reset();
}

MakesSurfacesOnly::MakesSurfacesOnly() { makesSurfacesOnly = true; }

MakesSurfacesOnly::~MakesSurfacesOnly() { makesSurfacesOnly = false; }

CommandLossWatch::CommandLossWatch(EngineKind engine)
    : engine_(engine), before_(CommandWriter::LostSequences(engine)) {}

Status CommandLossWatch::FailIfLost(Status status) const {
    return status == Status::Ok && CommandWriter::LostSequences(engine_) != before_ ? Status::Failed : status;
}

}  // namespace mmd
