#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

/// The first encode engine's settings, each with a packet of its own. They come from the application's
/// records in include/mmd/h264_encoder_settings.h, where fields with the same name are explained. Fields with
/// a number instead of a name are passed on as they are.
namespace programs::first_encoder {

/// Types, references and headers of the pictures.
struct PictureSettings {
    uint32_t word0 = 0;
    uint32_t codesArithmetically = 0;  ///< entropy_coding_mode_flag
    uint32_t word2 = 0;
    uint32_t refreshesOnce = 0;  ///< 0: the columns of an intra refresh overlap
    uint32_t word4 = 0;
    uint32_t word5 = 0;
    std::array<uint32_t, 4> crop{};  ///< frame_crop_left_offset, right, top, bottom
    uint32_t macroblocksPerSlice = 0;
    uint32_t refreshed = 0;  ///< macroblocks that each picture of an intra refresh refreshes
    uint32_t refresh = 0;    ///< `EncodeH264PictureSettings::Refresh`
    uint32_t word16 = 0;
    uint32_t pic_order_cnt_type = 0;
    uint32_t log2_max_pic_order_cnt_lsb_minus4 = 0;
    uint32_t word21 = 0;
    uint32_t word22 = 0;
    uint32_t constraintFlags = 0;  ///< constraint_set0_flag in bit 7, and so on
    uint32_t bFrames = 0;          ///< B pictures between two others
    uint32_t word30 = 0;
    uint32_t reorders = 1;               ///< 2: output order isn't coding order
    uint32_t references = 0;             ///< reference frames
    std::array<uint32_t, 2> ones{1, 1};  ///< the engine expects these
    uint32_t bSwitch = 0;                ///< 2: no B pictures
    uint32_t word32 = 0;
};
static_assert(sizeof(PictureSettings) == 108 && offsetof(PictureSettings, refresh) == 48 &&
              offsetof(PictureSettings, constraintFlags) == 72 &&
              offsetof(PictureSettings, references) == 88);

/// Further settings for what a display shows.
struct DisplaySettings {
    uint32_t idrPeriod = 0;
    uint32_t word19 = 0;
};

/// Temporal layers.
struct LayerSettings {
    uint32_t highestQuality = 0;  ///< always 0: no engine has layers of quality
    uint32_t highestLayer = 0;
    std::array<uint32_t, 7> words2{};
    std::array<uint8_t, 4> bytes{};
    uint32_t word14 = 0;
};
static_assert(sizeof(LayerSettings) == 44);

/// Rate control for a temporal layer.
struct Rates {
    /// `EncodeH264RateSettings::Method`, with the numbers that older applications use.
    enum Method : uint32_t {
        kFixedQp = 0,
        kOldConstant = 1,
        kOldVariable = 2,
        kConstant = 3,
        kVariable = 4,
        kOtherConstant = 5,
        kOtherVariable = 6
    };

