#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "platform/sync.h"
#include "services/thread.h"

namespace mmd {

/// Tells somebody when an engine is done with a piece of work, in the order in which the pieces were pushed.
/// All callbacks run on the worker's own thread. `notify` may end the worker.
class CompletionWorker {
public:
    /// `isIdle` tells whether the engine has no work any more. Pieces that aren't done then are lost, of
    /// which somebody has to hear, too.
    CompletionWorker(std::function<bool(uint64_t work)> isDone, std::function<void(uint64_t work)> notify,
                     std::function<bool()> isIdle = {})
        : work_(std::make_shared<Work>(std::move(isDone), std::move(notify), std::move(isIdle))) {}
    CompletionWorker(const CompletionWorker&) = delete;
    CompletionWorker& operator=(const CompletionWorker&) = delete;
    /// What is not done yet is forgotten.
    ~CompletionWorker() { thread_.Stop(); }
    /// Ends the worker after notices of all pieces, done or not. Called in a notice, it drops them.
    void Finish();

    /// False when there is no thread to be had.
    bool Start();
    /// Makes sure of the memory for one more piece, for those who can't go back when they push it.
    void Reserve() { work_->Reserve(); }
    /// A piece that is still the last one isn't told twice.
    void Push(uint64_t work);

private:
    /// The thread's own, so that it outlives a worker that ends in a notice.
    class Work {
    public:
        Work(std::function<bool(uint64_t)> isDone, std::function<void(uint64_t)> notify,
             std::function<bool()> isIdle)
            : isDone_(std::move(isDone)), notify_(std::move(notify)), isIdle_(std::move(isIdle)) {}

        void Reserve();
        void Push(uint64_t piece);
        void TellAll();
        void Run(ThreadControl& control);

    private:
        std::optional<uint64_t> Next();

        const std::function<bool(uint64_t)> isDone_;
        const std::function<void(uint64_t)> notify_;
        const std::function<bool()> isIdle_;
        std::atomic<uint32_t> thread_ = 0;
        std::atomic<bool> tellsAll_ = false;
        platform::Mutex lock_;  ///< guards the pieces
        std::vector<uint64_t> pieces_;
    };

    const std::shared_ptr<Work> work_;
    Thread thread_;
};

}  // namespace mmd
