#include "encode/framework/completion_worker.h"

#include <mutex>

#include "platform/clock.h"

namespace mmd {

bool CompletionWorker::Start() {
    return thread_.Start([work = work_](ThreadControl& control) { work->Run(control); });
}

void CompletionWorker::Push(uint64_t work) {
    work_->Push(work);
    thread_.Wake();
}

void CompletionWorker::Work::Reserve() {
    const std::scoped_lock lock(lock_);
    pieces_.reserve(pieces_.size() + 1);
}

void CompletionWorker::Work::Push(uint64_t piece) {
    const std::scoped_lock lock(lock_);
    if (pieces_.empty() || pieces_.back() != piece) pieces_.push_back(piece);
}

std::optional<uint64_t> CompletionWorker::Work::Next() {
    const std::scoped_lock lock(lock_);
    if (pieces_.empty()) return {};
    return pieces_.front();
}

void CompletionWorker::Work::Run(ThreadControl& control) {
    constexpr int kPatience = 16;  // hosts aren't asked all the time
    while (control.WaitForWake()) {
        while (const std::optional<uint64_t> piece = Next()) {
            for (int tries = 1; !isDone_(*piece); ++tries) {
                if (control.IsStopRequested()) return;
                if (isIdle_ && tries % kPatience == 0 && isIdle_()) break;
                platform::Sleep(platform::ms(1));
            }
            {
                const std::scoped_lock lock(lock_);
                pieces_.erase(pieces_.begin());
            }
            notify_(*piece);
            if (control.IsStopRequested()) return;
        }
    }
}

}  // namespace mmd
