#pragma once

#include <dlfcn.h>
#include <stdexcept>

#include "mmd/dxx_interface.h"
#include "mmd/event_records.h"
#include "photo.h"
#include "simulator/host/outside_host.h"

/// Loads the shared library at `path`; throws if the system can't.
inline void* Load(const char* path) {
    void* const library = dlopen(path, RTLD_NOW | RTLD_LOCAL);
    if (!library) throw std::runtime_error(dlerror());
    return library;
}

/// Reports to the device behind `table` what the library can't find out itself: the displays, the user's
/// choices and the power supply. A host does this for each new device, and again whenever one of them
/// changes.
inline void Tell(const mmd::DxxFunctionTable& table) {
    using namespace mmd;
    const auto post = [&](HostEvent::Type type, const void* data) {
        const DxxEvent event{.event = type, .data = data};
        Check(table.PostEvent(table.device, &event, nullptr), "PostEvent");
    };
    const HostDisplaysEvent displays{.count = 1,
                                     .displays = {{{.refreshRate = 60, .width = 1920, .height = 1080}}}};
    post(HostEvent::Displays, &displays);
    // Size 0: this host has no video settings of its own. Those of the control panel are kept by the
    // kernel-mode driver, which the library asks.
    const HostVideoSettings choices{.size = 0};
    post(HostEvent::VideoSettings, &choices);
    const HostPowerEvent power{.told = HostPowerEvent::kSaving};  // `saving` is 0: don't save power
    post(HostEvent::Power, &power);
}

/// Creates a device of the library `library` for `host`, reports the computer's state to it, and returns the
/// table of its entries. Throws if the library doesn't support the GPU.
inline const mmd::DxxFunctionTable& OpenDevice(sim::OutsideDx11Host& host, void* library) {
    const auto create = reinterpret_cast<decltype(&MmdDxxCreateDevice)>(dlsym(library, "MmdDxxCreateDevice"));
    const mmd::DxxFunctionTable* const table = host.OpenDevice(create);
    if (!table) throw std::runtime_error("the library refuses the GPU");
    Tell(*table);
    return *table;
}
