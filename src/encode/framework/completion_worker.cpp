#include "encode/framework/completion_worker.h"

#include <mutex>
#include <optional>

#include "platform/clock.h"

namespace mmd {

bool CompletionWorker::Start() {
    return thread_.Start([this](ThreadControl& control) { Run(control); });
}

void CompletionWorker::Push(uint64_t work) {
    {
        const std::scoped_lock lock(lock_);
        works_.push_back(work);
    }
    thread_.Wake();
}

void CompletionWorker::Run(ThreadControl& control) {
    const auto next = [this]() -> std::optional<uint64_t> {
        const std::scoped_lock lock(lock_);
        if (works_.empty()) return {};
        return works_.front();
    };
    while (control.WaitForWake()) {
        while (const std::optional<uint64_t> work = next()) {
            while (!isDone_(*work)) {
                if (control.IsStopRequested()) return;
                platform::Sleep(platform::ms(1));
            }
            {
                const std::scoped_lock lock(lock_);
                works_.pop_front();
            }
            notify_(*work);
            if (control.IsStopRequested()) return;
        }
    }
}

}  // namespace mmd
