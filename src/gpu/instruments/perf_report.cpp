#include "gpu/instruments/perf_report.h"

#include <algorithm>
#include <array>
#include <span>

#include "gpu/instruments/gpu_timestamps.h"
#include "gpu/instruments/perf_events.h"
#include "gpu/instruments/perf_monitor.h"
#include "gpu/resource_module.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "module/engine_activity.h"
#include "platform/clock.h"
#include "services/monitor_client.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr size_t kMostEntries = 1024;  // most entries of a report

void WriteMember(JsonWriter& writer, std::string_view key, uint64_t value) {
    writer.WriteKey(key);
    constexpr uint64_t kMost = INT32_MAX;  // the largest number that the tool reads
    writer.WriteInt(static_cast<int32_t>(std::min(value, kMost)));
}

void WriteSeconds(JsonWriter& writer, std::string_view key, double value) {
    writer.WriteKey(key);
    writer.WriteDouble(value);
}

void WriteName(JsonWriter& writer, std::string_view name) {
    writer.WriteKey("name");
    writer.WriteString(name);
}

}  // namespace

PerfReport::PerfReport(GpuDevice& device, std::unique_ptr<RealTimeMonitorClient> link, ReportOrigins& origins)
    : device_(device), link_(std::move(link)), origins_(origins) {
    moments_.reserve(kMostEntries);
    submissions_.reserve(kMostEntries);
}

PerfReport::~PerfReport() {
    if (isSamplingActivity_) device_.Adapter().Activity().QueryEngineState(device_, ActivityQuery::Stop);
}

/// Connects to the tool at the address that the settings name.
std::unique_ptr<PerfReport> PerfReport::Create(GpuDevice& device, ReportOrigins& origins) {
    const Settings& settings = SettingsOf(device);
    auto link =
        RealTimeMonitorClient::Create(settings.GetValue(Setting::RealTimeMonitorIP),
                                      static_cast<uint16_t>(settings.GetValue(Setting::RealTimeMonitorPort)),
                                      MonitorMessageKind::Performance);
    if (!link) return nullptr;
    return std::unique_ptr<PerfReport>(new PerfReport(device, std::move(link), origins));
}

void PerfReport::Note(Moment moment, const FrameCount& frames) {
    if (moments_.size() < kMostEntries)
        moments_.push_back({frames.ended, frames.submissions, moment, platform::Ticks()});
}

void PerfReport::NoteSubmission(uint32_t event, uint64_t batch, const FrameCount& frames) {
    if (submissions_.size() < kMostEntries)
        submissions_.push_back({frames.ended, frames.submissions, event, batch});
}

void PerfReport::ForgetSubmissions(uint64_t batch) {
    std::erase_if(submissions_, [batch](const Submission& submission) { return submission.batch == batch; });
}

/// Sends a report with everything that was noted since the last one.
void PerfReport::Send(uint32_t frame, const GpuTimestamps* timestamps) {
    JsonWriter& writer = client_.BeginReport();
    writer.BeginObject();
    WriteMember(writer, "frame", frame);
    WriteMemory(writer);
    WriteMoments(writer);
    const bool isComplete = WriteSubmissions(writer, timestamps);
    writer.WriteKey("completeFrame");
    writer.WriteBool(isComplete);
    if (SettingsOf(device_).IsOn(Setting::RealTimeCacMonitoring)) WriteActivity(writer, frame);
    writer.End();
    if (!client_.SendReport()) TraceFailure(TraceCategory::Json);
}

/// Adds the memory that surfaces take. The keys are in the order of `SurfaceMemoryStats::Counter`.
void PerfReport::WriteMemory(JsonWriter& writer) const {
    constexpr std::array<std::string_view, SurfaceMemoryStats::kCounters> kKeys{
        "total", "decoder",  "external", "internal",       "system", "agp",
        "local", "nonLocal", "pciGart",  "localInvisible", "other"};
    const SurfaceMemoryStats& stats = device_.GetResourceModule().Stats();
    writer.WriteKey("memory");
    writer.BeginObject();
    for (size_t i = 0; i < kKeys.size(); ++i) WriteMember(writer, kKeys[i], static_cast<uint64_t>(stats[i]));
    writer.End();
}

