#pragma once

#include <cstdint>
#include <memory>

namespace mmd {

class GpuTimestamps;
class MmdDeviceBase;

/// A device's instruments. Each one is started on the first use that the settings allow, and one that fails
/// takes no other along. The thread that records the device's graphics commands uses them.
class PerfMonitor {
public:
    explicit PerfMonitor(MmdDeviceBase& device);
    PerfMonitor(const PerfMonitor&) = delete;
    PerfMonitor& operator=(const PerfMonitor&) = delete;
    ~PerfMonitor();

    /// Starts the instruments that the settings ask for, once until they are stopped.
    void EnsureStarted();
    /// Submits the graphics commands, which may still name the instruments' memory.
    void Stop();

    /// GPU work follows in the open sequence; `event` as in `perf_events.h`.
    void OnSubmit(uint32_t event);
    /// A `CommandScope` calls them around the end of its sequence.
    void BeforeEndOfCommands();
    void AfterEndOfCommands();

    /// `PerfScope` calls them around a piece of work.
    void EnterSection(uint32_t section);
    void LeaveSection(uint32_t section);

    /// Null when they are switched off or have failed.
    const GpuTimestamps* Timestamps() const { return timestamps_.get(); }
    /// GPU time of the last sequence, measured only while each is submitted at once.
    double LastSubmissionSeconds() const { return lastSubmissionSeconds_; }

private:
    void StartTimestamps();

    MmdDeviceBase& device_;
    bool isStarted_ = false;
    std::unique_ptr<GpuTimestamps> timestamps_;
    double lastSubmissionSeconds_ = 0;
};

}  // namespace mmd
