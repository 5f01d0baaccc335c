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

/// Feeds a session's tasks to the first encode engine and collects what it writes. The engine reports in a
/// ring of records, one for each task. It may have two instances, which code pictures side by side.
class RingEngine {
public:
    struct Session {
        uint32_t width = 0, height = 0;
        bool field = false;
        uint32_t references = 1;
        bool singleInstance = true;
        bool keepsBlack = false;  ///< a black picture lies behind the references
        Config::Amounts amounts{};
        uint32_t firstFrameId = 1;
        Playback* playback = nullptr;  ///< gives packets in place of those for the tasks
    };
    /// Where what lies in the reference buffer, in bytes.
    struct ReferenceLayout {
        uint32_t pitch = 0;
        uint32_t regionBytes = 0, blackLuma = 0, blackChroma = 0;
        /// Where the engine's own regions begin: four of each instance, and then their sizes.
        std::array<uint32_t, 16> scratch{};
    };

    RingEngine(GpuDevice& device, const Session& session, EncodeStream& stream);
    RingEngine(const RingEngine&) = delete;
    RingEngine& operator=(const RingEngine&) = delete;
    /// Waits for the engine, but not for ever.
    ~RingEngine();

    /// `onPicture` is called whenever the engine has coded one, on a thread of its own.
    Status Init(std::function<void()> onPicture);

    const ReferenceLayout& References() const { return layout_; }
    bool HasProtectedReferences() const { return hasProtectedReferences_; }
    /// Makes the references anew, and empty, if they are to be protected and aren't, or the other way round.
    Status ProtectReferences(bool isProtected, bool& isNew);
    uint32_t OutputPerTask() const { return outputPerTask_; }
    uint32_t NextFrameId() { return nextFrameId_++; }

    /// Whether pictures are on their way, or have outputs that nobody has released.
    bool HasPictures();
    /// The same without those that are known to be lost. A new start would write over their outputs.
    bool HasGoodPictures();
    /// These pictures, the oldest first.
    std::vector<uint32_t> ListPictures();
    /// Whether tasks wait until there is room for their output.
    bool HasWaitingTasks() const { return submitted_ != head_; }
    /// No second picture will come before the one that waits for it is done.
    void StopPairing();
    /// Tasks that can be added before an output is released.
    uint32_t FreeTaskCount();
    /// As many as there can ever be.
    uint32_t MostTasks() const { return static_cast<uint32_t>(tasks_.size()) - 1; }
    /// The next task, to be filled and committed; null while there are as many as can be.
    Task* AcquireTask();
    /// Sends the task as soon as the engine has room for its output. A failure takes it back, with all that
    /// it has.
    Status Commit();

    /// What is ready, the oldest first; without `outputs` it is only counted.
    Status QueryOutputs(size_t& count, std::span<Output> outputs, bool waits);
    /// Whether pictures that others refer to, or settings, were lost since the last question.
    bool TakeLoss() {
        missesSettings_ = false;
        return std::exchange(hasLoss_, false);
    }
    /// Whether the engine has told of a picture, and so must have got the stream's start. One that also loses
    /// the picture with which the stream begins anew may have been reset.
    bool KnowsStream() const { return knowsStream_; }
    /// The application is done with all outputs up to this one.
    Status Retire(uint32_t frameId);
    /// The application is to hear of pictures that the engine will never get: those that wait here, and so
    /// many others.
    void GiveUpWaiting(size_t others);
    /// Tells the application of all pictures that it hasn't heard of, and of none from there on.
    void FinishNotices() {
        if (worker_) worker_->Finish();
    }
    /// Forgets what was not sent and waits for the rest, unless the engine has hung.
    void Flush(bool waits = true);

private:
    struct Batch {
        uint32_t count = 0;
        std::array<uint32_t, 2> dependencies{};
    };
    struct Room {
        std::array<uint64_t, 2> bytes{};
        uint32_t pictures = 0;
    };

