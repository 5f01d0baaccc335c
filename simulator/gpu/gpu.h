#pragma once

#include <array>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <thread>
#include <vector>

#include "simulator/gpu/clock.h"
#include "simulator/gpu/command/command_processor.h"
#include "simulator/gpu/engines/video_engine.h"
#include "simulator/gpu/fault.h"
#include "simulator/gpu/gpu_model.h"
#include "simulator/gpu/memory.h"
#include "simulator/gpu/submission.h"
#include "simulator/gpu/work.h"

namespace sim {

/// A GPU in software: memory, a command processor for graphics and compute, and video engines. Each
/// submission runs on the caller's thread inside `Submit`, unless tests delay it (`Delay`, `Hold`). As on
/// real GPUs, only work of the same context runs in order; other work may overtake it unless it has to wait.
/// Any thread may call.
class Gpu {
public:
    explicit Gpu(const GpuModel& model);

    const GpuModel& GetModel() const { return model_; }
    Memory& GetMemory() { return memory_; }

    /// Queues a command buffer, and returns the number by which its end can be awaited: 1 more than that of
    /// the submission before.
    uint64_t Submit(Submission submission);
    bool IsDone(uint64_t number) const;

    /// Runs this submission if it is held or delayed, and all that must run before it.
    void Wait(uint64_t number);

    /// Delays the work of the engines in `late` as long as possible, so that tests find missing
    /// synchronisation. It runs when something waits for it, or when nothing was submitted for the time
    /// `patience`, as the CPU may be polling for it. Other engines run at once.
    void Delay(std::set<Engine> late, std::chrono::milliseconds patience = std::chrono::milliseconds{5});

    /// Queues all submissions until `Release`, so that the GPU appears busy. Waiting for one runs it.
    void Hold();
    /// The same, but waiting blocks until `Release`, as if the GPU hung.
    void StandStill();
    /// Runs the oldest queued submission. Returns false if there is none, or if the GPU stands still.
    bool RunNext();
    /// Runs all queued submissions, and ends `Hold` and `StandStill`.
    void Release();

    /// Runs the context's queued work, and ends its video streams.
    void CloseContext(uint64_t context);

    /// Replaces the engine that runs submissions for `kind`, which mustn't be `Engine::Graphics`.
    void SetEngine(Engine kind, std::unique_ptr<VideoEngine> engine);

    /// Calls `watch` before each draw and dispatch from now on; an empty function ends it.
    void Watch(std::function<void(const ProgramStart&)> watch);

    /// Faults since the last call, oldest first.
    std::vector<Fault> TakeFaults() { return faults_.Take(); }

private:
    using Queue = std::deque<std::unique_ptr<Work>>;

    // With mutex_ held.
    bool RunOldest();
    void RunWithEarlier(uint64_t number);
    void RunWhatMay();
    void Run(Queue::iterator next);
    Queue::iterator Find(uint64_t number);
    /// Returns the number of queued work that must run before `work`; 0 if there is none.
    uint64_t FindEarlier(const Work& work) const;
    /// Runs on `lateWorker_`: runs delayed work once nothing was submitted for `patience_`.
    void RunLateWork(const std::stop_token& stop);

    const GpuModel model_;
    Memory memory_;
    FaultLog faults_;
    std::mutex mutex_;  // guards everything below
    Clock clock_;
    CommandProcessor commandProcessor_;
    std::array<std::unique_ptr<VideoEngine>, 5> engines_;  // by Engine
    Queue queue_;
    std::set<Engine> late_;
    bool held_ = false;
    bool standsStill_ = false;
    std::condition_variable released_;
    uint64_t lastNumber_ = 0;

    mutable std::mutex openLock_;  // never held while work runs, so `IsDone` doesn't wait for it
    std::set<uint64_t> open_;      // numbers of submissions that aren't done

    std::chrono::milliseconds patience_{};
    std::condition_variable_any idle_;
    std::jthread lateWorker_;  // last member, so that it ends before the others are destroyed
};

}  // namespace sim
