#include "module/adapter_core.h"

#include <gtest/gtest.h>
#include <thread>

#include "gpu/chip_quirks.h"
#include "mmd/adapter_fields.h"
#include "module/adapter_info.h"
#include "platform/process.h"
#include "services/settings.h"
#include "simulator/host/testbed.h"
#include "support/failing_heap.h"

namespace mmd::adapter_core_test {
namespace {

using sim::Testbed;

TEST(GpuAdapter, OpensAndClosesRepeatedlyOnEachGpuFamily) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        Testbed bed({.chip = chip});
        for (int i = 0; i < 30; ++i) {
            AdapterCore* adapter = bed.OpenAdapter();
            ASSERT_TRUE(adapter) << chip.family;
            EXPECT_EQ(adapter->Info().GetFamilyId(), chip.family);
            bed.CloseAdapter(adapter);
        }
    }
}

/// All adapters of a process share the levels of the debug log, which this setting changes.
TEST(GpuAdapter, OpensOnSeveralThreadsAtOnce) {
    Testbed bed({.settings = {{"DebugLogLevels", "01"}}});
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&bed] {
            for (int round = 0; round < 50; ++round) {
                AdapterCore* adapter = bed.OpenAdapter();
                ASSERT_TRUE(adapter);
                bed.CloseAdapter(adapter);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
}

TEST(GpuAdapter, RefusesUnknownGpusAndInvalidHostRecords) {
    struct Case {
        const char* what;
        void (*spoil)(Testbed& bed);
    };
    const Case cases[] = {
        {"unknown GPU family", [](Testbed& bed) { adapter_a::kFamily.Put(bed.recordA, 115); }},
        {"unknown GPU revision", [](Testbed& bed) { adapter_a::kRevision.Put(bed.recordA, 255); }},
        {"wrong registry path", [](Testbed& bed) { adapter_a::kRegistryPath.Put(bed.recordA, "\\VIDEO"); }},
        {"too many display pipes", [](Testbed& bed) { adapter_b::kPipeCount.Put(bed.recordB, 5); }},
    };
    for (const Case& spoiled : cases) {
        Testbed bed({.chip = sim::kChip143});
        spoiled.spoil(bed);
        EXPECT_FALSE(bed.OpenAdapter()) << spoiled.what;
        // The next adapter opens with correct records.
        bed.recordA = Testbed({.chip = sim::kChip143}).recordA;
        bed.recordB = Testbed({.chip = sim::kChip143}).recordB;
        EXPECT_TRUE(bed.OpenAdapter()) << spoiled.what;
    }
}

TEST(GpuAdapter, SurvivesEachFailingAllocation) {
    Testbed bed({.settings = {{"Denoise", "5"}}});  // any value, which the adapter must have read
    const void* records[] = {nullptr, &bed.recordB};
    size_t refused = 0;
    bool failed = true;
    // Each allocation fails once, until there are no more.
    for (size_t nth = 1; failed; ++nth) {
        AdapterCore* adapter = nullptr;
        {
            const FailingHeap heap(nth);
            adapter = bed.Entries().OpenAdapter(nullptr, &bed.recordA, records);
            failed = heap.HasFailed();
        }
        if (!adapter) {
            ++refused;
            continue;
        }
        // The adapter works without background services and the process's name, but not without its settings.
        EXPECT_EQ(adapter->GetSettings().GetValue(Setting::Denoise), 5u) << nth;
        EXPECT_EQ(adapter->Info().GetProcessId(), platform::CurrentProcess().id) << nth;
        bed.Entries().CloseAdapter(adapter);
    }
    // Without many refusals, the loop would have tested little.
    EXPECT_GT(refused, 10u);
    EXPECT_TRUE(bed.OpenAdapter());
}

TEST(GpuAdapter, ForgetsTheListOfEnginesWhenTheLibraryIsUnloaded) {
    for (int attach = 0; attach < 2; ++attach) {
        Testbed bed;
        // The process learns from the first adapter which engine decodes, so only the second one has it.
        EXPECT_FALSE(bed.OpenAdapter()->Info().HasEngine(EngineKind::Decode));
        EXPECT_TRUE(bed.OpenAdapter()->Info().HasEngine(EngineKind::Decode));
    }
}

TEST(GpuAdapter, ReturnsTheClocksOfTheHostsTable) {
    Testbed bed;
    // Each entry of the table has an engine clock and a memory clock.
    adapter_b::kClockTable[0].Put(bed.recordB, {111, 222});
    adapter_b::kClockTable[17].Put(bed.recordB, {0, 333});  // the last entry
    AdapterCore* adapter = bed.OpenAdapter();
    ASSERT_TRUE(adapter);
    EXPECT_EQ(adapter->CachedClocks(0), std::pair(111u, 222u));
    EXPECT_EQ(adapter->CachedClocks(17).second, 333u);
}

}  // namespace
}  // namespace mmd::adapter_core_test
