#pragma once

#include <memory>

namespace mmd {

/// A task for the thread pool. If it's cancelled, it is destroyed without having run.
class PoolTask {
public:
    /// `owner` identifies the tasks of a device or another object among all in the queue; the pointer is
    /// never dereferenced. With `concernsAll`, every owner needs the task's result.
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
    std::unique_ptr<PoolTask> next_;  ///< the next task in the queue
};

}  // namespace mmd
