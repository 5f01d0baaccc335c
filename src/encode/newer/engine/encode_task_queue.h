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
#include "platform/thread.h"
#include "services/status.h"

namespace mmd {

/// How far an engine is with a task.
enum class TaskProgress : uint32_t {
    Output,   ///< there was a piece of the stream
    Done,     ///< nothing more will come
    Waiting,  ///< the engine has yet to write the next piece
    Failed,
};

/// One picture's work for an encode engine: its packets, and what the engine reports about it.
template <typename Task>
concept EncodeWork = requires(Task task, std::span<const std::unique_ptr<Task>> inFlight, uint32_t number,
                              typename Task::Kind kind, typename Task::Output output) {
    /// Makes the task ready for a new picture.
    { task.Prepare(number, kind) } -> std::same_as<Status>;
    /// Completes the packets.
    { task.Finish() } -> std::same_as<Status>;
    /// Whether the engine has room for what it will write, besides that of the tasks it has.
    { task.MayDispatch(inFlight) } -> std::same_as<bool>;
    { task.PollOutput(output) } -> std::same_as<TaskProgress>;
    { task.IsIdle() } -> std::same_as<bool>;
    /// Gives back all that belongs to the picture.
    {task.Release()};
};

/// Keeps tasks with their memory for the next pictures.
template <EncodeWork Task>
class EncodeTaskPool {
public:
    /// `make` answers null when there is no memory.
    explicit EncodeTaskPool(std::function<std::unique_ptr<Task>()> make, uint32_t firstNumber = 1)
        : make_(std::move(make)), nextSequence_(firstNumber) {
        cached_.reserve(kMostCached);
    }

    /// A task for a new picture; null when it can't be prepared.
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
    std::vector<std::unique_ptr<Task>> cached_;
    uint32_t nextSequence_;
};

/// Hands a session's tasks to its engine, in their order and as soon as the engine has room for their output.
template <EncodeWork Task>
class EncodeTaskQueue {
public:
    /// `send` gives a finished task to the engine. It may be asked again when it fails, also by an exception.
    EncodeTaskQueue(EncodeTaskPool<Task>& pool, std::function<Status(Task&)> send)
        : pool_(pool), send_(std::move(send)) {}
    EncodeTaskQueue(const EncodeTaskQueue&) = delete;
    EncodeTaskQueue& operator=(const EncodeTaskQueue&) = delete;
    ~EncodeTaskQueue() { Reset(); }

    /// A failure means that the task will never run: it is back in its pool, and whatever the session has
    /// changed for it must be taken back.
    Status Submit(std::unique_ptr<Task> task) {
        Status status = task->Finish();
        if (status != Status::Ok) {
            pool_.Recycle(std::move(task));
            return status;
        }
        pending_.push_back(std::move(task));
        status = Dispatch();
        if (status != Status::Ok) {
            pool_.Recycle(std::move(pending_.back()));
            pending_.pop_back();
        }
        return status;
    }

    /// The next piece of the stream, the oldest task's first. `Waiting`: there is none yet. `Failed`: the
    /// engine has lost the oldest task.
    TaskProgress WaitOne(typename Task::Output& output) {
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

    /// Hands over the tasks that wait, as far as the engine has room: with one for each call it would run dry
    /// where an application asks less often than pictures come.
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

    /// Forgets all tasks. A busy engine is waited for, but no longer than that for one of them. False: in
    /// vain.
    bool Reset(platform::ms longestWait = platform::ms{1000}) {
        for (std::unique_ptr<Task>& task : pending_) pool_.Recycle(std::move(task));
        pending_.clear();
        bool waits = true;
        for (const std::unique_ptr<Task>& task : inFlight_) {
            waits = waits && platform::WaitUntil([&] { return task->IsIdle(); }, longestWait);
        }
        for (std::unique_ptr<Task>& task : inFlight_) pool_.Recycle(std::move(task));
        inFlight_.clear();
        return waits;
    }

    /// Visits all tasks, the oldest first.
    template <typename Visit>
    void ForEach(const Visit& visit) const {
        for (const auto* const tasks : {&inFlight_, &pending_}) {
            for (const std::unique_ptr<Task>& task : *tasks) visit(*task);
        }
    }
    bool HasTasks() const { return !pending_.empty() || !inFlight_.empty(); }
    /// Whether more tasks wait for room than anybody should add to. Each may keep a copy of a picture.
    bool IsFull() const { return pending_.size() >= kMostWaiting; }
    /// Whether the engine would get the task at once.
    bool HasRoomFor(const Task& task) const { return pending_.empty() && task.MayDispatch(inFlight_); }

private:
    static constexpr size_t kMostWaiting = 16;

    EncodeTaskPool<Task>& pool_;
    const std::function<Status(Task&)> send_;
    std::vector<std::unique_ptr<Task>> pending_, inFlight_;
};

}  // namespace mmd
