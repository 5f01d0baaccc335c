#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "services/json_rpc_client.h"

namespace mmd {

class GpuTimestamps;
class JsonWriter;
class GpuDevice;
class RealTimeMonitorClient;
struct FrameCount;
struct ReportOrigins;

/// Reports once a frame to a performance tool what the device did since the last report: moments on the CPU,
/// times of the GPU's work, and memory. The report is a JSON text over the network.
class PerfReport {
public:
    /// What a noted moment was: these are the tool's numbers.
    enum class Moment : int32_t { BeginFrame = 0, EndFrame = 1, Flush = 2 };

    /// Returns null if the tool can't be reached. `origins` must live longer than the report.
    static std::unique_ptr<PerfReport> Create(GpuDevice& device, ReportOrigins& origins);
    PerfReport(const PerfReport&) = delete;
    PerfReport& operator=(const PerfReport&) = delete;
    ~PerfReport();

    // These note what the next report will contain: the first 1,024 moments, and as many submissions.
    void Note(Moment moment, const FrameCount& frames);
    /// Notes GPU work in the batch of `GpuTimestamps` that is written next.
    void NoteSubmission(uint32_t event, uint64_t batch, const FrameCount& frames);
    /// Removes the work of a batch that was lost. The next batch gets the same number.
    void ForgetSubmissions(uint64_t batch);

    /// Sends the report. Work that the GPU hasn't completed yet waits for the next one. Without timestamps,
    /// no GPU work is reported.
    void Send(uint32_t frame, const GpuTimestamps* timestamps);

private:
    struct HostMoment {
        uint32_t frame;       ///< how many frames had ended
        uint32_t submission;  ///< `FrameCount::submissions` at that time
        Moment moment;
        int64_t ticks;  ///< of the CPU's clock
    };
    struct Submission {
        uint32_t frame;       ///< how many frames had ended
        uint32_t submission;  ///< `FrameCount::submissions` at that time
        uint32_t event;       ///< see perf_events.h
        uint64_t batch;       ///< of `GpuTimestamps`
    };

    PerfReport(GpuDevice& device, std::unique_ptr<RealTimeMonitorClient> link, ReportOrigins& origins);

    void WriteMemory(JsonWriter& writer) const;
    void WriteMoments(JsonWriter& writer);
    bool WriteSubmissions(JsonWriter& writer, const GpuTimestamps* timestamps);
    void WriteSubmission(JsonWriter& writer, const Submission& submission, uint64_t begin, uint64_t end);
    void WriteActivity(JsonWriter& writer, uint32_t frame);
    double SecondsOf(uint64_t gpuTicks);

    GpuDevice& device_;
    const std::unique_ptr<RealTimeMonitorClient> link_;
    JsonRpcClient client_{*link_};
    ReportOrigins& origins_;
    std::vector<HostMoment> moments_;
    std::vector<Submission> submissions_;
    bool isSamplingActivity_ = false;  ///< the driver is measuring
};

}  // namespace mmd
