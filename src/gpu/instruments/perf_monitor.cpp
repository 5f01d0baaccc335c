#include "gpu/instruments/perf_monitor.h"

#include <mutex>
#include <new>

#include "gpu/instruments/gpu_timestamps.h"
#include "gpu/instruments/perf_events.h"
#include "gpu/instruments/perf_report.h"
#include "gpu/instruments/trace_recorder.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "module/process_state.h"
#include "services/settings.h"
#include "services/software_counters.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Returns what `create` makes, or null if it fails or if there is no memory.
template <typename Create>
auto TryCreate(Create create) noexcept -> decltype(create()) {
    try {
        if (auto instrument = create()) return instrument;
    } catch (const std::bad_alloc&) {
    }
    TraceFailure(TraceCategory::Performance);
    return nullptr;
}

}  // namespace

PerfMonitor::PerfMonitor(GpuDevice& device) : device_(device) {}
PerfMonitor::~PerfMonitor() = default;

/// Starts the instruments that the settings ask for. Counters and reports only start along with timestamps
/// or a trace. An instrument that can't be made is left out.
void PerfMonitor::EnsureStarted() {
    if (isStarted_) return;
    const Settings& settings = SettingsOf(device_);
    const bool wantsTimestamps = settings.IsOn(Setting::EnablePerformanceTesting);
    const bool wantsTrace = settings.IsOn(Setting::EnableThreadTracing);
    if (!wantsTimestamps && !wantsTrace) return;
    isStarted_ = true;

    constexpr uint32_t kCount = 1, kCountAndList = 2;  // the second one also lists each event
    const uint32_t counting = settings.GetValue(Setting::SoftwareCounters);
    if (counting == kCount || counting == kCountAndList)
        counters_ = TryCreate([&] { return ProcessState::Get()->counters.Get(counting == kCountAndList); });
    shownCounters_ = counters_.get();
    if (wantsTimestamps) timestamps_ = TryCreate([&] { return GpuTimestamps::Create(device_); });
    shownTimestamps_ = timestamps_.get();
    if (wantsTrace) trace_ = TryCreate([&] { return TraceRecorder::Create(device_, frames_); });
    isTracing_ = trace_ != nullptr;
    if (settings.IsOn(Setting::RealTimeMonitoring))  // last, so that it doesn't report the others' start
        report_ = TryCreate([&] { return PerfReport::Create(device_, origins_); });
}

/// Ends all instruments, the timestamps last: commands that reference their memory are submitted before.
void PerfMonitor::Stop() {
    if (!isStarted_) return;
    report_.reset();
    shownCounters_ = nullptr;
    counters_.reset();
    isTracing_ = false;
    trace_.reset();
    device_.MainWriter()->SubmitCommitted();
    shownTimestamps_ = nullptr;
    timestamps_.reset();
    isStarted_ = false;
}

/// Starts the instruments, notes that a frame begins, and sends what was noted since the last report.
void PerfMonitor::BeginFrame() {
    const std::scoped_lock turn(device_.GraphicsLock());
    EnsureStarted();
    if (report_) {
        report_->Note(PerfReport::Moment::BeginFrame, frames_);
        try {
            report_->Send(frames_.ended, timestamps_.get());
        } catch (const std::bad_alloc&) {
            TraceFailure(TraceCategory::Json);
        }
    }
    frames_.hasBegun = true;
    if (counters_) counters_->Increment(SoftwareCounters::kFrames);
    if (trace_) trace_->BeginFrame();
}

/// Ends the frame's trace, and notes the moment for the next report.
void PerfMonitor::EndFrame() {
    const std::scoped_lock turn(device_.GraphicsLock());
    if (trace_) trace_->EndFrame();
    if (report_) report_->Note(PerfReport::Moment::EndFrame, frames_);
    ++frames_.ended;
}

void PerfMonitor::CountPicture() {
    // Without the lock, so that decoders needn't wait for frames that are being drawn.
    if (SoftwareCounters* const counters = shownCounters_) counters->Increment(SoftwareCounters::kPictures);
}

