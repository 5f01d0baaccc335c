#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "gpu/instruments/perf_state.h"

namespace mmd {

class GpuTimestamps;
class GpuDevice;
class PacketWriter;
class PerfReport;
class SoftwareCounters;
class TraceRecorder;

/// A device's instruments. Each one is started on the first use that the settings allow, and one that fails
/// takes no other along. Whoever records the device's graphics commands, with its lock, uses them.
class PerfMonitor {
public:
    explicit PerfMonitor(GpuDevice& device);
    PerfMonitor(const PerfMonitor&) = delete;
    PerfMonitor& operator=(const PerfMonitor&) = delete;
    ~PerfMonitor();

    /// Starts the instruments that the settings ask for, once until they are stopped.
    void EnsureStarted();
    /// Submits the graphics commands, which may still name the instruments' memory.
    void Stop();

    // Around each frame that a video processor makes, on any thread.
    void BeginFrame();
    void EndFrame();
    /// A picture goes to the decode engine, on any thread.
    void CountPicture();

    // GPU work follows in the open sequence: a shader job that draws or computes, or a kernel.
    void OnJob(uint32_t job);
    void OnKernel(uint32_t kernel);
    /// A `CommandScope` calls them around the end of its sequence.
    void BeforeEndOfCommands(PacketWriter& writer);
    void AfterEndOfCommands(PacketWriter& writer);
    /// When the sequence is given up instead.
    void AfterLostCommands();
    /// The graphics writer calls them around a submission.
    void BeforeFlush();
    void AfterFlush();

    /// `PerfScope` calls them around a piece of work, on any thread.
    void EnterSection(uint32_t section);
    void LeaveSection(uint32_t section);
    /// `PerfMarkerScope` calls them around a blit, on any thread.
    void BeginBlit();
    void EndBlit();

    /// Null when they are switched off or have failed. Any thread may ask.
    const GpuTimestamps* Timestamps() const { return shownTimestamps_; }
    /// GPU time of the last sequence, measured only while each is submitted at once.
    double LastSubmissionSeconds() const { return lastSubmissionSeconds_; }

private:
    void OnSubmit(uint32_t event, uint32_t job);
    void MeasureLastSubmission();
    template <typename Mark>
    void MarkTrace(const Mark& fence);

    GpuDevice& device_;
    bool isStarted_ = false;
    FrameCount frames_;
    ReportOrigins origins_;
    std::shared_ptr<SoftwareCounters> counters_;
    std::atomic<SoftwareCounters*> shownCounters_ = nullptr;
    std::unique_ptr<PerfReport> report_;
    std::unique_ptr<GpuTimestamps> timestamps_;
    std::atomic<const GpuTimestamps*> shownTimestamps_ = nullptr;
    std::unique_ptr<TraceRecorder> trace_;
    std::atomic<bool> isTracing_ = false;
    bool hasStamp_ = false;  ///< the sequence that ends has one
    double lastSubmissionSeconds_ = 0;
};

}  // namespace mmd
