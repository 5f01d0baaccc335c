#include "simulator/gpu/gpu.h"

#include <utility>

namespace sim {

Gpu::Gpu(const GpuModel& model) : model_(model) {}

uint64_t Gpu::Submit(Submission submission) {
    std::lock_guard lock(mutex_);
    const uint64_t number = ++lastNumber_;
    queue_.push_back({number, std::move(submission)});
    if (!held_) RunOldest();
    return number;
}

void Gpu::Wait(uint64_t number) {
    std::lock_guard lock(mutex_);
    while (!IsDone(number) && RunOldest()) {
    }
}

void Gpu::Hold() {
    std::lock_guard lock(mutex_);
    held_ = true;
}

bool Gpu::RunNext() {
    std::lock_guard lock(mutex_);
    return RunOldest();
}

void Gpu::Release() {
    std::lock_guard lock(mutex_);
    held_ = false;
    while (RunOldest()) {
    }
}

bool Gpu::RunOldest() {
    if (queue_.empty()) return false;
    const Job job = std::move(queue_.front());
    queue_.pop_front();
    done_.store(job.number, std::memory_order_release);
    if (job.submission.done) job.submission.done();
    return true;
}

}  // namespace sim
