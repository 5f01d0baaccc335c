#include "platform/sync.h"

namespace mmd::platform {

static_assert(std::is_trivially_destructible_v<Mutex>);

void Mutex::Take() {
    mutex_.lock();
    owner_.store(__builtin_thread_pointer(), std::memory_order_relaxed);
}

bool Mutex::try_lock() {
    if (!IsOwn()) {
        if (!mutex_.try_lock()) return false;
        owner_.store(__builtin_thread_pointer(), std::memory_order_relaxed);
    }
    ++depth_;
    return true;
}

void Mutex::GiveBack() {
    owner_.store(nullptr, std::memory_order_relaxed);
    mutex_.unlock();
}

// Notifies with the lock, as a waiting thread may destroy the event as soon as it gets the lock.
void ManualResetEvent::Set() {
    const std::scoped_lock lock(mutex_);
    set_ = true;
    changed_.notify_all();
}

void ManualResetEvent::Reset() {
    const std::scoped_lock lock(mutex_);
    set_ = false;
}

bool ManualResetEvent::Wait(std::optional<ms> limit) const {
    // A longer limit would overflow the clock, and makes no difference.
    constexpr ms kLongest = std::chrono::years(100);
    const auto isSet = [this] { return set_; };
    std::unique_lock lock(mutex_);
    if (limit && *limit < kLongest) return changed_.wait_for(lock, *limit, isSet);
    changed_.wait(lock, isSet);
    return true;
}

}  // namespace mmd::platform
