#include "platform/thread.h"

#include "platform/no_throw.h"
#include "platform/own_library.h"
#include "platform/process.h"

namespace mmd::platform {

/// An abandoned thread keeps the library loaded until it has ended.
std::unique_ptr<NativeThread> NativeThread::Start(std::function<uint32_t()> body) {
    return OrNothing([&] {
        std::unique_ptr<NativeThread> started(new NativeThread);
        started->thread_ = std::thread([progress = started->progress_, run = std::move(body)]() mutable {
            progress->id = CurrentThreadId();
            progress->started.Set();
            run();
            run = nullptr;  // `Join` promises that what it contains is destroyed
            progress->ended.Set();
            if (progress->state.exchange(State::Ended) == State::Abandoned) LetLibraryUnloadAfterThread();
        });
        return started;
    });
}

NativeThread::~NativeThread() {
    if (thread_.get_id() == std::this_thread::get_id()) Abandon();
    if (thread_.joinable()) thread_.join();
}

bool NativeThread::IsRunning() const { return !progress_->ended.Wait(ms{0}); }

bool NativeThread::Join(std::optional<ms> limit) {
    if (!progress_->ended.Wait(limit)) return false;
    const std::scoped_lock lock(joining_);
    if (thread_.joinable()) thread_.join();
    return true;
}

/// Lets the thread end on its own. If it's ending already, waits for it instead.
void NativeThread::Abandon() {
    const std::scoped_lock lock(joining_);
    if (!thread_.joinable()) return;
    // The library must stay loaded until the thread has ended, even if the host unloads it. The thread
    // releases it then, unless the system has refused to hold it.
    const bool isHeld = KeepLibraryLoaded();
    const State earlier = progress_->state.exchange(isHeld ? State::Abandoned : State::Running);
    if (earlier != State::Ended) return thread_.detach();
    thread_.join();  // it is about to end
    if (isHeld) LetLibraryUnload();
}

uint32_t NativeThread::Id() const {
    progress_->started.Wait();
    return progress_->id;
}

}  // namespace mmd::platform
