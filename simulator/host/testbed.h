#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "mmd/host_interface.h"
#include "platform/machine.h"
#include "simulator/host/adapter_records.h"
#include "simulator/host/description.h"
#include "simulator/host/dx11_host.h"
#include "simulator/host/dx9_device.h"
#include "simulator/host/dx9_host.h"
#include "simulator/host/host.h"

namespace sim {

/// A simulated computer for tests: operating system, host driver and GPU, and the library that the test
/// program is linked with. The constructor loads the library, as a host would.
class Testbed : public Host {
public:
    Testbed();
    explicit Testbed(HostDescription description);
    Testbed(const Testbed&) = delete;
    Testbed& operator=(const Testbed&) = delete;
    /// Closes devices and adapters, detaches the library, and reports everything that it did wrong or didn't
    /// release.
    ~Testbed();

    /// Returns null if the library refuses. May be called on several threads.
    mmd::AdapterCore* OpenAdapter();
    void CloseAdapter(mmd::AdapterCore* adapter);

    /// Opens a device on the first adapter, which is opened if there is none.
    Dx9Device& OpenDx9();
    void CloseDx9(Dx9Device& device) { dx9_.CloseDevice(device); }

    /// Opens a Direct3D 11 device, which has an adapter of its own. `change` may edit the records that the
    /// host passes.
    Dx11Device& OpenDx11(const std::function<void(Dx11Host::Records&)>& change = {});
    void CloseDx11(Dx11Device& device) { dx11_.CloseDevice(device); }

    /// The records that describe the GPU when an adapter or a Direct3D 11 device is opened. Tests may change
    /// them.
    mmd::HostAdapterRecordA recordA;
    mmd::HostAdapterRecordB recordB;
    /// Called by the destructor for each misuse, each fault of the GPU, and each thing that wasn't released.
    std::function<void(const std::string&)> onProblem = reportProblem;
    /// Initial value of `onProblem`: prints the problem and aborts, unless the test program sets another
    /// function.
    static void (*reportProblem)(const std::string& problem);

    const mmd::MmdllEntryTable& Entries() const { return dx9_.Entries(); }
    mmd::platform::Machine& Machine() { return *machine_.operator->(); }
    /// The operating system reports that a power setting has changed. Returns when the library has handled
    /// it.
    void ChangePower(const mmd::Guid& setting, std::vector<std::byte> data) {
        machine_.ChangePower(setting, std::move(data));
    }

    /// Changes the displays of the computer. The library only learns of it by an event, which the test has to
    /// send.
    void ConnectDisplays(const std::vector<mmd::platform::DisplayMode>& modes,
                         const std::vector<uint32_t>& turns = {});

private:
    mmd::platform::ScopedMachine machine_;
    Dx9Host dx9_;
    Dx11Host dx11_;
    std::mutex adaptersLock_;
    std::vector<mmd::AdapterCore*> adapters_;
};

}  // namespace sim
