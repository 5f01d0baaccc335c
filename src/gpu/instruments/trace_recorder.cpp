#include "gpu/instruments/trace_recorder.h"

#include <algorithm>
#include <charconv>
#include <new>
#include <string_view>
#include <utility>

#include "gpu/instruments/perf_monitor.h"
#include "gpu/instruments/trace_dump.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_lock.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/files.h"
#include "platform/socket.h"
#include "services/log_folder.h"
#include "services/settings.h"
#include "services/thread_pool.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr uint32_t kBufferBytes = 0x800000;  // for each shader engine
constexpr uint32_t kRecordFrames = 2;        // a value of the setting EnableThreadTracing
constexpr uint32_t kMostDumpsUnderway = 2;   // a slow disk must not fill the memory

/// Sends a record to the trace host or, if there is none or it fails, saves it to a file.
void WriteOut(const TraceDump& dump, const std::string& path, platform::Connection* host) {
    const bool isSent = host && dump.Send(*host);
    if (!isSent && !dump.Save(path)) TraceFailure(TraceCategory::Performance);
}

}  // namespace

/// Saves or sends a record on the thread pool.
class TraceRecorder::DumpTask : public PoolTask {
public:
    DumpTask(TraceRecorder& recorder, TraceDump dump, std::string path)
        : PoolTask(&recorder), recorder_(recorder), dump_(std::move(dump)), path_(std::move(path)) {
        ++recorder_.dumpsUnderway_;
    }
    ~DumpTask() override { --recorder_.dumpsUnderway_; }

    void Run() override { WriteOut(dump_, path_, recorder_.host_.get()); }

private:
    TraceRecorder& recorder_;
    const TraceDump dump_;
    const std::string path_;
};

TraceRecorder::TraceRecorder(GpuDevice& device, const FrameCount& frames)
    : device_(device),
      frames_(frames),
      mode_(SettingsOf(device).GetValue(Setting::EnableThreadTracing)),
      firstFrame_(SettingsOf(device).GetValue(Setting::ThreadTracingFrameStart)),
      frameCount_(SettingsOf(device).GetValue(Setting::ThreadTracingFrameCount)),
      pool_(SettingsOf(device).IsOn(Setting::ThreadTracingDumpAsync) ? PoolOf(device) : nullptr),
      trace_(device) {}

/// Ends the trace, and waits for records that are being saved.
TraceRecorder::~TraceRecorder() {
    trace_.Stop();
    device_.MainWriter()->SubmitCommitted();
    if (pool_) pool_->Flush(WorkerKind::TraceDumps, this);
}

std::unique_ptr<TraceRecorder> TraceRecorder::Create(GpuDevice& device, const FrameCount& frames) {
    std::unique_ptr<TraceRecorder> recorder(new TraceRecorder(device, frames));
    return recorder->Initialize() ? std::move(recorder) : nullptr;
}

/// Reads the settings and gets what a trace needs. Returns false if the GPU can't trace as they say, or
/// without memory for records. Without the trace host, these become files.
bool TraceRecorder::Initialize() {
    const Settings& settings = SettingsOf(device_);
    ThreadTraceParameters parameters;
    parameters.words[ThreadTraceParameters::kTargetUnit] = settings.GetValue(Setting::ThreadTracingTargetCu);
    parameters.words[ThreadTraceParameters::kTargetArray] = settings.GetValue(Setting::ThreadTracingTargetSh);
    if (!ReadSelection(parameters) || !trace_.SetParameters(parameters)) return false;
    folder_ =
        platform::AsFolder(std::string(settings.GetText(TextSetting::ThreadTracingDumpPath).value_or("")));
    if (folder_.empty()) folder_ = GetLogFolder();
    if (const auto list = settings.GetText(TextSetting::ThreadTracingPerfCounters)) AddCounters(*list);
    if (const auto address = settings.GetText(TextSetting::ThreadTracingHostAddress)) ConnectToHost(*address);
    return trace_.CreateResultSurface() == Status::Ok && CreateBuffers();
}