    Status CreateBuffers();
    Status CreateReferences();
    OwnedSurface CreateBuffer(uint64_t bytes);

    Task& TaskAt(uint64_t position) { return tasks_[position % tasks_.size()]; }
    bool IsPicture(uint64_t position) { return TaskAt(position).kind == TaskKind::Picture; }
    std::span<std::byte> FeedbackRecord(uint64_t position) const;
    uint32_t StatusOf(uint64_t position) const;
    void SetStatus(uint64_t position, uint32_t status) const;
    std::atomic_ref<uint32_t> Index(uint32_t engine::ReportIndices::*which) const;
    void SetIndex(uint32_t engine::ReportIndices::*which, uint64_t position);
    /// How many tasks the engine has completed, counted as all positions.
    uint64_t Completed() const;
    bool IsPending(uint64_t position) const;
    bool IsDone(uint64_t position) const;
    /// Whether a completed task has no output, and none is missing.
    bool HasNoOutput(uint64_t position);
    /// Whether settings or a playback keep work from the engine.
    bool DiscardsWork() const;
    bool FindLost();
    /// Decoders won't get this picture.
    void Lose(uint64_t position);
    /// A picture behind a lost one is of no use, unless an IDR picture lies between them.
    void LoseWithDependents(uint64_t position);
    /// The engine hasn't got the last tasks that were sent, from this one on. The next picture begins anew,
    /// before others refer to them.
    void Miss(uint64_t first);
    /// Pictures behind settings that the engine never got aren't as their headers say.
    void CheckSettings(uint64_t position);
    void RetireUpTo(uint64_t end, bool keepsStatistics);
    void Reclaim();

    Status Submit() noexcept;
    Status SendFlush();
    bool Recover(Status& status);
    Room FindRoom();
    bool MindWantedPairs(Room& room);
    /// Empty while the engine must get on first.
    Batch ChooseBatch();
    void Pair(Batch& batch);
    Status Send(Batch& batch);
    void PretendDone(uint32_t count);
    /// Until there is one, as far as pictures are on their way.
    void WaitForOutput();
    std::optional<Output> ReadOutput(uint64_t position);
    std::optional<std::span<std::byte>> ReadRegion(uint32_t instance, uint32_t offset, uint32_t size,
                                                   std::vector<std::byte>& joined);

    GpuDevice& device_;
    const Config& config_;
    const Session session_;
    EncodeStream& stream_;
    EncodeSubmitter submitter_;
    const uint32_t outputPerTask_;
    const uint64_t recordBytes_;
    bool hasProtectedReferences_ = false;
    ReferenceLayout layout_;
    OwnedSurface output_, feedback_, references_;
    std::span<std::byte> outputBytes_;
    std::byte* feedbackBytes_ = nullptr;
    EngineBuffers buffers_;
    std::unique_ptr<PacketBuilder> builder_;

    // Positions only grow: what lies before the first is free, then come tasks that the engine has, or has
    // completed, and tasks that wait.
    std::vector<Task> tasks_;
    std::atomic<uint64_t> retired_ = 0;
    uint64_t submitted_ = 0, head_ = 0;
    std::optional<uint64_t> stalled_;  ///< a task that the engine would not execute
    uint32_t nextFrameId_;
    uint32_t picturesSubmitted_ = 0;
    uint32_t lastFence_ = 0;
    bool alternates_ = false;
    bool hasHung_ = false;  ///< when it was last waited for
    bool hasLoss_ = false;
    bool knowsStream_ = false;
    bool missesStream_ = false;     ///< the engine hasn't got its start
    bool isInDoubt_ = false;        ///< the last picture was lost
    bool missesReference_ = false;  ///< up to the next IDR picture
    bool missesSettings_ = false;   ///< until the session knows
    bool reportsSettings_ = false;  ///< the engine writes records for more than pictures
    std::optional<platform::File> statistics_;
    std::unique_ptr<CompletionWorker> worker_;
};

}  // namespace mmd::first