void PerfMonitor::OnJob(uint32_t job) { OnSubmit(PerfEventOfJob(job), job); }
void PerfMonitor::OnKernel(uint32_t kernel) { OnSubmit(PerfEventOfKernel(kernel), kKernelJob); }

/// Notes work that follows in the stream, and has the GPU write its clock before it.
void PerfMonitor::OnSubmit(uint32_t event, uint32_t job) {
    if (timestamps_) {
        const auto writer = device_.MainWriter();
        timestamps_->Begin(*writer);
        if (report_) report_->NoteSubmission(event, timestamps_->Newest() + 1, frames_);
    }
    if (trace_) trace_->BeginSubmission(event, job);
}

/// Has the GPU write its clock after the sequence, and ends what the trace records of it.
void PerfMonitor::BeforeEndOfCommands(PacketWriter& writer) {
    hasStamp_ = timestamps_ && timestamps_->End(writer);
    if (trace_) trace_->EndSequence();
}

/// Forgets the sequence's work if the host has refused it. With a developer's setting, submits the sequence
/// at once and measures its GPU time.
void PerfMonitor::AfterEndOfCommands(PacketWriter& writer) {
    const bool isLost = !writer.Context().HasRoomFor(0);
    if (hasStamp_ && isLost) timestamps_->ForgetNewest();
    // A lost batch isn't counted, so its number is the one after the newest.
    if (report_ && timestamps_ && isLost) report_->ForgetSubmissions(timestamps_->Newest() + 1);
    constexpr uint32_t kSubmitEachSequence = 1;
    if (SettingsOf(device_).GetValue(Setting::SubmitOnDraw) == kSubmitEachSequence) {
        writer.SubmitCommitted();
        if (timestamps_) MeasureLastSubmission();
    }
    if (trace_) trace_->AfterSequence();
}

/// Removes the sequence's work from the reports, as the GPU never got it.
void PerfMonitor::AfterLostCommands() {
    hasStamp_ = false;
    if (report_ && timestamps_) report_->ForgetSubmissions(timestamps_->Newest() + 1);
}

/// Waits until the GPU has completed the last sequence, and takes its time.
void PerfMonitor::MeasureLastSubmission() {
    constexpr platform::ms kLimit{2000};  // for a GPU that hangs
    const uint64_t batch = timestamps_->Newest();
    if (!timestamps_->WaitUntilDone(batch, kLimit)) return TraceFailure(TraceCategory::Performance);
    if (const auto times = timestamps_->Find(batch))
        lastSubmissionSeconds_ = GpuTicksToSeconds(InfoOf(device_), times->end - times->begin);
}

void PerfMonitor::BeforeFlush() {
    if (trace_) trace_->WriteMarker(TraceMarker::Flush, 0);
}

void PerfMonitor::AfterFlush() {
    if (report_) report_->Note(PerfReport::Moment::Flush, frames_);
    ++frames_.submissions;
}

template <typename Mark>
void PerfMonitor::MarkTrace(const Mark& mark) {
    if (!isTracing_) return;
    const std::scoped_lock turn(device_.GraphicsLock());
    if (trace_) mark(*trace_);
}

void PerfMonitor::EnterSection(uint32_t section) {
    if (section >= kPerfSections) TraceFailure(TraceCategory::Performance);
    MarkTrace([section](TraceRecorder& trace) { trace.EnterSection(section); });
}

void PerfMonitor::LeaveSection(uint32_t section) {
    if (section >= kPerfSections) TraceFailure(TraceCategory::Performance);
    MarkTrace([section](TraceRecorder& trace) { trace.LeaveSection(section); });
}

void PerfMonitor::BeginBlit() {
    MarkTrace([](TraceRecorder& trace) { trace.BeginBlit(); });
}

void PerfMonitor::EndBlit() {
    MarkTrace([](TraceRecorder& trace) { trace.EndBlit(); });
}

}  // namespace mmd
