/*
 * Queues submissions and runs them one at a time under `mutex_`, on the calling thread or on the
 * late worker. `Submit` records a number as open and queues the work; `Run` takes work out of the
 * queue, checks its references, hands it to the command processor or a video engine, and closes
 * the number. What may go next depends on the queue's order, in which `FindEarlier` looks for work
 * that has to run before. `IsDone` needs a second lock, which is taken after `mutex_` where both
 * are held.
 */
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
    // `CloseContext` calls each slot, even the graphics one that `Run` never uses, so none may be
    // null.
    for (auto& engine : engines_) engine = std::make_unique<StreamCheck>();
    engines_[size_t(Engine::Decode)] = std::make_unique<DecodeEngine>();
    engines_[size_t(Engine::Jpeg)] = std::make_unique<JpegEngine>();
    engines_[size_t(Engine::Packets)] = std::make_unique<PacketEncodeEngine>();
}

uint64_t Gpu::Submit(Submission submission) {
    std::lock_guard lock(mutex_);
    const uint64_t number = ++lastNumber_;
    {
        std::lock_guard openLock(openLock_);
        open_.insert(number);
    }
    queue_.push_back(std::make_unique<Work>(model_, memory_, faults_, number, std::move(submission)));
    if (!held_) RunWhatMay();
    return number;
}

// Also true for a number that was never given out, as only open ones are stored.
bool Gpu::IsDone(uint64_t number) const {
    std::lock_guard lock(openLock_);
    return !open_.contains(number);
}

void Gpu::Wait(uint64_t number) {
    std::unique_lock lock(mutex_);
    released_.wait(lock, [&] { return !standsStill_ || IsDone(number); });
    RunWithEarlier(number);
    if (!held_) RunWhatMay();
}

void Gpu::Delay(std::set<Engine> late, std::chrono::milliseconds patience) {
    std::lock_guard lock(mutex_);
    late_ = std::move(late);
    patience_ = patience;
    idle_.notify_all();
    if (!held_) RunWhatMay();
    if (!late_.empty() && !lateWorker_.joinable())
        lateWorker_ = std::jthread([this](const std::stop_token& stop) { RunLateWork(stop); });
}

void Gpu::RunLateWork(const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    // Work runs only after a whole wait without a new submission: if number 7 arrives while
    // `lastSeen` is 6, this round runs nothing and the next one waits again.
    for (uint64_t lastSeen = 0; !stop.stop_requested(); lastSeen = lastNumber_) {
        const auto isOther = [this, patience = patience_] { return patience_ != patience; };
        if (idle_.wait_for(lock, stop, patience_, isOther) || stop.stop_requested()) continue;
        if (lastSeen == lastNumber_ && !held_) RunOldest();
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
    RunWhatMay();
    released_.notify_all();
}

void Gpu::CloseContext(uint64_t context) {
    std::lock_guard lock(mutex_);
    const auto isOfContext = [&](const auto& work) { return work->GetSubmission().context == context; };
    const auto last = std::ranges::find_if(queue_.rbegin(), queue_.rend(), isOfContext);
    // Earlier work of the context runs along with its last one. The engines are told afterwards,
    // since that work may still use their streams.
    if (last != queue_.rend()) RunWithEarlier((*last)->GetNumber());
    for (auto& engine : engines_) engine->CloseContext(context);
}

void Gpu::SetEngine(Engine kind, std::unique_ptr<VideoEngine> engine) {
    std::lock_guard lock(mutex_);
    engines_[size_t(kind)] = std::move(engine);
}

bool Gpu::RunOldest() {
    if (queue_.empty()) return false;
    Run(queue_.begin());
    return true;
}

// Follows the dependencies back to work that depends on nothing in the queue, and runs that first.
// If 5 waits for 3, and 3 has the same context as 1, they run as 1, 3, 5. `RunWhatMay` may already
// run `number` itself, so the loop checks again each time.
void Gpu::RunWithEarlier(uint64_t number) {
    while (!IsDone(number)) {
        uint64_t next = number;
        while (const uint64_t earlier = FindEarlier(**Find(next))) next = earlier;
        Run(Find(next));
        if (!held_) RunWhatMay();
    }
}

void Gpu::RunWhatMay() {
    constexpr size_t kMostLateWork = 200;  // hosts would block the caller earlier
    while (queue_.size() > kMostLateWork) RunOldest();
    // A late engine also holds back the work of other engines in the same context, since
    // `FindEarlier` finds the late work.
    const auto mayRun = [this](const auto& work) {
        return !late_.contains(work->GetSubmission().engine) && FindEarlier(*work) == 0;
    };
    for (auto next = queue_.begin(); (next = std::ranges::find_if(queue_, mayRun)) != queue_.end();)
        Run(next);
}

uint64_t Gpu::FindEarlier(const Work& work) const {
    const Submission& submission = work.GetSubmission();
    const auto isBefore = [&](const auto& other) {
        return other->GetSubmission().context == submission.context ||
               std::ranges::find(submission.after, other->GetNumber()) != submission.after.end();
    };
    // Finds `work` itself at the latest, so it must be in the queue. Numbers in `after` that are
    // done match nothing.
    const Work& first = **std::ranges::find_if(
        queue_, [&](const auto& other) { return other.get() == &work || isBefore(other); });
    return &first == &work ? 0 : first.GetNumber();
}

Gpu::Queue::iterator Gpu::Find(uint64_t number) {
    return std::ranges::find(queue_, number, &Work::GetNumber);
}

void Gpu::Run(Queue::iterator next) {
    const std::unique_ptr<Work> work = std::move(*next);
    queue_.erase(next);
    const Submission& submission = work->GetSubmission();
    CheckRelocations(*work);
    if (submission.engine == Engine::Graphics)
        commandProcessor_.Run(*work);
    else
        engines_[size_t(submission.engine)]->Run(*work);
    // Comes before the number is closed, so whoever sees `IsDone` knows that the callback has
    // returned.
    if (submission.done) submission.done();
    std::lock_guard lock(openLock_);
    open_.erase(work->GetNumber());
}

}  // namespace sim
