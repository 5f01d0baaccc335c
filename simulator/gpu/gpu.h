#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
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

/// A GPU in software. Work runs inside Submit, on the caller's thread, one submission after the other, so it
/// is done when Submit returns. Any thread may call.
class Gpu {
public:
    explicit Gpu(const GpuModel& model);

    const GpuModel& GetModel() const { return model_; }
    Memory& GetMemory() { return memory_; }

    /// Returns the completion number of the work, which is 1 more than that of the work before it.
    uint64_t Submit(Submission submission);
    bool IsDone(uint64_t number) const { return number <= done_.load(std::memory_order_acquire); }

    /// Runs held work up to this number.
    void Wait(uint64_t number);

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
    bool RunOldest();  // with mutex_ held

    const GpuModel model_;
    Memory memory_;
    FaultLog faults_;
    std::mutex mutex_;  // guards everything below
    Clock clock_;
    CommandProcessor commandProcessor_;
    std::array<std::unique_ptr<VideoEngine>, 5> engines_;  // by Engine
    std::deque<std::unique_ptr<Work>> queue_;
    bool held_ = false;
    bool standsStill_ = false;
    std::condition_variable released_;
    uint64_t lastNumber_ = 0;
    std::atomic<uint64_t> done_ = 0;
};

}  // namespace sim
