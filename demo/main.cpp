// What ./run shows: a simulated host that loads the library and puts it to work.

#include <cstdio>
#include <cstdlib>

#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "simulator/host/dx9_host.h"
#include "simulator/host/loaded_library.h"
#include "simulator/host/testbed.h"

namespace {

constexpr sim::Chip kChips[] = {sim::kChip110, sim::kChip120, sim::kChip125, sim::kChip130, sim::kChip135,
                                sim::kChip141, sim::kChip142, sim::kChip143, sim::kChip146};

/// Opens an adapter of each GPU family through the shared library, as a display driver would.
bool OpenThroughLibrary(const char* path) {
    const sim::LoadedLibrary library(path);
    if (!library) {
        std::fprintf(stderr, "%s\n", library.Error().c_str());
        return false;
    }
    std::printf("Loaded %s\n", path);
    sim::Host host({});
    const sim::Dx9Host dx9(host);
    mmd::MmdllHostRecord callbacks = dx9.Callbacks();
    const mmd::MmdllEntryTable entries = library.TakeEntries(callbacks);
    for (const sim::Chip& chip : kChips) {
        const sim::HostDescription description{.chip = chip};
        const mmd::HostAdapterRecordA a = sim::MakeAdapterRecordA(description);
        const mmd::HostAdapterRecordB b = sim::MakeAdapterRecordB(description);
        const void* records[] = {nullptr, &b};
        mmd::AdapterCore* adapter = entries.OpenAdapter(nullptr, &a, records);
        if (!adapter) {
            std::fprintf(stderr, "The library refused an adapter of family %u\n", chip.family);
            return false;
        }
        entries.CloseAdapter(adapter);
    }
    std::printf("Opened and closed an adapter of each GPU family\n\n");
    return true;
}

void PrintAdapters() {
    std::printf("family  revision  device  memory    units  bus      clocks (engine, memory)  JPEG engine\n");
    for (const sim::Chip& chip : kChips) {
        sim::Testbed bed({.chip = chip});
        const mmd::AdapterCore* adapter = bed.OpenAdapter();
        const mmd::AdapterInfo& info = adapter->Info();
        const auto [engineClock, memoryClock] = adapter->CachedClocks(0);
        std::printf("%-6u  %-8u  0x%04X  %4llu MiB  %-5u  %u bits  %4u MHz, %4u MHz       %s\n",
                    info.GetFamilyId(), info.GetRevisionId(), info.GetDeviceIdLow(),
                    static_cast<unsigned long long>(info.GetMemorySize() >> 20), info.GetActiveUnitCount(),
                    info.GetHwWord8(), engineClock / 100, memoryClock / 100,
                    info.GetHwFlag380() ? "yes" : "no");
    }
}

}  // namespace

int main() {
    if (!OpenThroughLibrary(MMD_LIBRARY)) return EXIT_FAILURE;
    PrintAdapters();
    return EXIT_SUCCESS;
}
