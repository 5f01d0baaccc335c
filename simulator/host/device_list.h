#pragma once

#include <cstdio>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <vector>

#include "simulator/host/host.h"

namespace sim {

/// The devices of one side of a host. Callbacks carry no more than a device's name, so the lists of all hosts
/// of the process are known.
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

    /// The device of any host that has this name; null, and a misuse, when there is none.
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
    static inline std::shared_mutex lock_;  // guards the devices of each list as well
    // Callbacks look here to the end of the process.
    static inline std::vector<DeviceList*>& lists_ = *new std::vector<DeviceList*>;

    std::vector<std::unique_ptr<Device>> devices_;
};

}  // namespace sim
