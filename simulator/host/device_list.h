#pragma once

#include <cstdio>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <vector>

#include "simulator/host/host.h"

namespace sim {

/// The devices of a host for Direct3D 9 or 11. Callbacks only get a device's handle, so the lists of all
/// hosts in the process are registered here.
template <typename Device>
class DeviceList {
public:
    explicit DeviceList(Host& host) : host_(host) {
        const std::scoped_lock lock(lock_);
        lists_.push_back(this);
    }
    DeviceList(const DeviceList&) = delete;
    DeviceList& operator=(const DeviceList&) = delete;
    ~DeviceList() {
        const std::scoped_lock lock(lock_);
        std::erase(lists_, this);
    }

    void CloseDevice(Device& device) {
        const HostScope scope;
        device.Close();
        const std::scoped_lock lock(lock_);
        std::erase_if(devices_, [&](const auto& each) { return each.get() == &device; });
    }
    void CloseDevices() {
        while (!devices_.empty()) CloseDevice(*devices_.back());
    }

    /// Finds the device with this handle on any host. If there is none, that is a misuse, and the result
    /// null.
    static Device* FindDevice(HostHandle handle) {
        const std::shared_lock lock(lock_);
        for (const DeviceList* list : lists_) {
            for (const auto& device : list->devices_) {
                if (device->Handle() == handle) return device.get();
            }
        }
        if (!lists_.empty()) {
            lists_.back()->host_.journal.Misuse("no device " + Describe(handle));
        } else {
            std::fprintf(stderr, "A callback without a host, for %s\n", Describe(handle).c_str());
        }
        return nullptr;
    }

protected:
    Device& Add(std::unique_ptr<Device> device) {
        const std::scoped_lock lock(lock_);
        return *devices_.emplace_back(std::move(device));
    }

    Host& host_;

private:
    static inline std::shared_mutex lock_;  // also guards `devices_` of each list
    // Never destroyed, since callbacks may come until the process has ended.
    static inline std::vector<DeviceList*>& lists_ = *new std::vector<DeviceList*>;

    std::vector<std::unique_ptr<Device>> devices_;
};

}  // namespace sim
