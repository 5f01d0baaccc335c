#include "simulator/gpu/gpu.h"

#include <algorithm>
#include <utility>

#include "simulator/gpu/engines/decode_engine.h"
#include "simulator/gpu/engines/jpeg_engine.h"
#include "simulator/gpu/engines/packet_encode_engine.h"
#include "simulator/gpu/engines/stream_check.h"
#include "simulator/gpu/relocations.h"

namespace sim {

Gpu::Gpu(const GpuModel& model) : model_(model), clock_(model.clockHz), commandProcessor_(model_, clock_) {
    for (auto& engine : engines_) engine = std::make_unique<StreamCheck>();
    engines_[size_t(Engine::Decode)] = std::make_unique<DecodeEngine>();
    engines_[size_t(Engine::Jpeg)] = std::make_unique<JpegEngine>();
    engines_[size_t(Engine::Packets)] = std::make_unique<PacketEncodeEngine>();
}

uint64_t Gpu::Submit(Submission submission) {
    std::lock_guard lock(mutex_);
    const uint64_t number = ++lastNumber_;
    queue_.push_back(std::make_unique<Work>(model_, memory_, faults_, number, std::move(submission)));
    if (!held_) RunOldest();
    return number;
}

void Gpu::Wait(uint64_t number) {
    std::unique_lock lock(mutex_);
    released_.wait(lock, [this] { return !standsStill_; });
    while (!IsDone(number) && RunOldest()) {
    }
}

void Gpu::Watch(std::function<void(const ProgramStart&)> watch) {
    std::lock_guard lock(mutex_);
    commandProcessor_.watch = std::move(watch);
}

void Gpu::Hold() {
    std::lock_guard lock(mutex_);
    held_ = true;
}

void Gpu::StandStill() {
    std::lock_guard lock(mutex_);
    held_ = standsStill_ = true;
}

bool Gpu::RunNext() {
    std::lock_guard lock(mutex_);
    return !standsStill_ && RunOldest();
}

void Gpu::Release() {
    std::lock_guard lock(mutex_);
    held_ = standsStill_ = false;
    while (RunOldest()) {
    }
    released_.notify_all();
}

void Gpu::CloseContext(uint64_t context) {
    std::lock_guard lock(mutex_);
    const auto isOfContext = [&](const auto& work) { return work->GetSubmission().context == context; };
    while (std::ranges::any_of(queue_, isOfContext)) RunOldest();
    for (auto& engine : engines_) engine->CloseContext(context);
}

void Gpu::SetEngine(Engine kind, std::unique_ptr<VideoEngine> engine) {
    std::lock_guard lock(mutex_);
    engines_[size_t(kind)] = std::move(engine);
}

bool Gpu::RunOldest() {
    if (queue_.empty()) return false;
    const std::unique_ptr<Work> work = std::move(queue_.front());
    queue_.pop_front();
    const Submission& submission = work->GetSubmission();
    CheckRelocations(*work);
    if (submission.engine == Engine::Graphics)
        commandProcessor_.Run(*work);
    else
        engines_[size_t(submission.engine)]->Run(*work);
    work->StoreTiles();
    done_.store(work->GetNumber(), std::memory_order_release);
    if (submission.done) submission.done();
    return true;
}

}  // namespace sim
