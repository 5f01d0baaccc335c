#pragma once

#include <mutex>
#include <vector>

#include "simulator/host/handles.h"

namespace sim {

/// What an application made on a device, from any of its threads.
class ResourceList {
public:
    void Add(HostHandle resource) {
        const std::scoped_lock lock(lock_);
        resources_.push_back(resource);
    }
    /// False when it is gone already.
    bool Remove(HostHandle resource) {
        const std::scoped_lock lock(lock_);
        return std::erase(resources_, resource) != 0;
    }
    /// 0 when nothing is left.
    HostHandle Newest() {
        const std::scoped_lock lock(lock_);
        return resources_.empty() ? 0 : resources_.back();
    }

private:
    std::mutex lock_;
    std::vector<HostHandle> resources_;
};

}  // namespace sim
