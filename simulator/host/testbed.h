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

/// A whole computer around the library: the machine's settings and displays, the loader, the host and the
/// GPU. The library is the one that the program is linked with.
class Testbed : public Host {
public:
    Testbed();
    explicit Testbed(HostDescription description);
    Testbed(const Testbed&) = delete;
    Testbed& operator=(const Testbed&) = delete;
    /// Closes what is open, detaches the library and reports what it left behind or did wrong.
    ~Testbed();

    /// Null when the library refuses. May be called on several threads.
    mmd::AdapterCore* OpenAdapter();
    void CloseAdapter(mmd::AdapterCore* adapter);

    /// A device on the adapter that was opened first, which is opened if there is none.
    Dx9Device& OpenDx9();
    void CloseDx9(Dx9Device& device) { dx9_.CloseDevice(device); }

    /// A Direct3D 11 device with an adapter of its own. `change` may make the host an older or a newer one.
    Dx11Device& OpenDx11(const std::function<void(Dx11Host::Records&)>& change = {});
    void CloseDx11(Dx11Device& device) { dx11_.CloseDevice(device); }

    /// What the host hands over at the next open; a test may patch them.
    mmd::HostAdapterRecordA recordA;
    mmd::HostAdapterRecordB recordB;
    /// Hears of each misuse, each fault of the GPU and each thing left behind.
    std::function<void(const std::string&)> onProblem = reportProblem;
    /// What a test bed starts with: a message and an abort, unless the program knows better.
    static void (*reportProblem)(const std::string& problem);

    const mmd::MmdllEntryTable& Entries() const { return dx9_.Entries(); }
    mmd::platform::Machine& Machine() { return *machine_.operator->(); }
    /// The system reports a power setting. Returns when the library has heard of it.
    void ChangePower(const mmd::Guid& setting, std::vector<std::byte> data) {
        machine_.ChangePower(setting, std::move(data));
    }

    /// The computer has these displays from now on. The host has yet to tell the library.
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
