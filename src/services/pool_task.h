#pragma once

#include <memory>

namespace mmd {

/// A piece of work for the thread pool. A task that is cancelled is destroyed without having run.
class PoolTask {
public:
    /// `owner` is how a device finds its own tasks among the queued ones; it is never followed.
    explicit PoolTask(const void* owner) : owner_(owner) {}
    PoolTask(const PoolTask&) = delete;
    PoolTask& operator=(const PoolTask&) = delete;
    virtual ~PoolTask() = default;

    virtual void Run() = 0;
    const void* Owner() const { return owner_; }

private:
    friend class BlockingQueue;

    const void* owner_;
    std::unique_ptr<PoolTask> next_;  ///< behind this one in the queue
};

}  // namespace mmd
