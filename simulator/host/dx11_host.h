#pragma once

#include <functional>

#include "simulator/host/device_list.h"
#include "simulator/host/dx11_device.h"

namespace sim {

/// The Direct3D 11 half of the host driver: it opens devices, each with an adapter of its own.
class Dx11Host : public DeviceList<Dx11Device> {
public:
    using DeviceList::DeviceList;
    ~Dx11Host() { CloseDevices(); }

    /// The records that a device is opened with. `OpenDevice` lets `change` edit them, for tests with older
    /// or newer hosts.
    struct Records {
        mmd::DxxDeviceArgs args;
        mmd::DxxFunctionTable table;
    };
    Dx11Device& OpenDevice(CreateDxxDevice create, const mmd::HostAdapterRecordA& a,
                           const mmd::HostAdapterRecordB& b,
                           const std::function<void(Records&)>& change = {});
};

}  // namespace sim
