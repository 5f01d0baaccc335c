#include "encode/newer/engine/encode_log.h"

#include <ranges>
#include <span>
#include <string_view>

#include "platform/files.h"

namespace mmd {
namespace {

// Names of the values in the file, with a blank between them. Each string has those of values that follow
// each other in a report. The abbreviations are the engine's own: rc is rate control.
constexpr std::string_view kQps =
    "rc_qp_first_ctb rc_qp_avg_ctb rc_qp_max_ctb rc_qp_min_ctb rc_decoder_buffer_level "
    "rc_tbr_global_balance rc_tbr_local_balance rc_flag_scene_change_detected rc_max_framesize_final "
    "rc_actual_framesize rc_skip_detected";
constexpr std::string_view kPreEncode =
    "rc_preencode_target_bitcount rc_preencode_QP0 rc_preencode_QP1 rc_preencode_bc0 rc_preencode_bc1 "
    "rc_preencode_bc_final rc_preencode_avg_ratio rc_preencode_skip_detected0 rc_preencode_skip_detected1";
constexpr std::string_view kCosts =
    "rc_rd_final rc_rd_intra rc_rd_inter rc_sad_final rc_sad_intra rc_sad_inter rc_pix_intra rc_pix_inter "
    "rc_pix_skip rc_bitcount_residual rc_bitcount_all_minus_header rc_bitcount_motion rc_bitcount_inter "
    "rc_bitcount_intra rc_mv_x_frame rc_mv_y_frame rc_preencode_rd_final rc_preencode_rd_intra "
    "rc_preencode_rd_inter rc_preencode_sad_final rc_preencode_sad_intra rc_preencode_sad_inter "
    "rc_preencode_pix_intra rc_preencode_pix_inter rc_preencode_pix_skip rc_preencode_bitcount_residual "
    "rc_preencode_bitcount_all_minus_header rc_preencode_bitcount_motion rc_preencode_bitcount_inter "
    "rc_preencode_bitcount_intra rc_preencode_mv_x_frame rc_preencode_mv_y_frame";
constexpr std::string_view kTotalCycles = "total_encoding_cycle_count";
constexpr std::string_view kLayer = "temporal_layer_index";
constexpr std::string_view kFrameQp = "rc_qp_frame";
constexpr std::string_view kResetMode = "rc_pa_reset_qp_mode";
constexpr std::string_view kCycles = "downsample_cycle_count preencode_cycle_count";
constexpr std::string_view kHistogram = "hist_bin0 hist_bin1 hist_bin2 hist_bin3 hist_bin4";
constexpr std::string_view kLatencies = "hist_max hist_avg hist_avg_cnt";
constexpr std::string_view kThroughput = "throughput(fps)";
constexpr std::string_view kFiller = "enabled_filler_data filler_data_size";
constexpr std::string_view kMemory =
    "encLMIHistBin0 encLMIHistBin1 encLMIHistBin2 encLMIHistBin3 encLMIHistBin4 encLMIHistMaxLat "
    "encLMIHistAccumLat encLMIHistNumOfLatSamples encLMIHistAccumBinCount encLMIHistNumOfBinSamples "
    "encLMIHistSatFlag icache_misses dcache_misses";

/// A group of values, and the index of its first one in `FeedbackRecord::words`.
struct LogFields {
    std::string_view names;
    uint8_t firstWord;
};

// The groups of a line, in its order. They differ between the reports of encode engines, those of the decode
// engine, and those that the decode engine writes through interface 106.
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
        // Generation D doesn't report this value.
        if (fields.names == kResetMode && engine_ == PacketEngine::GenerationD) continue;
        size_t word = fields.firstWord;
        for (const auto name : std::views::split(fields.names, ' ')) {
            uint32_t value = record.words[word++];
            // The report has the microseconds that a picture took, the file pictures per second.
            if (fields.names == kThroughput && value != 0) value = kMicrosecondsPerSecond / value;
            line.append(name.begin(), name.end());
            line += ", " + std::to_string(static_cast<int32_t>(value)) + ", ";  // all are written as signed
        }
    }
    line += '\n';
    file->Write(std::as_bytes(std::span(line)));
}

}  // namespace mmd
