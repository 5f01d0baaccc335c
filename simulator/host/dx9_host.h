#pragma once

#include "mmd/host_interface.h"
#include "simulator/host/device_list.h"
#include "simulator/host/dx9_device.h"

namespace sim {

/// The Direct3D 9 half of the host driver: it passes its callbacks to the library, takes the library's
/// entries, and opens devices on adapters.
class Dx9Host : public DeviceList<Dx9Device> {
public:
    using DeviceList::DeviceList;
    ~Dx9Host() { CloseDevices(); }

    /// The callbacks to pass to the library. Pass the entries that it returns to `SetEntries`.
    mmd::MmdllHostRecord Callbacks() const;
    void SetEntries(const mmd::MmdllEntryTable& entries) { entries_ = entries; }
    const mmd::MmdllEntryTable& Entries() const { return entries_; }

    Dx9Device& OpenDevice(mmd::AdapterCore* adapter);

private:
    mmd::MmdllEntryTable entries_;
};

}  // namespace sim