/// Adds the moments that were noted on the CPU, in seconds since the first one that was ever reported.
void PerfReport::WriteMoments(JsonWriter& writer) {
    constexpr std::array<std::string_view, 3> kNames{"BeginFrame", "EndFrame", "Flush"};
    writer.WriteKey("host");
    writer.BeginArray();
    for (const HostMoment& moment : moments_) {
        if (origins_.cpuTicks == 0) origins_.cpuTicks = moment.ticks;
        writer.BeginObject();
        WriteMember(writer, "frame", moment.frame);
        WriteMember(writer, "submission", moment.submission);
        const auto id = static_cast<size_t>(moment.moment);
        WriteMember(writer, "id", id);
        WriteSeconds(writer, "timestamp",
                     static_cast<double>(moment.ticks - origins_.cpuTicks) / platform::kTicksPerSecond);
        WriteName(writer, kNames[id]);
        writer.End();
    }
    writer.End();
    moments_.clear();
}

/// Adds the work that the GPU has completed, with its times, and forgets this work. Returns false if some
/// work isn't in the report, because the GPU hasn't completed it yet or because its times are lost.
bool PerfReport::WriteSubmissions(JsonWriter& writer, const GpuTimestamps* timestamps) {
    // The GPU works in the order of the batches: up to the last completed one, all are done or were lost.
    const auto last = std::find_if(submissions_.rbegin(), submissions_.rend(), [&](const Submission& each) {
        return timestamps && each.batch <= timestamps->Newest() && timestamps->IsDone(each.batch);
    });
    const std::span done(submissions_.begin(), last.base());
    size_t lost = 0;
    writer.WriteKey("compute");
    writer.BeginArray();
    for (const Submission& submission : done) {
        const auto times = timestamps->Find(submission.batch);
        if (!times) {
            ++lost;
            continue;
        }
        WriteSubmission(writer, submission, times->begin, times->end);
    }
    writer.End();
    const bool isComplete = done.size() == submissions_.size() && lost == 0;
    submissions_.erase(submissions_.begin(), last.base());
    return isComplete;
}

/// Adds GPU work that took from `begin` to `end`, in ticks of the GPU's clock.
void PerfReport::WriteSubmission(JsonWriter& writer, const Submission& submission, uint64_t begin,
                                 uint64_t end) {
    writer.BeginObject();
    WriteMember(writer, "frame", submission.frame);
    WriteMember(writer, "submission", submission.submission);
    writer.WriteKey("id");
    writer.WriteInt(static_cast<int32_t>(submission.event));  // -1 for work without an event
    WriteSeconds(writer, "begin", SecondsOf(begin));
    WriteSeconds(writer, "end", SecondsOf(end));
    if (!IsPerfEvent(submission.event)) WriteName(writer, "Invalid");
    writer.End();
}

/// Adds how busy the GPU is, under the tool's own names. The first report only has the driver start to
/// measure that, and contains no results.
void PerfReport::WriteActivity(JsonWriter& writer, uint32_t frame) {
    ActivitySource& source = device_.Adapter().Activity();
    writer.WriteKey("cac");
    writer.BeginObject();
    EngineActivity activity;
    if (!isSamplingActivity_) {
        isSamplingActivity_ = source.QueryEngineState(device_, ActivityQuery::Start) == Status::Ok;
    } else if (source.QueryEngineState(device_, ActivityQuery::Read, &activity) == Status::Ok) {
        WriteMember(writer, "frame", frame);
        WriteMember(writer, "total", activity.total);
        WriteMember(writer, "gpu", activity.graphics);
        WriteMember(writer, "wim", activity.video);
        WriteMember(writer, "sclk", activity.engineClock);
        WriteMember(writer, "dclk", activity.decodeClock);
        WriteMember(writer, "vclk", activity.videoClock);
        WriteSeconds(writer, "start", SecondsOf(activity.start));
        WriteSeconds(writer, "end", SecondsOf(activity.end));
    }
    writer.End();
}

/// Returns the seconds since the first GPU time that was ever reported: negative ones for an earlier time.
double PerfReport::SecondsOf(uint64_t gpuTicks) {
    if (origins_.gpuTicks == 0) origins_.gpuTicks = gpuTicks;
    const AdapterInfo& info = InfoOf(device_);
    return gpuTicks >= origins_.gpuTicks ? GpuTicksToSeconds(info, gpuTicks - origins_.gpuTicks)
                                         : -GpuTicksToSeconds(info, origins_.gpuTicks - gpuTicks);
}

}  // namespace mmd
