#pragma once

#include <memory>
#include <vector>

#include "mmd/host_interface.h"
#include "simulator/host/dx9_device.h"
#include "simulator/host/host.h"

namespace sim {

/// The Direct3D 9 side of the host: the callbacks that the library gets, and the devices.
class Dx9Host {
public:
    explicit Dx9Host(Host& host);
    Dx9Host(const Dx9Host&) = delete;
    Dx9Host& operator=(const Dx9Host&) = delete;
    ~Dx9Host();

    /// To hand to the library, whose entries come back to `SetEntries`.
    mmd::MmdllHostRecord Callbacks() const;
    void SetEntries(const mmd::MmdllEntryTable& entries) { entries_ = entries; }
    const mmd::MmdllEntryTable& Entries() const { return entries_; }

    Dx9Device& OpenDevice(mmd::AdapterCore* adapter);
    void CloseDevice(Dx9Device& device);
    void CloseDevices();

    /// The device of any host that has this name; null, and a misuse, when there is none.
    static Dx9Device* FindDevice(HostHandle handle);

private:
    Host& host_;
    mmd::MmdllEntryTable entries_;
    std::vector<std::unique_ptr<Dx9Device>> devices_;
};

}  // namespace sim
