#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

namespace mmd {

class GpuTimestamps;
class GpuDevice;
class PacketWriter;
class PerfReport;
class SoftwareCounters;
class TraceRecorder;

/// How much a device has processed so far.
struct FrameCount {
    uint32_t ended = 0;        ///< frames
    bool hasBegun = false;     ///< whether there was a first frame; earlier commands belong to none
    uint32_t submissions = 0;  ///< submissions of graphics commands, also those that had none to submit
};

/// Where times in reports begin: at the first one that was reported. 0 before that.
struct ReportOrigins {
    uint64_t gpuTicks = 0;
    int64_t cpuTicks = 0;
};

/// The performance instruments of a device: timestamps of the GPU's work, reports to a monitoring tool,
/// counters, and traces of the shader engines. Settings switch them on. They start with the first commands or
/// frame; if one fails, the others work all the same. Unless a function says "on any thread", the caller has
/// the graphics lock.
class PerfMonitor {
public:
    explicit PerfMonitor(GpuDevice& device);
    PerfMonitor(const PerfMonitor&) = delete;
    PerfMonitor& operator=(const PerfMonitor&) = delete;
    ~PerfMonitor();

    /// Starts the instruments that the settings ask for. Further calls have no effect until `Stop`.
    void EnsureStarted();
    /// Stops all instruments. Submits the graphics commands, which may reference the instruments' memory.
    void Stop();

    // Called around each frame that a video processor makes, on any thread.
    void BeginFrame();
    void EndFrame();
    /// Counts a picture that goes to the decode engine, on any thread.
    void CountPicture();

    // Called when GPU work follows in the open sequence: a job that draws or computes, or a kernel.
    void OnJob(uint32_t job);
    void OnKernel(uint32_t kernel);
    /// `CommandScope` calls these around the end of its sequence.
    void BeforeEndOfCommands(PacketWriter& writer);
    void AfterEndOfCommands(PacketWriter& writer);
    /// `CommandScope` calls this instead if it drops its commands.
    void AfterLostCommands();
    /// `CommandWriter` calls these around a submission of graphics commands, even an empty one.
    void BeforeFlush();
    void AfterFlush();

    /// `PerfScope` calls these around a section of work, on any thread.
    void EnterSection(uint32_t section);
    void LeaveSection(uint32_t section);
    /// `PerfMarkerScope` calls these around a blit, on any thread.
    void BeginBlit();
    void EndBlit();

    /// The GPU's timestamps. Null if they are switched off or have failed. Any thread may ask.
    const GpuTimestamps* Timestamps() const { return shownTimestamps_; }
    /// GPU time of the last sequence. Only measured if a setting has each sequence submitted at once.
    double LastSubmissionSeconds() const { return lastSubmissionSeconds_; }

private:
    /// Notes GPU work with the instruments, by its event and by the job that it belongs to.
    void OnSubmit(uint32_t event, uint32_t job);
    void MeasureLastSubmission();
    /// Writes a marker into the trace of the shader engines, on any thread.
    template <typename Mark>
    void MarkTrace(const Mark& mark);

    GpuDevice& device_;
    bool isStarted_ = false;
    FrameCount frames_;
    ReportOrigins origins_;  ///< begin of time in the reports
    std::shared_ptr<SoftwareCounters> counters_;
    std::atomic<SoftwareCounters*> shownCounters_ = nullptr;  ///< `counters_`, for any thread
    std::unique_ptr<PerfReport> report_;
    std::unique_ptr<GpuTimestamps> timestamps_;
    std::atomic<const GpuTimestamps*> shownTimestamps_ = nullptr;  ///< `timestamps_`, for any thread
    std::unique_ptr<TraceRecorder> trace_;
    std::atomic<bool> isTracing_ = false;  ///< whether there is a `trace_`, for any thread
    bool hasStamp_ = false;                ///< the sequence that is ending has a timestamp
    double lastSubmissionSeconds_ = 0;
};

}  // namespace mmd
