#include "simulator/host/adapter_records.h"

#include <cstring>
#include <string_view>

#include "simulator/gpu/gpu.h"

namespace sim {
namespace {

/// A text that doesn't fit leaves the field empty.
template <typename Record>
void PutText(Record& record, size_t offset, size_t capacity, std::string_view text) {
    if (text.size() < capacity) std::memcpy(record.bytes.data() + offset, text.data(), text.size());
}

void PutEngines(mmd::HostAdapterRecordB& b, const Chip& chip) {
    for (size_t i = 0; i < chip.engines.size(); ++i) {
        b.Put(0x89C + i, chip.engines[i]);
        b.Put(0x318C + 8 * i, uint32_t{1});
        b.Put(0x318C + 8 * i + 4, uint32_t{1});
    }
}

/// Nine rising levels, each given twice: for mains power and for battery.
void PutClockTable(mmd::HostAdapterRecordB& b, const Chip& chip, const Clocks& clocks) {
    // The first chips of this family have the table in the driver's units of 10 kHz, all others in MHz.
    const uint32_t unitsPerMHz = chip.family == 141 && chip.revision < 20 ? 100 : 1;
    for (uint32_t level = 0; level < 9; ++level) {
        const uint32_t twentieths = 12 + level;
        for (uint32_t pair = 2 * level; pair < 2 * level + 2; ++pair) {
            b.Put(0xA50 + 8 * pair, clocks.engine * unitsPerMHz * twentieths / 20);
            b.Put(0xA50 + 8 * pair + 4, clocks.memory * unitsPerMHz * twentieths / 20);
        }
    }
}

/// The units stand at different places from family 141 on, and the old places mean other things there.
void PutUnits(mmd::HostAdapterRecordB& b, const Chip& chip) {
    const bool newer = chip.family >= 141;
    const size_t masks = newer ? 0xC20 : 0xCA8;
    for (uint32_t engine = 0; engine < chip.shaderEngines; ++engine) {
        for (uint32_t array = 0; array < chip.arraysPerEngine; ++array) {
            b.Put(masks + 4 * (2 * engine + array), (1u << chip.unitsPerArray) - 1);
        }
    }
    b.Put(newer ? 0xC44 : 0xD2C, uint32_t{3});
    b.Put(newer ? 0xC60 : 0xD48, chip.shaderEngines);
    b.Put(newer ? 0xC68 : 0xD50, chip.arraysPerEngine);
}

}  // namespace

mmd::HostAdapterRecordA MakeAdapterRecordA(const HostDescription& description) {
    const Chip& chip = description.chip;
    mmd::HostAdapterRecordA a;
    a.Put(0x2C, chip.deviceId);
    a.Put(0x30, chip.family);
    a.Put(0x34, chip.revision);
    a.Put(0x38, chip.subsystemIds);
    a.Put(0x3C, chip.addressingEngine);
    a.Put(0x40, description.memoryChannels);
    a.Put(0x58, description.memoryBusBits);
    a.Put(0x5C, static_cast<uint16_t>(description.clocks.engine));
    a.Put(0x5E, static_cast<uint16_t>(description.clocks.memory));
    a.Put(0xE0, uint32_t{8});
    PutText(a, 0xE8, 256, kDeviceRegistryPath);
    a.Put(0x1F4, description.syncObjects ? 0x80u : 0u);
    return a;
}

mmd::HostAdapterRecordB MakeAdapterRecordB(const HostDescription& description) {
    mmd::HostAdapterRecordB b;
    PutEngines(b, description.chip);
    PutClockTable(b, description.chip, description.clocks);
    PutUnits(b, description.chip);
    b.Put(0xA14, description.visibleMemory);
    b.Put(0xA1C, description.hiddenMemory);
    b.Put(0xA24, static_cast<uint32_t>(GpuModel{}.clockHz));
    b.Put(0xA40, description.chip.pciRevision);
    b.Put(0x2E00, uint32_t{1} << 6);
    b.Put(0x2E04, uint32_t{description.underlay});
    b.Put(0x3030, uint32_t{description.overlay});
    b.Put(0x30A8, uint32_t{2019});
    b.Put(0x30AC, uint32_t{1});
    PutText(b, 0x3128, 100, description.machine.systemDirectory);
    b.Put(0x35D0, uint32_t{description.cachedClocks});
    b.Put(0x364C, uint32_t{1});
    constexpr uint32_t kPipe[] = {3, 1, 1, 0};
    for (size_t i = 0; i < std::size(kPipe); ++i) b.Put(0x366C + 4 * i, kPipe[i]);
    b.Put(0x36EC, uint32_t{1});
    return b;
}

}  // namespace sim
