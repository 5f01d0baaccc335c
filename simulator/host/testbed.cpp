#include "simulator/host/testbed.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "module/library_entry.h"
#include "simulator/host/dx9_host.h"

namespace sim {
namespace {

mmd::platform::Machine MachineOf(HostDescription& description) {
    mmd::platform::Machine machine = std::move(description.machine);
    for (const auto& [name, value] : description.settings) machine.SetText(kSettingsKey, name, value);
    machine.displays.clear();
    for (const mmd::platform::DisplayMode& mode : description.displays) {
        const auto source = static_cast<uint32_t>(machine.displays.size());
        machine.displays.push_back({.name = "\\\\.\\DISPLAY" + std::to_string(source + 1),
                                    .attached = true,
                                    .source = source,
                                    .current = mode,
                                    .modes = {mode}});
    }
    return machine;
}

[[noreturn]] void Abort(const std::string& problem) {
    std::fprintf(stderr, "%s\n", problem.c_str());
    std::abort();
}

}  // namespace

Testbed::Testbed(HostDescription description)
    : recordA(MakeAdapterRecordA(description)),
      recordB(MakeAdapterRecordB(description)),
      onProblem(Abort),
      machine_(MachineOf(description)),
      callbacks_(HostCallbackRecord(journal)) {
    mmd::ProcessAttach();
    entries_.size = sizeof(entries_);
    mmdllInitUMDFuncs(&callbacks_, &entries_);
}

Testbed::~Testbed() {
    while (!adapters_.empty()) CloseAdapter(adapters_.back());
    mmd::ProcessDetach();
    for (const std::string& misuse : journal.misuses) onProblem(misuse);
}

mmd::AdapterCore* Testbed::OpenAdapter() {
    const void* records[] = {nullptr, &recordB};
    mmd::AdapterCore* adapter = entries_.OpenAdapter(nullptr, &recordA, records);
    if (adapter) {
        const std::scoped_lock lock(adaptersLock_);
        adapters_.push_back(adapter);
    }
    return adapter;
}

void Testbed::CloseAdapter(mmd::AdapterCore* adapter) {
    {
        const std::scoped_lock lock(adaptersLock_);
        std::erase(adapters_, adapter);
    }
    entries_.CloseAdapter(adapter);
}

}  // namespace sim
