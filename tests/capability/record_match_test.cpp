#include "capability/engine/record_match.h"

#include <gtest/gtest.h>

#include "model_facts.h"

namespace mmd::record_match_test {
namespace {

/// A requirement of a record.
struct Need {
    uint32_t ModePart::*word;  ///< its field in the record
    uint32_t most;             ///< the highest value that the GPU still meets
};

TEST(CapabilityRecords, MatchOnlyGpusThatMeetTheirRequirements) {
    const GpuFacts gpu = PlainGpu(130, 20);
    // Whether the GPU meets a record with only this requirement.
    const auto matches = [&](const Need& need, uint32_t value) {
        CapabilityRecord record;
        record.mode.classId = gpu.capabilityClass;
        record.mode.*need.word = value;
        const RecordMatch match(std::span(&record, 1), gpu);
        return match.IsForHardware(record) && match.HasMemoryWidth(record) && match.HasClocks(record);
    };
    // The GPU has 800, 1200 and 600 MHz, 2048 MiB of memory, a bus of 128 bits, and 8 units. A record may
    // require clocks that are higher by a fortieth.
    for (const Need& need : {Need{&ModePart::engineClockMHz, 820},
                             {&ModePart::memoryClockMHz, 1230},
                             {&ModePart::thirdClockMHz, 615},
                             {&ModePart::fourthClockMHz, 615},
                             {&ModePart::minMemoryMB, 2048},
                             {&ModePart::minMemoryWidth, 128},
                             {&ModePart::minComputeUnits, 8}}) {
        EXPECT_TRUE(matches(need, need.most)) << need.most;
        EXPECT_FALSE(matches(need, need.most + 1)) << need.most;
        EXPECT_TRUE(matches(need, kCapabilityAny)) << need.most;
    }
    constexpr uint32_t kDdr2 = 1, kGddr5 = 32;  // the GPU has GDDR5
    EXPECT_TRUE(matches({&ModePart::memoryTypeMask, 0}, kGddr5 | kDdr2));
    EXPECT_FALSE(matches({&ModePart::memoryTypeMask, 0}, kDdr2));
}

/// If a table has records for this very GPU, the general ones are meant for others.
TEST(CapabilityRecords, ForAGpusDeviceIdReplaceGeneralOnes) {
    // The first record is for any device, the second one for another. Only then the third is set to this
    // device.
    GpuFacts gpu = PlainGpu(130, 20);
    gpu.deviceId = 7;
    std::vector<CapabilityRecord> table(3);
    table[1].mode.deviceId = 8;
    EXPECT_TRUE(RecordMatch(table, gpu).IsForHardware(table[0]));
    EXPECT_FALSE(RecordMatch(table, gpu).IsForHardware(table[1]));
    table[2].mode.deviceId = 7;
    EXPECT_FALSE(RecordMatch(table, gpu).IsForHardware(table[0]));
    EXPECT_TRUE(RecordMatch(table, gpu).IsForHardware(table[2]));
}

}  // namespace
}  // namespace mmd::record_match_test
