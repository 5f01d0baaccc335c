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

/// Base of parts that any thread may use at any time, as they have locks of their own or never change. All
/// other parts come with the lock for what the device's threads share.
struct ForAnyThread {};

/// Objects of which a device has one each, and which several parts of the library share. The device needn't
/// know their types, only their users do. A part is created on its first use, on any thread.
class DeviceParts {
public:
    /// `graphicsLock` is the device's lock, which is recursive. It's taken before a part is created, as the
    /// constructors of some parts draw, or get other parts.
    DeviceParts(GpuDevice& device, platform::Mutex& graphicsLock)
        : device_(device), graphicsLock_(graphicsLock) {}
    DeviceParts(const DeviceParts&) = delete;
    DeviceParts& operator=(const DeviceParts&) = delete;
    ~DeviceParts() { EndAll(); }

    /// Returns the part of this type, and creates it if necessary.
    template <typename Part>
    Part& Get() {
        std::atomic<void*>& made = made_[kTypeOf<Part>];
        if (void* const part = made) return *static_cast<Part*>(part);
        const std::scoped_lock lock(graphicsLock_);
        if (void* const part = made) return *static_cast<Part*>(part);
        // While a part is created, it may get others. These are then listed before it, and live longer.
        Entry entry{kTypeOf<Part>, {Make<Part>(), [](void* part) { delete static_cast<Part*>(part); }}};
        entries_.push_back(std::move(entry));
        made = entries_.back().object.get();
        return *static_cast<Part*>(entries_.back().object.get());
    }

    /// Returns the part of this type, or null if there is none.
    template <typename Part>
    Part* Find() const {
        return static_cast<Part*>(made_[kTypeOf<Part>].load());
    }

    /// Destroys a part that isn't in use. The next `Get` creates a new one.
    template <typename Part>
    void End() {
        const std::scoped_lock lock(graphicsLock_);
        const auto found = std::ranges::find(entries_, kTypeOf<Part>, &Entry::type);
        if (found == entries_.end()) return;
        made_[found->type] = nullptr;
        const Entry ended = std::move(*found);
        entries_.erase(found);
    }

    /// Destroys all parts, the newest first, as parts may use older ones to their end.
    void EndAll();

private:
    /// A part, with the number of its type.
    struct Entry {
        size_t type;
        std::unique_ptr<void, void (*)(void*)> object;
    };

    inline static size_t typeCount = 0;
    /// The number of a type. Numbers are given while the library is loaded, before there are devices.
    template <typename Part>
    inline static const size_t kTypeOf = typeCount++;

    /// Some parts need the device to be created.
    template <typename Part>
    Part* Make() {
        if constexpr (std::is_constructible_v<Part, GpuDevice&>)
            return new Part(device_);
        else
            return new Part;
    }

    GpuDevice& device_;
    platform::Mutex& graphicsLock_;
    std::vector<Entry> entries_;
    /// By type; null if there is none. Any thread may read it.
    std::vector<std::atomic<void*>> made_{typeCount};
};

}  // namespace mmd
