#include "encode/framework/completion_worker.h"

#include <mutex>

#include "platform/clock.h"
#include "platform/process.h"

namespace mmd {

bool CompletionWorker::Start() {
    return thread_.Start([work = work_](ThreadControl& control) { work->Run(control); });
}

void CompletionWorker::Finish() {
    work_->TellAll();
    thread_.Stop();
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

void CompletionWorker::Work::TellAll() { tellsAll_ = thread_ != platform::CurrentThreadId(); }

std::optional<uint64_t> CompletionWorker::Work::Next() {
    const std::scoped_lock lock(lock_);
    if (pieces_.empty()) return {};
    return pieces_.front();
}

void CompletionWorker::Work::Run(ThreadControl& control) {
    constexpr int kPatience = 16;  // hosts aren't asked all the time
    thread_ = platform::CurrentThreadId();
    for (bool goesOn = true; goesOn;) {
        goesOn = control.WaitForWake();
        while (const std::optional<uint64_t> piece = goesOn || tellsAll_ ? Next() : std::nullopt) {
            for (int tries = 1; !tellsAll_ && !isDone_(*piece); ++tries) {
                if (control.IsStopRequested() && !tellsAll_) return;
                if (isIdle_ && tries % kPatience == 0 && isIdle_()) break;
                platform::Sleep(platform::ms(1));
            }
            {
                const std::scoped_lock lock(lock_);
                pieces_.erase(pieces_.begin());
            }
            notify_(*piece);
            if (control.IsStopRequested() && !tellsAll_) return;
        }
    }
}

}  // namespace mmd
