#pragma once

#include <dlfcn.h>
#include <stdexcept>

#include "mmd/dxx_interface.h"
#include "mmd/event_records.h"
#include "photo.h"
#include "simulator/host/outside_host.h"

inline void* Load(const char* path) {
    void* const library = dlopen(path, RTLD_NOW | RTLD_LOCAL);
    if (!library) throw std::runtime_error(dlerror());
    return library;
}

/// What the library can't see of the computer. A host tells it of each new device, and whenever it changes.
inline void Tell(const mmd::DxxFunctionTable& table) {
    using namespace mmd;
    const auto post = [&](HostEvent::Type type, const void* data) {
        const DxxEvent event{.event = type, .data = data};
        Check(table.PostEvent(table.device, &event, nullptr), "PostEvent");
    };
    const HostDisplaysEvent displays{.count = 1,
                                     .displays = {{{.refreshRate = 60, .width = 1920, .height = 1080}}}};
    post(HostEvent::Displays, &displays);
    // This host has a control panel of rows only, which the driver keeps.
    const HostVideoSettings choices{.size = 0};
    post(HostEvent::VideoSettings, &choices);
    const HostPowerEvent power{.told = HostPowerEvent::kSaving};  // the computer is not on battery
    post(HostEvent::Power, &power);
}

/// The device's entries.
inline const mmd::DxxFunctionTable& OpenDevice(sim::OutsideDx11Host& host, void* library) {
    const auto create = reinterpret_cast<decltype(&MmdDxxCreateDevice)>(dlsym(library, "MmdDxxCreateDevice"));
    const mmd::DxxFunctionTable* const table = host.OpenDevice(create);
    if (!table) throw std::runtime_error("the library refuses the GPU");
    Tell(*table);
    return *table;
}