/// Reads which work to record: sections, which `PerfScope` marks, or events, the numbers of GPU programs'
/// jobs. If the settings have lists of both, that of the sections counts.
bool TraceRecorder::ReadSelection(ThreadTraceParameters& parameters) {
    const Settings& settings = SettingsOf(device_);
    const auto sections = settings.GetText(TextSetting::ThreadTracingFilters);
    const auto events = settings.GetText(TextSetting::ThreadTracingShaders);
    if (!sections && !events) return true;
    selection_ = sections ? TraceSelection::Parse(*sections, TraceSelection::Of::Sections)
                          : TraceSelection::Parse(*events, TraceSelection::Of::Events);
    parameters.words[ThreadTraceParameters::kSelection] = 1;  // the trace can be paused during other work
    return selection_.has_value();
}

/// Selects the GPU counters whose numbers are in the list. Everything between digits separates them.
void TraceRecorder::AddCounters(std::string_view list) {
    constexpr std::string_view kDigits = "0123456789";
    size_t slot = 0;
    while (true) {
        list.remove_prefix(std::min(list.find_first_of(kDigits), list.size()));
        if (list.empty()) return;
        uint32_t id = 0;
        const auto [end, error] = std::from_chars(list.data(), list.data() + list.size(), id);
        if (error == std::errc{} && trace_.AddCounter(id, slot)) ++slot;
        list.remove_prefix(static_cast<size_t>(end - list.data()));
    }
}

/// Connects to the trace host at an IPv4 address. Without it, records become files.
void TraceRecorder::ConnectToHost(std::string_view address) {
    if (const auto ipv4 = platform::ParseIpv4(address))
        host_ = platform::Connection::Open(platform::Connection::Kind::Stream, *ipv4, kTraceHostPort);
    if (!host_) TraceFailure(TraceCategory::Performance);
}

bool TraceRecorder::CreateBuffers() {
    // A trace file has space for four. GPUs with more engines aren't traced, as each needs a buffer.
    constexpr uint32_t kMostEngines = 4;
    buffers_.resize(std::min(trace_.GetEngineCount(), kMostEngines));
    return !buffers_.empty() && std::ranges::all_of(buffers_, [&](OwnedSurface& buffer) {
        return CreateSurface(device_, buffer, kBufferBytes, 1, SurfaceFormat::X8,
                             {.heapType = HeapType::Staging, .flags = 0, .cpuUse = CpuUse::Reads}) ==
               Status::Ok;
    });
}

bool TraceRecorder::RecordsFrames() const { return mode_ == kRecordFrames && frames_.hasBegun; }

/// Whether the settings want the current frame recorded. Work before the first frame is recorded, too.
bool TraceRecorder::IsInWindow() const {
    const uint32_t afterFirst = frames_.ended - firstFrame_;  // a huge number for frames before `firstFrame_`
    return !frames_.hasBegun || afterFirst < frameCount_;
}

/// Starts a trace, unless one runs or too many are still being saved.
void TraceRecorder::Start() {
    if (!trace_.IsIdle() || dumpsUnderway_ >= kMostDumpsUnderway) return;
    std::vector<const HwSurface*> planes;
    for (const OwnedSurface& buffer : buffers_) planes.push_back(buffer->MainPlane());
    hasRecord_ = trace_.Start(planes, kBufferBytes);
    wantsClock_ = hasRecord_;
}

void TraceRecorder::Apply(TraceSelection::Change change) {
    if (change == TraceSelection::Change::Resume) trace_.Resume();
    if (change == TraceSelection::Change::Pause) trace_.Pause();
}

void TraceRecorder::BeginFrame() {
    if (RecordsFrames() && IsInWindow()) Start();
}

/// Ends the record of a frame, and saves or sends it.
void TraceRecorder::EndFrame() {
    if (!RecordsFrames() || !IsInWindow()) return;
    trace_.Stop();
    Dump();
}

