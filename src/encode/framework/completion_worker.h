#pragma once

#include <cstdint>
#include <deque>
#include <functional>

#include "platform/sync.h"
#include "services/thread.h"

namespace mmd {

/// Tells somebody when an engine is done with a piece of work, in the order in which the pieces were pushed.
/// Both functions are called on the worker's own thread.
class CompletionWorker {
public:
    CompletionWorker(std::function<bool(uint64_t work)> isDone, std::function<void(uint64_t work)> notify)
        : isDone_(std::move(isDone)), notify_(std::move(notify)) {}
    CompletionWorker(const CompletionWorker&) = delete;
    CompletionWorker& operator=(const CompletionWorker&) = delete;
    /// What is not done yet is forgotten.
    ~CompletionWorker() { thread_.Stop(); }

    /// False when there is no thread to be had.
    bool Start();
    void Push(uint64_t work);

private:
    void Run(ThreadControl& control);

    const std::function<bool(uint64_t)> isDone_;
    const std::function<void(uint64_t)> notify_;
    platform::Mutex lock_;  ///< guards the works
    std::deque<uint64_t> works_;
    Thread thread_;
};

}  // namespace mmd
