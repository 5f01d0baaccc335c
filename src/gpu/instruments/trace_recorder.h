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

/// Records traces of the GPU's shader engines, each of one command sequence or of a whole frame. Each record
/// becomes a file or is sent to a trace host. Settings say what is recorded; `PerfMonitor` calls the
/// functions when something happens that a trace can show.
class TraceRecorder {
public:
    /// Returns null if a setting is wrong, or if the GPU can't trace what it says.
    static std::unique_ptr<TraceRecorder> Create(GpuDevice& device, const FrameCount& frames);
    TraceRecorder(const TraceRecorder&) = delete;
    TraceRecorder& operator=(const TraceRecorder&) = delete;
    /// Submits the graphics commands, which may reference the trace's memory, and waits until all records are
    /// saved or sent.
    ~TraceRecorder();

    void BeginFrame();
    void EndFrame();
    /// `event` and `job` are the numbers of the work that follows in the open sequence.
    void BeginSubmission(uint32_t event, uint32_t job);
    void EndSequence();    ///< before the open sequence ends
    void AfterSequence();  ///< once it has ended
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

    /// Whether a record is a whole frame. Otherwise, each command sequence is a record.
    bool RecordsFrames() const;
    /// Whether the current frame is one of those that are recorded.
    bool IsInWindow() const;
    void Start();
    /// Pauses or resumes the trace.
    void Apply(TraceSelection::Change change);
    void Dump();
    void WriteDump();
    std::vector<std::byte> ReadEngine(uint32_t engine);

    GpuDevice& device_;
    const FrameCount& frames_;
    const uint32_t mode_;        ///< 2: whole frames, else sequences
    const uint32_t firstFrame_;  ///< the first frame that is recorded
    const uint32_t frameCount_;  ///< how many frames are recorded
    ThreadPool* const pool_;     ///< null: records are saved right away, on the caller's thread
    ThreadTrace trace_;
    std::optional<TraceSelection> selection_;     ///< empty: everything is recorded
    std::string folder_;                          ///< where files are saved
    std::unique_ptr<platform::Connection> host_;  ///< the trace host; null: records become files
    std::vector<OwnedSurface> buffers_;           ///< one for each shader engine
    std::atomic<uint32_t> dumpsUnderway_ = 0;     ///< dumps that wait or run on the pool
    std::optional<uint32_t> event_;               ///< of the last work in the open sequence
    uint32_t jobEvent_ = kNoPerfEvent;            ///< of the last job that wasn't a kernel
    std::optional<uint32_t> lastJob_;
    bool wantsClock_ = false;  ///< the record needs a marker with the engine's clock
    bool hasRecord_ = false;   ///< there is a trace that wasn't saved yet
};

}  // namespace mmd
