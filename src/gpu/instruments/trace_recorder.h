#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "gpu/instruments/thread_trace.h"
#include "gpu/instruments/trace_selection.h"
#include "mmd/trace_file.h"

namespace mmd::platform {
class Connection;
}

namespace mmd {

struct FrameCount;
class ThreadPool;

/// Records what the GPU's shader engines do, for each command sequence or for each frame as a whole, and
/// hands every record to a file or to a trace host. `PerfMonitor` tells it what happens.
class TraceRecorder {
public:
    /// Null when a setting is wrong or the GPU can't trace as asked.
    static std::unique_ptr<TraceRecorder> Create(GpuDevice& device, const FrameCount& frames);
    TraceRecorder(const TraceRecorder&) = delete;
    TraceRecorder& operator=(const TraceRecorder&) = delete;
    /// Submits the graphics commands, which may still name the trace's memory, and waits until the records
    /// are written.
    ~TraceRecorder();

    void BeginFrame();
    void EndFrame();
    void BeginSubmission(uint32_t event, uint32_t job);
    void EndSequence();
    void AfterSequence();
    void EnterSection(uint32_t section);
    void LeaveSection(uint32_t section);
    void BeginBlit();
    void EndBlit();
    void WriteMarker(TraceMarker kind, uint32_t value);

private:
    class DumpTask;

    TraceRecorder(GpuDevice& device, const FrameCount& frames);

    bool Initialize();
    bool ReadSelection(ThreadTraceParameters& parameters);
    void AddCounters(std::string_view list);
    void ConnectToHost(std::string_view address);
    bool CreateBuffers();

    /// Else each sequence is a record of its own.
    bool RecordsFrames() const;
    bool IsInWindow() const;
    void Start();
    void Apply(TraceSelection::Change change);
    /// Hands the last record on.
    void Dump();
    void WriteDump();
    std::vector<std::byte> ReadEngine(uint32_t engine);

    GpuDevice& device_;
    const FrameCount& frames_;
    const uint32_t mode_;
    const uint32_t firstFrame_;
    const uint32_t frameCount_;
    ThreadPool* const pool_;  ///< null: records are written right away
    ThreadTrace trace_;
    std::optional<TraceSelection> selection_;
    std::string folder_;
    std::unique_ptr<platform::Connection> host_;
    std::vector<OwnedSurface> buffers_;        ///< one for each shader engine
    std::atomic<uint32_t> dumpsUnderway_ = 0;  ///< on the pool
    std::optional<uint32_t> event_;            ///< of the last submission in the open sequence
    uint32_t jobEvent_ = kNoPerfEvent;         ///< of the last job that was no kernel
    std::optional<uint32_t> lastJob_;
    bool wantsClock_ = false;
    bool hasRecord_ = false;
};

}  // namespace mmd
