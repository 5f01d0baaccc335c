#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <memory>
#include <new>
#include <span>
#include <utility>
#include <vector>

#include "platform/clock.h"
#include "services/status.h"

namespace mmd {

/// The answer to a poll for an engine's output.
enum class TaskProgress : uint32_t {
    Output,   ///< the next piece of the stream
    Done,     ///< the task has no more output
    Waiting,  ///< the engine hasn't written the next piece yet
    Failed,   ///< the engine has lost the task
};

/// What the pool and the queue need of a task, such as a picture to encode.
template <typename Task>
concept EncodeWork = requires(Task task, std::span<const std::unique_ptr<Task>> inFlight, uint32_t number,
                              typename Task::Kind kind, typename Task::Output output) {
    /// Resets the task for a new picture.
    { task.Prepare(number, kind) } -> std::same_as<Status>;
    /// Completes the packets.
    { task.Finish() } -> std::same_as<Status>;
    /// Whether the engine's output buffers have space for this task's results beside those of `inFlight`.
    { task.MayDispatch(inFlight) } -> std::same_as<bool>;
    { task.PollOutput(output) } -> std::same_as<TaskProgress>;
    /// Whether the engine has finished or lost the task.
    { task.IsIdle() } -> std::same_as<bool>;
    /// Releases the surfaces that the task holds.
    {task.Release()};
};

/// Creates and numbers tasks, and keeps finished ones, as their memory serves for the next pictures.
template <EncodeWork Task>
class EncodeTaskPool {
public:
    /// `make` creates a task, or returns null without memory.
    explicit EncodeTaskPool(std::function<std::unique_ptr<Task>()> make, uint32_t firstNumber = 1)
        : make_(std::move(make)), nextSequence_(firstNumber) {
        cached_.reserve(kMostCached);
    }

    /// Returns a task for a new picture. Null if there is no memory.
    std::unique_ptr<Task> Take(typename Task::Kind kind) noexcept try {
        std::unique_ptr<Task> task;
        if (cached_.empty()) {
            task = make_();
        } else {
            task = std::move(cached_.back());
            cached_.pop_back();
        }
        if (!task) return nullptr;
        if (task->Prepare(nextSequence_, kind) != Status::Ok) {
            Recycle(std::move(task));
            return nullptr;
        }
        ++nextSequence_;
        return task;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
    void Recycle(std::unique_ptr<Task> task) noexcept {
        task->Release();
        if (cached_.size() < kMostCached) cached_.push_back(std::move(task));
    }
    uint32_t NextNumber() const { return nextSequence_; }

private:
    static constexpr size_t kMostCached = 16;

    const std::function<std::unique_ptr<Task>()> make_;
    std::vector<std::unique_ptr<Task>> cached_;  ///< finished tasks, for later pictures
    uint32_t nextSequence_;                      ///< number of the next task
};

/// Submits a session's tasks to its engine in their order, each as soon as the engine's output buffers have
/// space for its results. Until then it is pending, afterwards in flight, until all of its output was polled.
template <EncodeWork Task>
class EncodeTaskQueue {
public:
    /// `send` submits a task. If it fails or throws, it is called again for the same task later.
    EncodeTaskQueue(EncodeTaskPool<Task>& pool, std::function<Status(Task&)> send)
        : pool_(pool), send_(std::move(send)) {}
    EncodeTaskQueue(const EncodeTaskQueue&) = delete;
    EncodeTaskQueue& operator=(const EncodeTaskQueue&) = delete;
    ~EncodeTaskQueue() { Reset(); }

    /// Adds a task. After a failure, it is in its pool again, and the session has to undo its changes for it.
    Status Submit(std::unique_ptr<Task> task) {
        Status status = task->Finish();
        if (status != Status::Ok) {
            pool_.Recycle(std::move(task));
            return status;
        }
        pending_.push_back(std::move(task));
        status = Dispatch();  // which may also fail for an earlier task
        if (status != Status::Ok) {
            pool_.Recycle(std::move(pending_.back()));
            pending_.pop_back();
        }
        return status;
    }

    /// Gets the stream's next piece, oldest task first. `Waiting`: none yet. `Failed`: that task got lost.
    TaskProgress Poll(typename Task::Output& output) {
        Dispatch();
        while (!inFlight_.empty()) {
            const TaskProgress progress = inFlight_.front()->PollOutput(output);
            if (progress == TaskProgress::Done || progress == TaskProgress::Failed) {
                pool_.Recycle(std::move(inFlight_.front()));
                inFlight_.erase(inFlight_.begin());
            }
            if (progress != TaskProgress::Done) return progress;
            Dispatch();
        }
        return TaskProgress::Waiting;
    }

    /// Submits as many pending tasks as the engine has space for. With one task for each poll, the engine
    /// would run dry if the application polls less often than pictures come.
    Status Dispatch() noexcept try {
        while (!pending_.empty() && pending_.front()->MayDispatch(inFlight_)) {
            inFlight_.reserve(inFlight_.size() + 1);
            if (const Status status = send_(*pending_.front()); status != Status::Ok) return status;
            inFlight_.push_back(std::move(pending_.front()));
            pending_.erase(pending_.begin());
        }
        return Status::Ok;
    } catch (const std::bad_alloc&) {
        return Status::OutOfMemory;
    }

    /// Drops all tasks, but waits until the engine has finished those that it has, for up to `longestWait`
    /// each. Returns false after a timeout; then it doesn't wait for the others.
    bool Reset(platform::ms longestWait = platform::ms{1000}) {
        for (std::unique_ptr<Task>& task : pending_) pool_.Recycle(std::move(task));
        pending_.clear();
        bool isResponding = true;
        for (const std::unique_ptr<Task>& task : inFlight_) {
            isResponding = isResponding && platform::WaitUntil([&] { return task->IsIdle(); }, longestWait);
        }
        for (std::unique_ptr<Task>& task : inFlight_) pool_.Recycle(std::move(task));
        inFlight_.clear();
        return isResponding;
    }

    /// Calls `visit` for all tasks, the oldest first.
    template <typename Visit>
    void ForEach(const Visit& visit) const {
        for (const auto* const tasks : {&inFlight_, &pending_}) {
            for (const std::unique_ptr<Task>& task : *tasks) visit(*task);
        }
    }
    bool HasTasks() const { return !pending_.empty() || !inFlight_.empty(); }
    /// Whether so many tasks are pending that callers shouldn't add more. Each may hold a copy of a picture.
    bool IsFull() const { return pending_.size() >= kMostWaiting; }
    /// Whether the task would be submitted at once.
    bool HasRoomFor(const Task& task) const { return pending_.empty() && task.MayDispatch(inFlight_); }

private:
    static constexpr size_t kMostWaiting = 16;

    EncodeTaskPool<Task>& pool_;
    const std::function<Status(Task&)> send_;
    std::vector<std::unique_ptr<Task>> pending_, inFlight_;
};

}  // namespace mmd
