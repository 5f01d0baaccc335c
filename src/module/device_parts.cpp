#include "module/device_parts.h"

#include <mutex>

namespace mmd {

void DeviceParts::EndAll() {
    const std::scoped_lock lock(lock_);
    while (!entries_.empty()) {
        const Entry newest = std::move(entries_.back());
        entries_.pop_back();
    }
}

}  // namespace mmd
