#include "encode/newer/engine/encode_log.h"

#include <span>

#include "platform/files.h"

namespace mmd {
namespace {

/// Groups of values as the file names them. The abbreviations are the engine's own: rc is rate control.
constexpr const char* kQps[] = {"rc_qp_first_ctb",         "rc_qp_avg_ctb",
                                "rc_qp_max_ctb",           "rc_qp_min_ctb",
                                "rc_decoder_buffer_level", "rc_tbr_global_balance",
                                "rc_tbr_local_balance",    "rc_flag_scene_change_detected",
                                "rc_max_framesize_final",  "rc_actual_framesize",
                                "rc_skip_detected"};
constexpr const char* kPreEncode[] = {"rc_preencode_target_bitcount",
                                      "rc_preencode_QP0",
                                      "rc_preencode_QP1",
                                      "rc_preencode_bc0",
                                      "rc_preencode_bc1",
                                      "rc_preencode_bc_final",
                                      "rc_preencode_avg_ratio",
                                      "rc_preencode_skip_detected0",
                                      "rc_preencode_skip_detected1"};
constexpr const char* kCosts[] = {"rc_rd_final",
                                  "rc_rd_intra",
                                  "rc_rd_inter",
                                  "rc_sad_final",
                                  "rc_sad_intra",
                                  "rc_sad_inter",
                                  "rc_pix_intra",
                                  "rc_pix_inter",
                                  "rc_pix_skip",
                                  "rc_bitcount_residual",
                                  "rc_bitcount_all_minus_header",
                                  "rc_bitcount_motion",
                                  "rc_bitcount_inter",
                                  "rc_bitcount_intra",
                                  "rc_mv_x_frame",
                                  "rc_mv_y_frame",
                                  "rc_preencode_rd_final",
                                  "rc_preencode_rd_intra",
                                  "rc_preencode_rd_inter",
                                  "rc_preencode_sad_final",
                                  "rc_preencode_sad_intra",
                                  "rc_preencode_sad_inter",
                                  "rc_preencode_pix_intra",
                                  "rc_preencode_pix_inter",
                                  "rc_preencode_pix_skip",
                                  "rc_preencode_bitcount_residual",
                                  "rc_preencode_bitcount_all_minus_header",
                                  "rc_preencode_bitcount_motion",
                                  "rc_preencode_bitcount_inter",
                                  "rc_preencode_bitcount_intra",
                                  "rc_preencode_mv_x_frame",
                                  "rc_preencode_mv_y_frame"};
constexpr const char* kTotalCycles[] = {"total_encoding_cycle_count"};
constexpr const char* kLayer[] = {"temporal_layer_index"};
constexpr const char* kFrameQp[] = {"rc_qp_frame"};
constexpr const char* kResetMode[] = {"rc_pa_reset_qp_mode"};
constexpr const char* kCycles[] = {"downsample_cycle_count", "preencode_cycle_count"};
constexpr const char* kHistogram[] = {"hist_bin0", "hist_bin1", "hist_bin2", "hist_bin3", "hist_bin4"};
constexpr const char* kLatencies[] = {"hist_max", "hist_avg", "hist_avg_cnt"};
constexpr const char* kThroughput[] = {"throughput(fps)"};
constexpr const char* kFiller[] = {"enabled_filler_data", "filler_data_size"};
constexpr const char* kMemory[] = {"encLMIHistBin0",
                                   "encLMIHistBin1",
                                   "encLMIHistBin2",
                                   "encLMIHistBin3",
                                   "encLMIHistBin4",
                                   "encLMIHistMaxLat",
                                   "encLMIHistAccumLat",
                                   "encLMIHistNumOfLatSamples",
                                   "encLMIHistAccumBinCount",
                                   "encLMIHistNumOfBinSamples",
                                   "encLMIHistSatFlag",
                                   "icache_misses",
                                   "dcache_misses"};

/// Names of values that follow each other in a report, from the 32-bit word `word` on.
struct LogFields {
    std::span<const char* const> names;
    uint8_t word;
};

/// What a line has, in its order: for encode engines, for the decode engine, and for its own interface (106).
constexpr LogFields kEncodeLine[] = {{kTotalCycles, 88}, {kLayer, 66},    {kFrameQp, 12},   {kQps, 13},
                                     {kPreEncode, 56},   {kCosts, 24},    {kResetMode, 65}, {kCycles, 101},
                                     {kHistogram, 94},   {kLatencies, 91}};
constexpr LogFields kDecodeLine[] = {{kThroughput, 78}, {kLayer, 62},  {kQps, 10},   {kPreEncode, 53},
                                     {kCosts, 21},      {kCycles, 63}, {kMemory, 81}};
constexpr LogFields k106Line[] = {{kThroughput, 78}, {kLayer, 64}, {kFiller, 7},  {kQps, 12},
                                  {kPreEncode, 55},  {kCosts, 23}, {kCycles, 94}, {kMemory, 81}};

std::span<const LogFields> LineOf(PacketEngine engine) {
    if (engine == PacketEngine::Decode) return kDecodeLine;
    if (engine == PacketEngine::Interface106) return k106Line;
    return kEncodeLine;
}

}  // namespace

/// Appends a line to the file: names and values, separated by commas.
void EncodeLog::Write(const FeedbackRecord& record) const {
    constexpr uint32_t kMicrosecondsPerSecond = 1'000'000;
    auto file = platform::File::Open(path_, platform::Mode::Append);
    if (!file) return;
    std::string line;
    for (const LogFields& fields : LineOf(engine_)) {
        // Generation D has no such value.
        if (fields.names.data() == kResetMode && engine_ == PacketEngine::GenerationD) continue;
        size_t word = fields.word;
        for (const char* const name : fields.names) {
            uint32_t value = record.words[word++];
            // Reported is the time for a picture; the file has pictures per second.
            if (fields.names.data() == kThroughput && value != 0) value = kMicrosecondsPerSecond / value;
            line += name;
            line += ", " + std::to_string(static_cast<int32_t>(value)) + ", ";
        }
    }
    line += '\n';
    file->Write(std::as_bytes(std::span(line)));
}

}  // namespace mmd
