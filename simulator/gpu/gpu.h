#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <mutex>
#include <vector>

#include "simulator/gpu/fault.h"
#include "simulator/gpu/memory.h"
#include "simulator/gpu/submission.h"

namespace sim {

struct GpuModel {
    uint32_t family = 130;
    uint32_t revision = 80;
    uint64_t clockHz = 100'000'000;  // ticks of the GPU clock in a second
    uint32_t engineInstance = 0;     // which of several decode engines the library drives
};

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

    /// From here on submissions queue up, which makes the GPU look busy, until Release runs them all.
    void Hold();
    /// Runs the oldest held submission; false when there is none.
    bool RunNext();
    void Release();

    /// What went wrong since the last call, oldest first.
    std::vector<Fault> TakeFaults() { return faults_.Take(); }

private:
    struct Job {
        uint64_t number;
        Submission submission;
    };

    bool RunOldest();  // with mutex_ held

    const GpuModel model_;
    Memory memory_;
    FaultLog faults_;
    std::mutex mutex_;
    std::deque<Job> queue_;
    bool held_ = false;
    uint64_t lastNumber_ = 0;
    std::atomic<uint64_t> done_ = 0;
};

}  // namespace sim
