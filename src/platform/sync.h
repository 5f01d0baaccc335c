#pragma once

#include <atomic>
#include <concepts>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>

#include "platform/milliseconds.h"

namespace mmd::platform {

/// Recursive lock; works with std::scoped_lock and std::unique_lock. It has neither a constructor nor a
/// destructor that runs, so it may guard process-wide data.
class Mutex {
public:
    constexpr Mutex() = default;
    Mutex(const Mutex&) = delete;
    Mutex& operator=(const Mutex&) = delete;

    void lock() {
        if (!IsOwn()) Take();
        ++depth_;
    }
    bool try_lock();
    /// No effect on a thread that doesn't hold the lock.
    void unlock() {
        if (IsOwn() && --depth_ == 0) GiveBack();
    }

private:
    /// A thread's pointer tells it from all others that run, and costs no call.
    bool IsOwn() const { return owner_.load(std::memory_order_relaxed) == __builtin_thread_pointer(); }
    void Take();
    void GiveBack();

    std::mutex mutex_;
    std::atomic<const void*> owner_ = nullptr;
    uint32_t depth_ = 0;
};

/// A pointer to something that several threads share: whoever has it has the lock.
template <typename T>
class Locked {
public:
    Locked(Mutex& lock, T* object) : lock_(lock), object_(object) {}
    /// For objects that others may end: `find` runs with the lock.
    template <std::invocable Find>
    Locked(Mutex& lock, Find find) : lock_(lock), object_(find()) {}

    explicit operator bool() const { return object_ != nullptr; }
    T* operator->() const { return object_; }
    T& operator*() const& { return *object_; }
    /// What it stands for would outlive the lock.
    T& operator*() const&& = delete;

private:
    const std::scoped_lock<Mutex> lock_;
    T* const object_;
};

/// Manual-reset event. Nobody destroys one that others wait for.
class ManualResetEvent {
public:
    explicit ManualResetEvent(bool set) : set_(set) {}

    void Set();
    void Reset();
    /// False: time ran out. Without a limit it waits until the signal is set.
    bool Wait(std::optional<ms> limit = {}) const;

private:
    mutable std::mutex mutex_;
    mutable std::condition_variable changed_;
    bool set_;
};

}  // namespace mmd::platform
