#pragma once

#include <atomic>
#include <concepts>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>

#include "platform/milliseconds.h"

namespace mmd::platform {

/// A recursive lock, for std::scoped_lock and std::unique_lock. Neither its constructor nor its destructor
/// runs any code, so it can guard data of the whole process at any time.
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
    /// Does nothing on a thread that doesn't have the lock.
    void unlock() {
        if (IsOwn() && --depth_ == 0) GiveBack();
    }

private:
    /// Identifies the thread by its thread pointer, which is different for all running threads and costs no
    /// call.
    bool IsOwn() const { return owner_.load(std::memory_order_relaxed) == __builtin_thread_pointer(); }
    void Take();
    void GiveBack();

    std::mutex mutex_;
    std::atomic<const void*> owner_ = nullptr;  ///< thread that has the lock, or null
    uint32_t depth_ = 0;                        ///< how many times the owner has locked it
};

/// A pointer to an object that threads share, together with its lock: the lock is held as long as the pointer
/// exists.
template <typename T>
class Locked {
public:
    Locked(Mutex& lock, T* object) : lock_(lock), object_(object) {}
    /// For objects that other threads may destroy: `find` is called with the lock.
    template <std::invocable Find>
    Locked(Mutex& lock, Find find) : lock_(lock), object_(find()) {}

    explicit operator bool() const { return object_ != nullptr; }
    T* operator->() const { return object_; }
    T& operator*() const& { return *object_; }
    /// A reference from a temporary pointer would outlive the lock.
    T& operator*() const&& = delete;

private:
    const std::scoped_lock<Mutex> lock_;
    T* const object_;
};

/// An event that stays set until it's reset. It mustn't be destroyed while threads wait for it.
class ManualResetEvent {
public:
    explicit ManualResetEvent(bool set) : set_(set) {}

    void Set();
    void Reset();
    /// Waits until the event is set. Returns false if that takes longer than `limit`.
    bool Wait(std::optional<ms> limit = {}) const;

private:
    mutable std::mutex mutex_;
    mutable std::condition_variable changed_;
    bool set_;
};

}  // namespace mmd::platform
