#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "mmd/host_interface.h"
#include "platform/machine.h"
#include "simulator/host/adapter_records.h"
#include "simulator/host/description.h"
#include "simulator/host/journal.h"

namespace sim {

/// A whole computer around the library: the machine's settings and displays, the loader and the host. The
/// library is the one that the program is linked with.
class Testbed {
public:
    explicit Testbed(HostDescription description = {});
    Testbed(const Testbed&) = delete;
    Testbed& operator=(const Testbed&) = delete;
    /// Closes what is open, detaches the library and reports what it left behind or did wrong.
    ~Testbed();

    /// Null when the library refuses. May be called on several threads.
    mmd::AdapterCore* OpenAdapter();
    void CloseAdapter(mmd::AdapterCore* adapter);

    /// What the host hands over at the next open; a test may patch them.
    mmd::HostAdapterRecordA recordA;
    mmd::HostAdapterRecordB recordB;
    Journal journal;
    /// Hears of each misuse and each thing left behind. By default: a message and an abort.
    std::function<void(const std::string&)> onProblem;

    const mmd::MmdllEntryTable& Entries() const { return entries_; }
    mmd::platform::Machine& Machine() { return *machine_.operator->(); }

private:
    mmd::platform::ScopedMachine machine_;
    mmd::MmdllHostRecord callbacks_;
    mmd::MmdllEntryTable entries_;
    std::mutex adaptersLock_;
    std::vector<mmd::AdapterCore*> adapters_;
};

}  // namespace sim
