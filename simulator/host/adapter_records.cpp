#include "simulator/host/adapter_records.h"

#include "mmd/adapter_fields.h"
#include "simulator/gpu/gpu.h"

namespace sim {

namespace {

/// Writes the numbers of the GPU's engines, with one instance of each.
void PutEngines(mmd::HostAdapterRecordB& b, const Chip& chip) {
    using namespace mmd::adapter_b;
    for (size_t i = 0; i < chip.engines.size(); ++i) {
        kEngines[i].Put(b, chip.engines[i]);
        kEngineInstances[i].Put(b, {1, 1});
    }
}

/// Writes nine levels of engine and memory clocks, from 60% to 100% of the highest. Each level stands there
/// twice: for mains power and for battery.
void PutClockTable(mmd::HostAdapterRecordB& b, const Chip& chip, const Clocks& clocks) {
    // The first GPUs of family 141 have this table in units of 10 kHz, as the kernel-mode driver does; all
    // others in MHz.
    const uint32_t unitsPerMHz = chip.family == 141 && chip.revision < 20 ? 100 : 1;
    for (uint32_t level = 0; level < 9; ++level) {
        const uint32_t twentieths = 12 + level;
        for (uint32_t pair = 2 * level; pair < 2 * level + 2; ++pair) {
            mmd::adapter_b::kClockTable[pair].Put(b, {clocks.engine * unitsPerMHz * twentieths / 20,
                                                      clocks.memory * unitsPerMHz * twentieths / 20});
        }
    }
}

/// Writes which compute units are active, as a bit mask for each shader array. From family 141 on, these
/// fields are in other places of the record.
void PutUnits(mmd::HostAdapterRecordB& b, const Chip& chip) {
    using namespace mmd::adapter_b;
    constexpr uint32_t kFourUnits = 0xF;
    const bool isNewer = chip.family >= 141;
    const auto masks = isNewer ? kUnits141 : kUnits;
    for (uint32_t engine = 0; engine < chip.shaderEngines; ++engine) {
        for (uint32_t array = 0; array < chip.arraysPerEngine; ++array) {
            masks[2 * engine + array].Put(b, kFourUnits);
        }
    }
    if (isNewer) {
        kUnitFlags141.Put(b, kCountsShaders141);
        kShaderEngines141.Put(b, chip.shaderEngines);
        kShaderArrays141.Put(b, chip.arraysPerEngine);
    } else {
        kUnitFlags.Put(b, kHasNoTraceControl | kCountsShaders);
        kShaderEngines.Put(b, chip.shaderEngines);
        kShaderArrays.Put(b, chip.arraysPerEngine);
    }
}

}  // namespace

mmd::HostAdapterRecordA MakeAdapterRecordA(const HostDescription& description) {
    const Chip& chip = description.chip;
    using namespace mmd::adapter_a;
    mmd::HostAdapterRecordA a;
    kDeviceIds.Put(a, chip.deviceId);
    kFamily.Put(a, chip.family);
    kRevision.Put(a, chip.revision);
    kAddressingEngine.Put(a, chip.addressingEngine);
    kMemoryChannels.Put(a, description.memoryChannels);
    kMemoryBits.Put(a, description.memoryBusBits);
    kEngineMHz.Put(a, static_cast<uint16_t>(description.clocks.engine));
    kMemoryMHz.Put(a, static_cast<uint16_t>(description.clocks.memory));
    kProcessorCores.Put(a, 8);
    kRegistryPath.Put(a, kDeviceRegistryPath);
    kHostFlags.Put(a, description.syncObjects ? kHasSyncObjects : 0);
    return a;
}

mmd::HostAdapterRecordB MakeAdapterRecordB(const HostDescription& description) {
    using namespace mmd::adapter_b;
    mmd::HostAdapterRecordB b;
    PutEngines(b, description.chip);
    PutClockTable(b, description.chip, description.clocks);
    PutUnits(b, description.chip);
    kVisibleBytes.Put(b, description.visibleMemory);
    kHiddenBytes.Put(b, description.hiddenMemory);
    kTicksPerSecond.Put(b, static_cast<uint32_t>(GpuModel{}.clockHz));
    kPciRevision.Put(b, description.chip.pciRevision);
    kEngineFlags.Put(b, kHasJpegEngine);
    kHasUnderlay.Put(b, description.underlay);
    kOverlayFlags.Put(b, description.overlay ? kHasOverlays : 0);
    kPlatformYear.Put(b, 2019);
    kPlatformRelease.Put(b, 1);
    kDriverFolder.Put(b, description.machine.systemDirectory);
    kHasClockTable.Put(b, description.cachedClocks);
    kEncodeEngines.Put(b, 1);
    kPipes[0].Put(b, {3, 1, 1});
    kPipeCount.Put(b, 1);
    return b;
}

}  // namespace sim
