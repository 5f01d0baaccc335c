/*
 * Measures the GPU time of command sequences with a pair of timestamps around each. OnSubmit
 * begins a measurement and BeforeEndOfCommands ends it; AfterEndOfCommands can then submit, wait
 * and store the result. The timestamps pointer stays null unless the start succeeded, and these
 * steps then measure nothing.
 */
#include "gpu/perf_monitor.h"

#include <new>

#include "gpu/gpu_timestamps.h"
#include "gpu/packet_writer.h"
#include "gpu/perf_events.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {

PerfMonitor::PerfMonitor(MmdDeviceBase& device) : device_(device) {}
// Defined here because unique_ptr needs the complete GpuTimestamps to delete it, and the header
// only declares that class.
PerfMonitor::~PerfMonitor() = default;

void PerfMonitor::EnsureStarted() {
    if (isStarted_) return;
    const Settings& settings = device_.Adapter().GetSettings();
    const bool timestamps = settings.IsOn(Setting::EnablePerformanceTesting);
    if (!timestamps && !settings.IsOn(Setting::EnableThreadTracing)) return;
    // Set before the start is tried, so a failure isn't retried at every call, only after Stop.
    // With both settings off it stays false, and the next call reads them again.
    isStarted_ = true;
    if (timestamps) StartTimestamps();
}

void PerfMonitor::StartTimestamps() {
    try {
        auto timestamps = std::make_unique<GpuTimestamps>(device_);
        if (timestamps->Create() == Status::Ok) timestamps_ = std::move(timestamps);
    } catch (const std::bad_alloc&) {
    }
    if (!timestamps_) TracePoint(TraceCategory::Performance);
}

void PerfMonitor::Stop() {
    if (!isStarted_) return;
    device_.MainWriter()->SubmitAndTime();
    timestamps_.reset();
    isStarted_ = false;
}

void PerfMonitor::OnSubmit(uint32_t /*event*/) {
    if (timestamps_) timestamps_->Begin();
}

void PerfMonitor::BeforeEndOfCommands() {
    if (timestamps_) timestamps_->End();
}

void PerfMonitor::AfterEndOfCommands() {
    if (device_.Adapter().GetSettings().GetValue(Setting::SubmitOnDraw) != 1) return;
    device_.MainWriter()->SubmitAndTime();
    if (!timestamps_) return;
    constexpr platform::ms kLimit{2000};  // for a GPU that hangs
    const uint64_t batch = timestamps_->Newest();
    if (!timestamps_->WaitUntilDone(batch, kLimit)) return TracePoint(TraceCategory::Performance);
    // After a timeout or without a result, the previous time stays in place.
    if (const auto times = timestamps_->Find(batch)) {
        lastSubmissionSeconds_ = GpuTicksToSeconds(device_.Adapter().Info(), times->end - times->begin);
    }
}

void PerfMonitor::EnterSection(uint32_t section) {
    // Valid numbers end at kPerfSections - 1.
    if (section >= kPerfSections) TracePoint(TraceCategory::Performance);
}

void PerfMonitor::LeaveSection(uint32_t section) {
    if (section >= kPerfSections) TracePoint(TraceCategory::Performance);
}

}  // namespace mmd
