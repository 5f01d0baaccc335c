#include "module/adapter_hw_record.h"

#include <gtest/gtest.h>

#include "simulator/host/adapter_records.h"

namespace mmd {
namespace {

AdapterHwRecord RecordOf(const sim::HostDescription& description, EngineIdTable& engines) {
    return BuildHwRecord(sim::MakeAdapterRecordA(description), sim::MakeAdapterRecordB(description), engines);
}

TEST(AdapterHwRecord, ReadsUnitsWhereverTheFamilyHasThem) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip125, sim::kChip130, sim::kChip135,
                                  sim::kChip141, sim::kChip142, sim::kChip143, sim::kChip146}) {
        SCOPED_TRACE(chip.family);
        EngineIdTable engines;
        const AdapterHwRecord record = RecordOf({.chip = chip}, engines);
        EXPECT_EQ(record.familyId, chip.family);
        EXPECT_EQ(record.activeUnitCount, 16u);
        EXPECT_EQ(record.hwWord90, chip.shaderEngines);
        EXPECT_EQ(record.hwWord91, chip.arraysPerEngine);
        EXPECT_EQ(record.hwFlag429, chip.family >= 141);
    }
}

}  // namespace
}  // namespace mmd
