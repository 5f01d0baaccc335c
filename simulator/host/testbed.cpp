/*
 * Assembles a simulated computer, attaches the library to it and takes both down again. The
 * constructor prepares the GPU records and the machine, then fetches the library's entry points,
 * through which adapters are opened and closed. Adapters are tracked in a list under a lock, so
 * that the destructor can close those that a test left open.
 */
#include "simulator/host/testbed.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "module/library_entry.h"
#include "platform/callback_thread.h"
#include "simulator/host/dx9_host.h"

namespace sim {
namespace {

/// Gives the operating system these displays, each with a single mode.
void Connect(mmd::platform::Machine& machine, const std::vector<mmd::platform::DisplayMode>& modes) {
    machine.displays.clear();
    for (const mmd::platform::DisplayMode& mode : modes) {
        // Numbers sources from 0 but names from 1: the first display is source 0 and `DISPLAY1`.
        const auto source = static_cast<uint32_t>(machine.displays.size());
        machine.displays.push_back({.name = "\\\\.\\DISPLAY" + std::to_string(source + 1),
                                    .attached = true,
                                    .source = source,
                                    .current = mode,
                                    .modes = {mode}});
    }
}

mmd::platform::Machine MachineOf(HostDescription& description) {
    // Empties `description.machine`, so whatever needs it has to read it earlier; the settings and
    // displays stay in place.
    mmd::platform::Machine machine = std::move(description.machine);
    for (const auto& [name, value] : description.settings) machine.SetText(kSettingsKey, name, value);
    Connect(machine, description.displays);
    return machine;
}

/// The operating system reports the power state to a new adapter on a thread of its own. Waits for that, so
/// that tests begin in a known state.
void AwaitPowerNotices() { mmd::platform::powerThread.Settle(); }

void Abort(const std::string& problem) {
    std::fprintf(stderr, "%s\n", problem.c_str());
    std::abort();
}

}  // namespace

void (*Testbed::reportProblem)(const std::string&) = Abort;

Testbed::Testbed() : Testbed(HostDescription{}) {}

// Members are initialised in the order of their declaration, so both records are made before
// `MachineOf` moves the machine out of `description`.
Testbed::Testbed(HostDescription description)
    : Host(description),
      recordA(MakeAdapterRecordA(description)),
      recordB(MakeAdapterRecordB(description)),
      machine_(MachineOf(description)),
      dx9_(*this),
      dx11_(*this) {
    mmd::ProcessAttach();
    mmd::MmdllHostRecord callbacks = dx9_.Callbacks();
    mmd::MmdllEntryTable entries;
    // Set before the call, so that the library can see how large the table is.
    entries.size = sizeof(entries);
    mmdllInitUMDFuncs(&callbacks, &entries);
    dx9_.SetEntries(entries);
}

void Testbed::ConnectDisplays(const std::vector<mmd::platform::DisplayMode>& modes,
                              const std::vector<uint32_t>& turns) {
    Connect(Machine(), modes);
    driver.SetDisplays(modes, turns);
}

Testbed::~Testbed() {
    // Devices go before adapters, since Direct3D 9 devices are opened on them. Problems are
    // collected last, when detaching has had its chance to release things.
    dx11_.CloseDevices();
    dx9_.CloseDevices();
    while (!adapters_.empty()) CloseAdapter(adapters_.back());
    mmd::ProcessDetach();
    for (const std::string& problem : Problems()) onProblem(problem);
}

mmd::AdapterCore* Testbed::OpenAdapter() {
    const void* records[] = {nullptr, &recordB};
    mmd::AdapterCore* adapter = Entries().OpenAdapter(nullptr, &recordA, records);
    if (adapter) {
        AwaitPowerNotices();
        // Locked only after the library call and the wait, so threads can open adapters at the
        // same time.
        const std::scoped_lock lock(adaptersLock_);
        adapters_.push_back(adapter);
    }
    return adapter;
}

void Testbed::CloseAdapter(mmd::AdapterCore* adapter) {
    {
        // The lock ends with this block, before the library is called.
        const std::scoped_lock lock(adaptersLock_);
        std::erase(adapters_, adapter);
    }
    Entries().CloseAdapter(adapter);
}

Dx9Device& Testbed::OpenDx9() {
    return dx9_.OpenDevice(adapters_.empty() ? OpenAdapter() : adapters_.front());
}

Dx11Device& Testbed::OpenDx11(const std::function<void(Dx11Host::Records&)>& change) {
    Dx11Device& device = dx11_.OpenDevice(MmdDxxCreateDevice, recordA, recordB, change);
    // The device brings an adapter of its own, which gets power notices too.
    AwaitPowerNotices();
    return device;
}

}  // namespace sim
