/*
 * Prints a table with one row for each GPU family. It loads the library from its file and, for
 * each chip, opens and closes an adapter through the entry table. The figures themselves are read
 * from a testbed with the same description. A failure throws, so the table may end early.
 */
#include "adapter_facts.h"

#include <cstdio>
#include <stdexcept>

#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "simulator/host/adapter_records.h"
#include "simulator/host/dx9_host.h"
#include "simulator/host/loaded_library.h"
#include "simulator/host/testbed.h"

namespace {

// Shows only that the library accepts the adapter. Both records are locals that live until it is
// closed again.
void OpenAndClose(const mmd::MmdllEntryTable& entries, const sim::HostDescription& description) {
    const mmd::HostAdapterRecordA a = sim::MakeAdapterRecordA(description);
    const mmd::HostAdapterRecordB b = sim::MakeAdapterRecordB(description);
    const void* records[] = {nullptr, &b};
    mmd::AdapterCore* adapter = entries.OpenAdapter(nullptr, &a, records);
    if (!adapter) throw std::runtime_error("the library refuses an adapter");
    entries.CloseAdapter(adapter);
}

}  // namespace

void PrintAdapterFacts(const char* library) {
    const sim::LoadedLibrary loaded(library);
    if (!loaded) throw std::runtime_error(loaded.Error());
    // This host only supplies the callbacks; the chip is described by the records passed to
    // OpenAdapter.
    sim::Host host{sim::HostDescription{}};
    sim::Dx9Host dx9{host};
    mmd::MmdllHostRecord callbacks = dx9.Callbacks();
    const mmd::MmdllEntryTable entries = loaded.TakeEntries(callbacks);

    std::printf("  family  revision  device  memory    bus       units  engine    memory    JPEG engine\n");
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        const sim::HostDescription description{.chip = chip};
        OpenAndClose(entries, description);

        // The host has no way to ask for the facts, so they come from the library that this program has
        // inside.
        sim::Testbed bed(description);
        // A reference into the testbed's adapter, so `bed` has to live until the row is printed.
        const mmd::AdapterInfo& info = bed.OpenAdapter()->Info();
        mmd::EngineClocks clocks;
        info.QueryClocksDirect(nullptr, clocks);
        // The shift turns bytes into MiB: 1073741824 >> 20 is 1024.
        std::printf("  %-6u  %-8u  0x%04X  %4llu MiB  %u bits  %-5u  %u MHz  %u MHz  %s\n",
                    info.GetFamilyId(), info.GetRevisionId(), info.GetDeviceIdLow(),
                    static_cast<unsigned long long>(info.GetMemorySize() >> 20), info.GetHwWord8(),
                    info.GetActiveUnitCount(), clocks.engine, clocks.memory,
                    info.GetHwFlag380() ? "yes" : "no");
    }
}
