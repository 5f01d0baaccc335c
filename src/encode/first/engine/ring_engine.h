#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "encode/first/engine/packet_builder.h"
#include "encode/first/engine/task.h"
#include "encode/first/settings/config.h"
#include "encode/framework/completion_worker.h"
#include "encode/framework/encode_stream.h"
#include "encode/framework/encode_submitter.h"
#include "platform/files.h"

namespace mmd::first {

/// Submits a session's tasks to the first encode engine, and collects the outputs.
///
/// Tasks are in a ring. The application's thread fills the next one (`AcquireTask`), and commits it. It is
/// submitted as soon as the engine has space for its output. The engine writes encoded data into the output
/// buffer, and a report for each task into a ring of the same length. The task stays until the application
/// has released its output. A task's position only grows; its remainder is the index in both rings.
///
/// The GPU may have two instances of the engine, which encode pictures at the same time. Tasks can get lost:
/// Direct3D 9 hosts drop commands silently, and the GPU can be reset. Then pictures that depend on lost ones
/// are lost, too, up to the next IDR picture.
class RingEngine {
public:
    /// What the engine object needs to know of the session.
    struct Session {
        uint32_t width = 0, height = 0;
        bool field = false;          ///< each picture is a field
        uint32_t references = 1;     ///< reference frames
        bool singleInstance = true;  ///< only one engine instance is used
        bool keepsBlack = false;     ///< the reference buffer also has a black picture
        Config::Amounts amounts{};
        uint32_t firstFrameId = 1;     ///< number of the first picture
        Playback* playback = nullptr;  ///< if not null, recorded packets replace those of all tasks
    };
    /// The reference buffer, in bytes. After the reference pictures, it has memory for the engine's own use.
    struct ReferenceLayout {
        uint32_t pitch = 0;
        uint32_t regionBytes = 0, blackLuma = 0, blackChroma = 0;  ///< as in `engine::Session`
        /// The engine's own areas: offsets of four for each instance, and then their sizes.
        std::array<uint32_t, 16> scratch{};
    };

    RingEngine(GpuDevice& device, const Session& session, EncodeStream& stream);
    RingEngine(const RingEngine&) = delete;
    RingEngine& operator=(const RingEngine&) = delete;
    /// Waits for the engine, but only two seconds.
    ~RingEngine();

    /// `onPicture` is called on a thread of its own whenever a picture was encoded; it can be empty.
    Status Init(std::function<void()> onPicture);

    const ReferenceLayout& References() const { return layout_; }
    bool HasProtectedReferences() const { return hasProtectedReferences_; }
    /// Makes the reference buffer protected or unprotected. `isNew`: it was created again, and is empty.
    Status ProtectReferences(bool isProtected, bool& isNew);
    /// Bytes that a picture may take in the output buffer.
    uint32_t OutputPerTask() const { return outputPerTask_; }
    /// A number for the next picture or other task.
    uint32_t NextFrameId() { return nextFrameId_++; }

    /// Whether there are pictures that wait, are being encoded, or have unreleased outputs.
    bool HasPictures();
    /// Whether any of them isn't known to be lost. A new start of the session would overwrite its output.
    bool HasGoodPictures();
    /// The numbers of all pictures that `HasPictures` means, the oldest first.
    std::vector<uint32_t> ListPictures();
    /// Whether tasks wait until the engine has space for their output.
    bool HasWaitingTasks() const { return submitted_ != head_; }
    /// Submits a picture that waits to be encoded together with the next one, as none will come.
    void SubmitWithoutPair();
    /// Number of tasks that can be added before an output is released.
    uint32_t FreeTaskCount();
    /// The most that `FreeTaskCount` can return.
    uint32_t MostTasks() const { return static_cast<uint32_t>(tasks_.size()) - 1; }
    /// Returns the next task, empty, to be filled and committed. Null if there are too many.
    Task* AcquireTask();
    /// Submits the task that `AcquireTask` has returned, or lets it wait. If that fails, the task is dropped.
    Status Commit();

    /// Writes the outputs that are ready and their number, the oldest first; without `outputs`, counts them.
    /// `waits`: blocks until there is one, unless no picture is pending.
    Status QueryOutputs(size_t& count, std::span<Output> outputs, bool waits);
    /// Whether references or settings were lost since the last call.
    bool TakeLoss() {
        missesSettings_ = false;
        return std::exchange(hasLoss_, false);
    }
    /// Whether the engine knows the session: it has reported about a picture since the last start, or has
    /// some left to report. False once two in a row were lost, as the GPU may have been reset.
    bool EngineKnowsSession() const { return engineKnowsSession_; }
    Status Retire(uint32_t frameId);
    /// Calls `onPicture` for pictures that will never be encoded: those that wait here, and as many
    /// `unsubmitted` ones that only the session has.
    void GiveUpWaiting(size_t unsubmitted);
    /// Calls `onPicture` for all pictures that are left, and never again after that.
    void FinishNotices() {
        if (worker_) worker_->Finish();
    }
    /// Drops waiting tasks. `waits`: waits for the others, unless the engine has hung.
    void Flush(bool waits = true);

private:
    struct Batch;
    struct WrittenTasks;
    struct FreeOutput;

