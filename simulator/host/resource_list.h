#pragma once

#include <mutex>
#include <vector>

#include "simulator/host/handles.h"

namespace sim {

/// The resources that an application has created on a device, from any thread. Closing the device destroys
/// them, newest first.
class ResourceList {
public:
    void Add(HostHandle resource) {
        const std::scoped_lock lock(lock_);
        resources_.push_back(resource);
    }
    /// Returns false if the resource isn't in the list (any more).
    bool Remove(HostHandle resource) {
        const std::scoped_lock lock(lock_);
        return std::erase(resources_, resource) != 0;
    }
    /// Returns 0 if the list is empty.
    HostHandle Newest() {
        const std::scoped_lock lock(lock_);
        return resources_.empty() ? 0 : resources_.back();
    }

private:
    std::mutex lock_;
    std::vector<HostHandle> resources_;
};

}  // namespace sim
