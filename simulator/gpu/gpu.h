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

/// A GPU in software. Its engines work side by side: only work of one context runs in its order, and work
/// that has to follow other work waits for that. Usually all of it runs inside Submit, on the caller's
/// thread, and is done when that returns. Any thread may call.
class Gpu {
public:
    explicit Gpu(const GpuModel& model);

    const GpuModel& GetModel() const { return model_; }
    Memory& GetMemory() { return memory_; }

    /// Returns the completion number of the work, which is 1 more than that of the work before it.
    uint64_t Submit(Submission submission);
    bool IsDone(uint64_t number) const;

    /// Runs this work, should it be held or late, and what has to run before.
    void Wait(uint64_t number);

    /// From here on these engines do their work as late as they may, and the others at once: when somebody
    /// waits for it or for what has to follow it, or when nothing else has happened for as long as `patience`
    /// says, since the CPU may poll for it.
    void Delay(std::set<Engine> late, std::chrono::milliseconds patience = std::chrono::milliseconds{5});

    /// From here on submissions queue up, which makes the GPU look busy, until Release runs them all. Whoever
    /// waits for one runs it.
    void Hold();
    /// The same, but whoever waits does so until Release.
    void StandStill();
    /// Runs the oldest held submission; false when there is none.
    bool RunNext();
    void Release();

    /// Runs what is held of this context's work and forgets its video streams.
    void CloseContext(uint64_t context);

    /// Puts another engine in the place of the one that runs submissions for `kind`, which is not
    /// Engine::Graphics.
    void SetEngine(Engine kind, std::unique_ptr<VideoEngine> engine);

    /// `watch` sees every draw and dispatch from now on, before it runs; an empty one none.
    void Watch(std::function<void(const ProgramStart&)> watch);

    /// What went wrong since the last call, oldest first.
    std::vector<Fault> TakeFaults() { return faults_.Take(); }

private:
    using Queue = std::deque<std::unique_ptr<Work>>;

    // With mutex_ held.
    bool RunOldest();
    void RunWithEarlier(uint64_t number);
    void RunWhatMay();
    void Run(Queue::iterator next);
    Queue::iterator Find(uint64_t number);
    /// The number of held work that has to run before; 0: none.
    uint64_t FindEarlier(const Work& work) const;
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

    mutable std::mutex openLock_;  // never held while work runs
    std::set<uint64_t> open_;      // numbers of the work that isn't done

    std::chrono::milliseconds patience_{};
    std::condition_variable_any idle_;
    std::jthread lateWorker_;  // ends first
};

}  // namespace sim
