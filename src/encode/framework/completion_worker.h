#pragma once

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
/// Both functions are called on the worker's own thread. `notify` may end the worker.
class CompletionWorker {
public:
    CompletionWorker(std::function<bool(uint64_t work)> isDone, std::function<void(uint64_t work)> notify)
        : work_(std::make_shared<Work>(std::move(isDone), std::move(notify))) {}
    CompletionWorker(const CompletionWorker&) = delete;
    CompletionWorker& operator=(const CompletionWorker&) = delete;
    /// What is not done yet is forgotten.
    ~CompletionWorker() { thread_.Stop(); }

    /// False when there is no thread to be had.
    bool Start();
    /// Makes sure of the memory for one more piece, for those who can't go back when they push it.
    void Reserve() { work_->Reserve(); }
    void Push(uint64_t work);

private:
    /// The thread's own, so that it outlives a worker that ends in a notice.
    class Work {
    public:
        Work(std::function<bool(uint64_t)> isDone, std::function<void(uint64_t)> notify)
            : isDone_(std::move(isDone)), notify_(std::move(notify)) {}

        void Reserve();
        void Push(uint64_t piece);
        void Run(ThreadControl& control);

    private:
        std::optional<uint64_t> Next();

        const std::function<bool(uint64_t)> isDone_;
        const std::function<void(uint64_t)> notify_;
        platform::Mutex lock_;  ///< guards the pieces
        std::vector<uint64_t> pieces_;
    };

    const std::shared_ptr<Work> work_;
    Thread thread_;
};

}  // namespace mmd
