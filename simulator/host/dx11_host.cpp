#include "simulator/host/dx11_host.h"

#include <cstdio>
#include <mutex>
#include <shared_mutex>

#include "simulator/host/dx11_callbacks.h"

namespace sim {
namespace {

/// As for Direct3D 9, callbacks name no more than the device.
std::shared_mutex dxxHostsLock;  // guards the devices of each host as well
// Callbacks look here to the end of the process.
std::vector<Dx11Host*>& dxxHosts = *new std::vector<Dx11Host*>;
uint32_t lastDxxDevice = 0x8000;

}  // namespace

Dx11Host::Dx11Host(Host& host) : host_(host) {
    const std::scoped_lock lock(dxxHostsLock);
    dxxHosts.push_back(this);
}

Dx11Host::~Dx11Host() {
    CloseDevices();
    const std::scoped_lock lock(dxxHostsLock);
    std::erase(dxxHosts, this);
}

Dx11Device& Dx11Host::OpenDevice(CreateDxxDevice create, const mmd::HostAdapterRecordA& a,
                                 const mmd::HostAdapterRecordB& b,
                                 const std::function<void(Records&)>& change) {
    const HostScope scope;
    Dx11Device* device = nullptr;
    {
        const std::scoped_lock lock(dxxHostsLock);
        devices_.emplace_back(new Dx11Device(host_, MakeHandle(HandleKind::Device, ++lastDxxDevice)));
        device = devices_.back().get();
    }
    Records records{.args = {.callbacks = Dx11Callbacks(host_.faults), .recordA = &a, .recordB = &b},
                    .table = {}};
    if (change) change(records);
    device->Open(create, records.args, records.table);
    return *device;
}

void Dx11Host::CloseDevice(Dx11Device& device) {
    const HostScope scope;
    device.Close();
    const std::scoped_lock lock(dxxHostsLock);
    std::erase_if(devices_, [&](const auto& each) { return each.get() == &device; });
}

void Dx11Host::CloseDevices() {
    while (!devices_.empty()) CloseDevice(*devices_.back());
}

Dx11Device* Dx11Host::FindDevice(HostHandle handle) {
    const std::shared_lock lock(dxxHostsLock);
    for (const Dx11Host* host : dxxHosts) {
        for (const auto& device : host->devices_) {
            if (device->Handle() == handle) return device.get();
        }
    }
    if (!dxxHosts.empty()) {
        dxxHosts.back()->host_.journal.Misuse("no device " + Describe(handle));
    } else {
        std::fprintf(stderr, "A callback without a host, for %s\n", Describe(handle).c_str());
    }
    return nullptr;
}

}  // namespace sim