/// Notes which work follows in the open sequence, and marks its beginning in the record. If each sequence has
/// a record of its own, its first work starts that record.
void TraceRecorder::BeginSubmission(uint32_t event, uint32_t job) {
    event_ = event;
    lastJob_ = job;
    if (job != kKernelJob) jobEvent_ = event;
    if (!IsInWindow()) return;
    if (!RecordsFrames()) Start();
    if (wantsClock_) {  // each record begins with a marker of the clock
        if (const auto clock = InfoOf(device_).GetEngineClock(device_))
            WriteMarker(TraceMarker::EngineClock, *clock);
        wantsClock_ = false;
    }
    if (selection_) Apply(selection_->BeginEvent(event));
    WriteMarker(TraceMarker::SubmissionBegin, event);
}

/// Marks the end of the sequence's work. Without an event, as for copies, it counts as part of the last job.
void TraceRecorder::EndSequence() {
    const uint32_t event = std::exchange(event_, std::nullopt).value_or(jobEvent_);
    if (!IsInWindow()) return;
    WriteMarker(TraceMarker::SubmissionEnd, event);
    if (selection_) Apply(selection_->EndEvent(event));
    if (!RecordsFrames()) trace_.Stop();
}

void TraceRecorder::AfterSequence() {
    if (!RecordsFrames() && IsInWindow()) Dump();
}

/// Marks the beginning of a section in the record of a frame. Resumes the trace first if it's selected.
void TraceRecorder::EnterSection(uint32_t section) {
    if (!RecordsFrames()) return;
    if (selection_) Apply(selection_->EnterSection(section));
    WriteMarker(TraceMarker::SectionBegin, section);
}

/// Marks the end of a section in the record of a frame, before pausing the trace if nothing else is selected.
void TraceRecorder::LeaveSection(uint32_t section) {
    if (!RecordsFrames()) return;
    WriteMarker(TraceMarker::SectionEnd, section);
    if (selection_) Apply(selection_->LeaveSection(section));
}

void TraceRecorder::BeginBlit() {
    if (IsInWindow()) WriteMarker(TraceMarker::BlitBegin, 0);
}

void TraceRecorder::EndBlit() {
    if (IsInWindow()) WriteMarker(TraceMarker::BlitEnd, 0);
}

void TraceRecorder::WriteMarker(TraceMarker kind, uint32_t value) {
    trace_.WriteMarker(MakeTraceMarker(kind, value));
}

/// Saves or sends the last record. Its commands are submitted first, so that the GPU completes it.
void TraceRecorder::Dump() {
    if (!hasRecord_) return;
    hasRecord_ = false;
    device_.MainWriter()->SubmitCommitted();
    try {
        WriteDump();
    } catch (const std::bad_alloc&) {
        TraceFailure(TraceCategory::Performance);
    }
}

/// Collects what the GPU has recorded, and has it saved or sent.
void TraceRecorder::WriteDump() {
    const ThreadTraceParameters& parameters = trace_.GetParameters();
    TraceDump dump{.header = {.family = InfoOf(device_).GetFamilyId(), .frame = frames_.ended},
                   .targetUnit = parameters.words[ThreadTraceParameters::kTargetUnit],
                   .targetArray = parameters.words[ThreadTraceParameters::kTargetArray]};
    for (uint32_t engine = 0; engine < buffers_.size(); ++engine) dump.engines.push_back(ReadEngine(engine));
    std::string path = folder_ + MakeTraceFileName(frames_.ended, RecordsFrames() ? std::nullopt : lastJob_);
    if (!pool_) return WriteOut(dump, path, host_.get());
    pool_->Push(WorkerKind::TraceDumps, std::make_unique<DumpTask>(*this, std::move(dump), std::move(path)));
}

/// Returns what the GPU has recorded for an engine, or nothing if it can't be read.
std::vector<std::byte> TraceRecorder::ReadEngine(uint32_t engine) {
    const uint32_t bytes = std::min(trace_.GetEngineDataSize(engine), kBufferBytes);
    if (bytes == 0) return {};
    const SurfaceLock lock(*buffers_[engine], VideoSurface::kReadOnly);
    if (lock.Result() != Status::Ok) return {};
    const std::span<const std::byte> data = lock.Bytes().first(bytes);
    return {data.begin(), data.end()};
}

}  // namespace mmd
