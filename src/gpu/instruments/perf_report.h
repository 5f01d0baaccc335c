#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "gpu/instruments/perf_state.h"
#include "services/json_rpc_client.h"

namespace mmd {

class GpuTimestamps;
class JsonWriter;
class GpuDevice;
class RealTimeMonitorClient;

/// Tells a performance tool once a frame what the device did since the last report.
class PerfReport {
public:
    enum class Moment : int32_t { BeginFrame = 0, EndFrame = 1, Flush = 2 };

    /// Null when there is no way to the tool. `origins` outlive the report.
    static std::unique_ptr<PerfReport> Create(GpuDevice& device, ReportOrigins& origins);
    PerfReport(const PerfReport&) = delete;
    PerfReport& operator=(const PerfReport&) = delete;
    ~PerfReport();

    // Until the next report there is room for 1,024 of each.
    void Note(Moment moment, const FrameCount& frames);
    /// GPU work of the batch that is written next.
    void NoteSubmission(uint32_t event, uint64_t batch, const FrameCount& frames);
    /// The batch was lost. The next one gets its number.
    void ForgetSubmissions(uint64_t batch);

    /// Work that the GPU hasn't done yet stays for the next report. Without timestamps none is told.
    void Send(uint32_t frame, const GpuTimestamps* timestamps);

private:
    struct HostMoment {
        uint32_t frame;
        uint32_t submission;
        Moment moment;
        int64_t ticks;
    };
    struct Submission {
        uint32_t frame;
        uint32_t submission;
        uint32_t event;
        uint64_t batch;
    };

    PerfReport(GpuDevice& device, std::unique_ptr<RealTimeMonitorClient> link, ReportOrigins& origins);

    void WriteMemory(JsonWriter& writer) const;
    void WriteMoments(JsonWriter& writer);
    /// False when some submission wasn't told.
    bool WriteSubmissions(JsonWriter& writer, const GpuTimestamps* timestamps);
    void WriteActivity(JsonWriter& writer, uint32_t frame);
    double SecondsOf(uint64_t gpuTicks);

    GpuDevice& device_;
    const std::unique_ptr<RealTimeMonitorClient> link_;
    JsonRpcClient client_{*link_};
    ReportOrigins& origins_;
    std::vector<HostMoment> moments_;
    std::vector<Submission> submissions_;
    bool isSamplingActivity_ = false;
};

}  // namespace mmd