    Status CreateBuffers();
    Status CreateReferences();
    Status DrawBlack(uint32_t height);
    OwnedSurface CreateBuffer(uint64_t bytes);

    // Tasks by position: parameters, reports, and the indices that engine and library tell each other.
    Task& TaskAt(uint64_t position) { return tasks_[position % tasks_.size()]; }
    bool IsPicture(uint64_t position) { return TaskAt(position).kind == TaskKind::Picture; }
    std::span<std::byte> FeedbackRecord(uint64_t position) const;
    uint32_t StatusOf(uint64_t position) const;
    void SetStatus(uint64_t position, uint32_t status) const;
    bool WasNotExecuted(uint64_t position) const;
    bool HasData(uint64_t position) const;
    bool HasNoOutput(uint64_t position);
    std::atomic_ref<uint32_t> Index(uint32_t engine::ReportIndices::*which) const;
    void SetIndex(uint32_t engine::ReportIndices::*which, uint64_t position);
    /// Position of the first task that the engine hasn't completed.
    uint64_t Completed() const;

    // Losses.
    bool DiscardsWork() const;
    bool FindLost();
    void MarkLost(uint64_t position);
    void MarkLostIfDependent(uint64_t position);
    void MarkUnsent(uint64_t first);
    void CheckSettings(uint64_t position);

    // Submission.
    Status Submit() noexcept;
    Status SendFlush();
    bool Recover(Status& status);
    FreeOutput FindFreeOutput();
    bool ApplyForcedPairs(FreeOutput& free);
    Batch ChooseBatch();
    void Pair(Batch& batch);
    Status WriteTasks(const Batch& batch, WrittenTasks& written);
    Status Send(const Batch& batch);
    void ReportAsDone(uint32_t count);

    // Outputs, and the release of their tasks.
    void WaitForOutput();
    const Output& OutputOf(uint64_t position);
    std::optional<Output> ReadOutput(uint64_t position);
    std::optional<std::span<std::byte>> ReadRegion(uint32_t instance, uint32_t offset, uint32_t size,
                                                   std::vector<std::byte>& joined);
    void RetireUpTo(uint64_t end, bool keepsStatistics);
    void Reclaim();

    GpuDevice& device_;
    const Config& config_;
    const Session session_;
    EncodeStream& stream_;
    EncodeSubmitter submitter_;

    // Buffers for encoded data, reports and references.
    const uint32_t outputPerTask_;  ///< the most bytes of a picture's data
    const uint64_t recordBytes_;    ///< of a report
    bool hasProtectedReferences_ = false;
    ReferenceLayout layout_;
    OwnedSurface output_, feedback_, references_;
    std::span<std::byte> outputBytes_;    ///< `output_`, for the CPU
    std::byte* feedbackBytes_ = nullptr;  ///< `feedback_`, for the CPU
    EngineBuffers buffers_;               ///< all three, as packets describe them
    std::unique_ptr<PacketBuilder> builder_;

    // Positions: retired_ <= completed tasks <= submitted_ <= head_. Those before `retired_` are released,
    // and from `submitted_` on they wait.
    std::vector<Task> tasks_;
    std::atomic<uint64_t> retired_ = 0;
    uint64_t submitted_ = 0, head_ = 0;
    std::optional<uint64_t> stalled_;  ///< position before which the engine has stopped
    uint32_t nextFrameId_;
    uint32_t picturesSubmitted_ = 0;
    uint32_t lastFence_ = 0;      ///< signalled once the last submitted picture is encoded
    bool submitsSingly_ = false;  ///< the next picture goes without a second one, to the emptier instance
    bool hasHung_ = false;        ///< the engine didn't finish the last time it was waited for

    // What was lost.
    bool hasLoss_ = false;             ///< for `TakeLoss`
    bool engineKnowsSession_ = false;  ///< for `EngineKnowsSession`
    bool missesStart_ = false;         ///< the engine hasn't got the session's start
    bool lastIsLost_ = false;       ///< the last reference was lost; two in a row end `engineKnowsSession_`
    bool missesReference_ = false;  ///< pictures are lost until an IDR picture comes
    bool missesSettings_ = false;   ///< settings were lost; the session doesn't know yet
    bool reportsSettings_ = false;  ///< the engine also writes reports for tasks other than pictures
    std::optional<platform::File> statistics_;  ///< gets all reports, for tools
    std::unique_ptr<CompletionWorker> worker_;  ///< calls `onPicture`; null without it
};

}  // namespace mmd::first
