#include "decode/decode_stats_writer.h"

#include <filesystem>
#include <gtest/gtest.h>

#include "platform/machine.h"
#include "platform/process.h"

namespace mmd::decode_stats_writer_test {
namespace {

namespace fs = std::filesystem;

TEST(DecodeStatsWriter, WritesRecordsToItsFileInBatches) {
    const std::string folder =
        testing::TempDir() + "stats_test_" + std::to_string(platform::CurrentProcess().id);
    fs::create_directories(folder);
    {
        platform::ScopedMachine machine({});
        machine->temporaryDirectory = folder;
        const std::string path = folder + "/WimStats.0000ABCD.bin";
        // Sizes of the file's header and of a picture's record in bytes, and the number of records in a
        // batch.
        constexpr size_t kHeader = 32, kRecord = 152, kBatch = 21'600;
        constexpr Ticket first{1}, second{2};  // decode targets
        {
            DecodeStatsWriter writer(0xABCD);
            writer.Complete(first, {});  // without a picture that has begun, this writes nothing
            for (uint32_t i = 0; i < kBatch; ++i) {
                EXPECT_EQ(fs::file_size(path), kHeader);
                writer.Begin(first, {.number = i});
                writer.Complete(first, {});
            }
            EXPECT_EQ(fs::file_size(path), kHeader + kBatch * kRecord);
            // Begin two pictures of one target and one of the other. The third completion of the first target
            // has no picture, so that three records follow.
            for (const Ticket target : {first, second, first}) writer.Begin(target, {});
            for (const Ticket target : {first, first, first, second}) writer.Complete(target, {});
        }
        EXPECT_EQ(fs::file_size(path), kHeader + (kBatch + 3) * kRecord);
    }
    fs::remove_all(folder);
}

}  // namespace
}  // namespace mmd::decode_stats_writer_test