    uint32_t method = kFixedQp;
    uint32_t bitrate = 0;  ///< bits per second
    uint32_t peakBitrate = 0;
    uint32_t rateNumerator = 0;     ///< pictures in `rateDenominator` seconds
    uint32_t period = 0;            ///< pictures over which the rate is kept
    std::array<uint32_t, 3> qps{};  ///< quantisers of I, P and B pictures for `kFixedQp`
    uint32_t bufferBits = 0;        ///< size of the players' buffer (CPB)
    uint32_t rateDenominator = 0;
    uint32_t fullness = 0;  ///< of that buffer when the stream begins, in 64ths
    uint32_t word11 = 0;
    uint32_t word12 = 0;
    uint32_t bitsPerPicture = 0;  ///< `bitrate` and `peakBitrate` divided by the frame rate
    uint32_t peakBitsPerPicture = 0;
    uint32_t peakBitsFraction = 0;  ///< fraction of the peak, in 1/2^32 of a bit
    uint32_t word16 = 0;
    uint32_t highestQp = 0;
    uint32_t word18 = 0;
    uint32_t word19 = 0;
    uint32_t keepsToBuffer = 0;  ///< 1: the buffer never overflows, whatever that costs in quality
    std::array<int32_t, 2> qpOffsets{};
    uint32_t keepsBitsPerPicture = 0;  ///< 1: pictures keep their size when the frame rate changes
    std::array<uint32_t, 2> words24{};
};
static_assert(sizeof(Rates) == 104 && offsetof(Rates, bufferBits) == 32 &&
              offsetof(Rates, bitsPerPicture) == 52 && offsetof(Rates, qpOffsets) == 84);

/// How the engine searches for motion: values that applications pass on.
struct Search {
    std::array<uint32_t, 24> words{};
};
struct SecondSearch {
    std::array<uint32_t, 13> words{};
    std::array<uint32_t, 4> further{1, 4, 5, 5};  ///< the engine expects these
};

/// Video usability information (VUI) of the SPS, with the names of H.264, annex E.
struct Usability {
    uint32_t aspect_ratio_info_present_flag = 0;
    uint32_t aspect_ratio_idc = 0;
    uint32_t sar_width = 0;
    uint32_t sar_height = 0;
    uint32_t overscan_info_present_flag = 0;
    uint32_t overscan_appropriate_flag = 0;
    uint32_t video_signal_type_present_flag = 0;
    uint32_t video_format = 0;
    uint32_t video_full_range_flag = 0;
    uint32_t colour_description_present_flag = 0;
    uint32_t colour_primaries = 0;
    uint32_t transfer_characteristics = 0;
    uint32_t matrix_coefficients = 0;
    uint32_t chroma_loc_info_present_flag = 0;
    uint32_t chroma_sample_loc_type_top_field = 0;
    uint32_t chroma_sample_loc_type_bottom_field = 0;
    uint32_t timing_info_present_flag = 0;
    uint32_t num_units_in_tick = 0;
    uint32_t time_scale = 0;
    uint32_t fixed_frame_rate_flag = 0;
    uint32_t nal_hrd_parameters_present_flag = 0;
    uint32_t cpb_cnt_minus1 = 0;
    uint32_t bit_rate_scale = 0;
    uint32_t cpb_size_scale = 0;
    std::array<uint32_t, 32> bit_rate_value_minus1{};
    std::array<uint32_t, 32> cpb_size_value_minus1{};
    std::array<uint32_t, 32> cbr_flag{};
    uint32_t initial_cpb_removal_delay_length_minus1 = 0;
    uint32_t cpb_removal_delay_length_minus1 = 0;
    uint32_t dpb_output_delay_length_minus1 = 0;
    uint32_t time_offset_length = 0;
    uint32_t low_delay_hrd_flag = 0;
    uint32_t pic_struct_present_flag = 0;
    uint32_t bitstream_restriction_flag = 0;
    uint32_t motion_vectors_over_pic_boundaries_flag = 0;
    uint32_t max_bytes_per_pic_denom = 0;
    uint32_t max_bits_per_mb_denom = 0;
    uint32_t log2_max_mv_length_horizontal = 0;
    uint32_t log2_max_mv_length_vertical = 0;
    uint32_t max_num_reorder_frames = 0;
    uint32_t max_dec_frame_buffering = 0;

    bool operator==(const Usability&) const = default;
};
static_assert(sizeof(Usability) == 536 && offsetof(Usability, timing_info_present_flag) == 64 &&
              offsetof(Usability, bit_rate_value_minus1) == 96 &&
              offsetof(Usability, initial_cpb_removal_delay_length_minus1) == 480);

/// Buffering period SEI messages: when players may remove pictures from their buffer.
struct BufferTiming {
    uint32_t isOn = 0;
    uint32_t period = 0;  ///< pictures
    uint32_t word2 = 0;
    std::array<uint32_t, 32> initial_cpb_removal_delay{};
    std::array<uint32_t, 32> initial_cpb_removal_delay_offset{};
};
static_assert(sizeof(BufferTiming) == 268);

/// Picture timing SEI message.
struct PictureTiming {
    /// Bits of `clocks`, which begins with ct_type.
    enum Clock : uint32_t {
        kNuitFieldBased = 1 << 2,
        kCountingType = 31 << 3,  ///< counting_type; 4: two frame numbers are skipped each minute
        kFullTimestamp = 1 << 8,
        kDiscontinuity = 1 << 9,
        kCountDropped = 1 << 10,
        kClock = (1 << 22) - 1,  ///< all bits
    };
    /// The bits of `times`: seconds_value, minutes_value and hours_value.
    static constexpr uint32_t kTime = (1 << 17) - 1;

    uint32_t isOn = 0;
    uint32_t ticksPerFrame = 0;
    uint32_t dpb_output_delay = 0;
    uint32_t pic_struct = 0;
    std::array<uint32_t, 3> clock_timestamp_flag{};
    std::array<uint32_t, 3> clocks{};
    std::array<uint32_t, 3> times{};
    std::array<uint32_t, 3> time_offset{};
};
static_assert(sizeof(PictureTiming) == 64 && offsetof(PictureTiming, clocks) == 28);

/// Regions of interest, which get better quality.
struct Regions {
    uint32_t isOn = 0;
    std::array<uint32_t, 3> words1{};
    uint32_t countMinus1 = 0;        ///< number of regions, minus 1
    std::array<uint32_t, 3> left{};  ///< in macroblocks, as are the next ones
    std::array<uint32_t, 3> right{};
    std::array<uint32_t, 3> top{};
    std::array<uint32_t, 3> bottom{};
    uint32_t word17 = 0;
};
static_assert(sizeof(Regions) == 72 && offsetof(Regions, left) == 20);

}  // namespace programs::first_encoder
