#pragma once

#include <algorithm>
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
        if (Part* const part = Find<Part>()) return *part;
        const std::scoped_lock locks(sharedLock_, lock_);
        if (Part* const part = Find<Part>()) return *part;
        // A part may ask for others while it is made. Those then stand before it.
        Entry entry{&kTypeOf<Part>, {Make<Part>(), [](void* part) { delete static_cast<Part*>(part); }}};
        entries_.push_back(std::move(entry));
        return *static_cast<Part*>(entries_.back().object.get());
    }

    /// Ends a part that nobody uses. The next use makes another one.
    template <typename Part>
    void End() {
        std::unique_lock lock(lock_);
        const auto found = std::ranges::find(entries_, &kTypeOf<Part>, &Entry::type);
        if (found == entries_.end()) return;
        const Entry ended = std::move(*found);
        entries_.erase(found);
        lock.unlock();
    }

    /// The newest first, since parts may use older ones to their end.
    void EndAll();

private:
    struct Entry {
        const void* type;
        std::unique_ptr<void, void (*)(void*)> object;
    };

    template <typename Part>
    inline static char kTypeOf{};

    template <typename Part>
    Part* Find() {
        const std::scoped_lock lock(lock_);
        const auto found = std::ranges::find(entries_, &kTypeOf<Part>, &Entry::type);
        return found == entries_.end() ? nullptr : static_cast<Part*>(found->object.get());
    }

    template <typename Part>
    Part* Make() {
        if constexpr (std::is_constructible_v<Part, GpuDevice&>)
            return new Part(device_);
        else
            return new Part;
    }

    GpuDevice& device_;
    platform::Mutex& sharedLock_;
    platform::Mutex lock_;
    std::vector<Entry> entries_;
};

}  // namespace mmd
