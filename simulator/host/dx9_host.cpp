#include "simulator/host/dx9_host.h"

#include <cstdio>
#include <mutex>
#include <shared_mutex>

#include "simulator/host/dx9_callbacks.h"

namespace sim {
namespace {

/// The library's callbacks carry no more than a device's name, so all hosts of the process are listed.
std::shared_mutex hostsLock;  // guards the devices of each host as well
// Callbacks look here to the end of the process.
std::vector<Dx9Host*>& hosts = *new std::vector<Dx9Host*>;
uint32_t lastDevice = 0;

}  // namespace

Dx9Host::Dx9Host(Host& host) : host_(host) {
    const std::scoped_lock lock(hostsLock);
    hosts.push_back(this);
}

Dx9Host::~Dx9Host() {
    CloseDevices();
    const std::scoped_lock lock(hostsLock);
    std::erase(hosts, this);
}

mmd::MmdllHostRecord Dx9Host::Callbacks() const { return Dx9Callbacks(host_.faults); }

Dx9Device& Dx9Host::OpenDevice(mmd::AdapterCore* adapter) {
    const HostScope scope;
    Dx9Device* device = nullptr;
    {
        const std::scoped_lock lock(hostsLock);
        const HostHandle handle = MakeHandle(HandleKind::Device, ++lastDevice);
        devices_.emplace_back(new Dx9Device(host_, entries_, handle));
        device = devices_.back().get();
    }
    device->Open(adapter);
    return *device;
}

void Dx9Host::CloseDevice(Dx9Device& device) {
    const HostScope scope;
    device.Close();
    const std::scoped_lock lock(hostsLock);
    std::erase_if(devices_, [&](const auto& each) { return each.get() == &device; });
}

void Dx9Host::CloseDevices() {
    while (!devices_.empty()) CloseDevice(*devices_.back());
}

Dx9Device* Dx9Host::FindDevice(HostHandle handle) {
    const std::shared_lock lock(hostsLock);
    for (const Dx9Host* host : hosts) {
        for (const auto& device : host->devices_) {
            if (device->Handle() == handle) return device.get();
        }
    }
    if (!hosts.empty()) {
        hosts.back()->host_.journal.Misuse("no device " + Describe(handle));
    } else {
        std::fprintf(stderr, "A callback without a host, for %s\n", Describe(handle).c_str());
    }
    return nullptr;
}

}  // namespace sim
