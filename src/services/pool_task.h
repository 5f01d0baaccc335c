#pragma once

#include <memory>

namespace mmd {

/// A piece of work for the thread pool. A task that is cancelled is destroyed without having run.
class PoolTask {
public:
    /// `owner` is how a device finds its own tasks among the queued ones; it is never followed. Whoever needs
    /// the results of his own needs those of tasks that concern all, too.
    explicit PoolTask(const void* owner, bool concernsAll = false)
        : owner_(owner), concernsAll_(concernsAll) {}
    PoolTask(const PoolTask&) = delete;
    PoolTask& operator=(const PoolTask&) = delete;
    virtual ~PoolTask() = default;

    virtual void Run() = 0;
    const void* Owner() const { return owner_; }
    bool Concerns(const void* owner) const { return concernsAll_ || owner_ == owner; }

private:
    friend class BlockingQueue;

    const void* const owner_;
    const bool concernsAll_;
    std::unique_ptr<PoolTask> next_;  ///< behind this one in the queue
};

}  // namespace mmd
