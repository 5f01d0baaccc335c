#include "encode/newer/engine/encode_log.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>

namespace mmd::encode_log_test {
namespace {

namespace fs = std::filesystem;

/// Each engine reports its statistics in another order, so the log names each value.
TEST(EncoderLog, WritesALineOfStatisticsForEachEngineReport) {
    struct Case {
        PacketEngine engine;
        int fields;         ///< names with a value
        std::string begin;  ///< of each line
        std::string later;  ///< somewhere in it
    };
    // Each value of the engine's report is its own index here, so "rc_qp_frame, 12" means that the log takes
    // this value from index 12. Only the throughput is calculated: the report has the microseconds that a
    // picture took, here 78, and the log 1,000,000 / 78 = 12,820 pictures per second.
    const Case cases[] = {
        {PacketEngine::GenerationB, 66,
         "total_encoding_cycle_count, 88, temporal_layer_index, 66, rc_qp_frame, 12, ",
         "rc_pa_reset_qp_mode, 65, downsample_cycle_count, 101, "},
        {PacketEngine::GenerationD, 65, "total_encoding_cycle_count, 88, ",
         "rc_preencode_mv_y_frame, 55, downsample_cycle_count, 101, "},
        {PacketEngine::Decode, 69, "throughput(fps), 12820, temporal_layer_index, 62, rc_qp_first_ctb, 10, ",
         "preencode_cycle_count, 64, encLMIHistBin0, 81, "},
        {PacketEngine::Interface106, 71,
         "throughput(fps), 12820, temporal_layer_index, 64, enabled_filler_data, 7, ",
         "preencode_cycle_count, 95, encLMIHistBin0, 81, "},
    };
    FeedbackRecord record;
    for (uint32_t i = 0; i < record.words.size(); ++i) record.words[i] = i;
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << c.fields << " fields");
        const fs::path path = fs::temp_directory_path() / ("mmd_encode_log_" + std::to_string(c.fields));
        fs::remove(path);
        const EncodeLog log(path, c.engine);
        log.Write(record);
        log.Write(record);
        std::ifstream file(path);
        std::string first, second, rest;
        std::getline(file, first);
        std::getline(file, second);
        EXPECT_FALSE(std::getline(file, rest));
        EXPECT_EQ(first, second);
        EXPECT_EQ(std::ranges::count(first, ','), 2 * c.fields);  // after each name and each value
        EXPECT_TRUE(first.starts_with(c.begin)) << first;
        EXPECT_NE(first.find(c.later), std::string::npos) << first;
        fs::remove(path);
    }
}

}  // namespace
}  // namespace mmd::encode_log_test
