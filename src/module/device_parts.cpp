#include "module/device_parts.h"

#include <mutex>
#include <optional>
#include <utility>

namespace mmd {

/// Destroys all parts, the newest first, without the lock: a part may wait for a thread that gets others.
void DeviceParts::EndAll() {
    for (std::optional<Entry> newest;; newest.reset()) {
        const std::scoped_lock lock(graphicsLock_);
        if (entries_.empty()) return;
        made_[entries_.back().type] = nullptr;
        newest.emplace(std::move(entries_.back()));
        entries_.pop_back();
    }
}

}  // namespace mmd
