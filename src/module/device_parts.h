#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <memory>
#include <mutex>
#include <type_traits>
#include <vector>

#include "platform/sync.h"

namespace mmd {

class GpuDevice;

/// A device's part that any thread may use at any time, as it has locks of its own or never changes. All
/// others come with the lock of what the device shares.
struct ForAnyThread {};

/// The objects of which a device has one each, shared by several fields. Only those who use a part need to
/// know its type. A part is made on first use, which may come on any thread.
class DeviceParts {
public:
    /// Some parts draw while they are made, so `sharedLock`, that of the device, comes first.
    DeviceParts(GpuDevice& device, platform::Mutex& sharedLock) : device_(device), sharedLock_(sharedLock) {}
    DeviceParts(const DeviceParts&) = delete;
    DeviceParts& operator=(const DeviceParts&) = delete;
    ~DeviceParts() { EndAll(); }

    template <typename Part>
    Part& Get() {
        std::atomic<void*>& made = made_[kTypeOf<Part>];
        if (void* const part = made) return *static_cast<Part*>(part);
        const std::scoped_lock lock(sharedLock_);
        if (void* const part = made) return *static_cast<Part*>(part);
        // A part may ask for others while it is made. Those then stand before it.
        Entry entry{kTypeOf<Part>, {Make<Part>(), [](void* part) { delete static_cast<Part*>(part); }}};
        entries_.push_back(std::move(entry));
        made = entries_.back().object.get();
        return *static_cast<Part*>(entries_.back().object.get());
    }

    /// Ends a part that nobody uses. The next use makes another one.
    template <typename Part>
    void End() {
        const std::scoped_lock lock(sharedLock_);
        const auto found = std::ranges::find(entries_, kTypeOf<Part>, &Entry::type);
        if (found == entries_.end()) return;
        made_[found->type] = nullptr;
        const Entry ended = std::move(*found);
        entries_.erase(found);
    }

    /// The newest first, since parts may use older ones to their end.
    void EndAll();

private:
    struct Entry {
        size_t type;
        std::unique_ptr<void, void (*)(void*)> object;
    };

    inline static size_t typeCount = 0;
    /// The types are counted before any device is made.
    template <typename Part>
    inline static const size_t kTypeOf = typeCount++;

    template <typename Part>
    Part* Make() {
        if constexpr (std::is_constructible_v<Part, GpuDevice&>)
            return new Part(device_);
        else
            return new Part;
    }

    GpuDevice& device_;
    platform::Mutex& sharedLock_;
    std::vector<Entry> entries_;
    std::vector<std::atomic<void*>> made_{typeCount};  ///< by type; anybody may look
};

}  // namespace mmd
