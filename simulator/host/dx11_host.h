#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "simulator/host/dx11_device.h"
#include "simulator/host/host.h"

namespace sim {

/// The Direct3D 11 side of the host.
class Dx11Host {
public:
    explicit Dx11Host(Host& host);
    Dx11Host(const Dx11Host&) = delete;
    Dx11Host& operator=(const Dx11Host&) = delete;
    ~Dx11Host();

    /// The records that a device is opened with, for a host of another age to change.
    struct Records {
        mmd::DxxDeviceArgs args;
        mmd::DxxFunctionTable table;
    };
    Dx11Device& OpenDevice(CreateDxxDevice create, const mmd::HostAdapterRecordA& a,
                           const mmd::HostAdapterRecordB& b,
                           const std::function<void(Records&)>& change = {});
    void CloseDevice(Dx11Device& device);
    void CloseDevices();

    /// The device of any host that has this name; null, and a misuse, when there is none.
    static Dx11Device* FindDevice(HostHandle handle);

private:
    Host& host_;
    std::vector<std::unique_ptr<Dx11Device>> devices_;
};

}  // namespace sim
