#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/h264_encoder_records.h"

// Settings of a session of `EncoderInterface::FirstH264` (h264_encoder_records.h). `SetParameters` takes a
// list of these records, and applies either all of them or none. It applies all fields of a record, so an
// application reads the record first, changes what it wants, and sends it back. `size` isn't checked. `flags`
// say, of a record that is sent, which fields with a flag are valid; of a record that was read, which fields
// the application's version knows. Numbered fields (`word...`) go to the engine as they are, and 0 is always
// valid.

namespace mmd {

/// Types, references and headers of the pictures. Fields with a name of the H.264 standard mean the same as
/// there.
struct EncodeH264PictureSettings {
    enum Flags : uint32_t {
        kHasOrder = 1,
        kHasWord21 = 2,
        kHasWord22 = 4,
        kHasHighestLayer = 8,  ///< version 3 only
        kHasConstraintFlags = 16,
        kHasLayers = 32,  ///< version 3 only
        kHasRefreshed = 64,
        kHasBFrames = 128,
        kHasWord30 = 256,
        kHasBSwitch = 512
    };
    /// Intra refresh: columns of intra macroblocks move across several pictures, which saves a network the
    /// size of IDR pictures. With `kFirstRefresh` and `kSecondRefresh` a refresh begins with each of the
    /// periods below, or directly after the last one if there are none. The second way is the engine's own,
    /// and exists if `EncodeH264Abilities::kHasSecondRefresh` is set.
    enum Refresh : uint32_t { kNoRefresh = 0, kFirstRefresh = 6, kSecondRefresh = 7 };

    uint32_t size = sizeof(EncodeH264PictureSettings);
    uint32_t flags = 0;
    uint32_t word0 = 0;
    uint32_t codesArithmetically = 0;  ///< entropy_coding_mode_flag: 1: CABAC, not in Baseline profile
    uint32_t word2 = 0;
    uint32_t refreshesOnce = 0;  ///< 1: refreshed columns don't overlap
    uint32_t word4 = 0;
    uint32_t word5 = 0;
    // Periods in pictures; 0: never, except for the first picture and on request. Requests don't shift the
    // periods.
    uint32_t idrPeriod = 0;     ///< between IDR pictures
    uint32_t iPeriod = 0;       ///< between I pictures
    uint32_t headerPeriod = 0;  ///< between SPS and PPS
    /// frame_crop_left_offset, right, top and bottom; all 0: only what fills up macroblocks is cropped.
    std::array<uint32_t, 4> crop{};
    uint32_t macroblocksPerSlice = 0;  ///< 0: one slice
    uint32_t slices = 0;               ///< only read: number of slices
    uint32_t refresh = kNoRefresh;     ///< a `Refresh`
    uint32_t word16 = 0;
    std::array<uint32_t, 2> reserved76{};
    uint32_t order = 0;  ///< pic_order_cnt_type: 0, or 2 without B frames
    uint32_t word21 = 0;
    uint32_t word22 = 0;
    uint32_t highestLayer = 0;     ///< as in `EncodeH264LayerSettings`; version 3 only
    uint32_t constraintFlags = 0;  ///< constraint_set0_flag to constraint_set5_flag, from bit 7 down
    uint32_t hasLayers = 0;        ///< 1: there are temporal layers; version 3 only
    uint32_t refreshed = 0;        ///< macroblocks that each picture of an intra refresh refreshes
    uint32_t bFrames = 0;  ///< between two other pictures, if `EncodeH264Abilities::kHasBFrames` allows any
    uint32_t dropsBFrames = 0;  ///< 1: no picture refers to a B frame
    uint32_t word30 = 0;
    uint32_t bSwitch = 1;  ///< 2: no B frames
    uint32_t word32 = 0;
};
static_assert(sizeof(EncodeH264PictureSettings) == 132 &&
              offsetof(EncodeH264PictureSettings, idrPeriod) == 32 &&
              offsetof(EncodeH264PictureSettings, order) == 84 &&
              offsetof(EncodeH264PictureSettings, bFrames) == 112);

/// Bit rate, frame rate and quantisers.
struct EncodeH264RateSettings {
    enum Flags : uint32_t {
        kHasWord11 = 1,
        kHasFullness = 2,
        kHasWord16 = 4,
        kHasHighestQp = 8,
        kHasWord18 = 16,
        kHasWord19 = 32,
        kHasKeepsToBuffer = 64,
        kHasFirstOffset = 128,
        kHasSecondOffset = 256,
        kHasKept = 512,
        kHasWord24 = 1024,
        kHasWord25 = 2048
    };
    /// Rate control. Variable rates also have a peak. The last two are for wireless displays.
    enum Method : uint32_t {
        kFixedQp = 0,  ///< no rate control: `qpOfI`, `qpOfP` and `qpOfB` are used
        kConstant = 3,
        kVariable = 4,
        kOtherConstant = 5,
        kOtherVariable = 6
    };

    uint32_t size = sizeof(EncodeH264RateSettings);
    uint32_t flags = 0;
    uint32_t method = kVariable;  ///< a `Method`
    uint32_t bitrate = 0;         ///< bits per second
    uint32_t peakBitrate = 0;     ///< at least `bitrate`; the same with a constant rate
    /// Pictures in `rateDenominator` seconds. Of a temporal layer: pictures that it adds to the lower ones;
    /// if the lowest layer is given the rate of the whole session, it gets its share of that. A new rate is
    /// signalled with the next parameter sets, whose picture becomes an IDR picture, even where an intra
    /// refresh would begin.
    uint32_t rateNumerator = 30;
    uint32_t rateDenominator = 1;
    uint32_t period = 0;  ///< pictures over which the rate is kept; 0: default
    uint32_t qpOfI = 0;
    uint32_t qpOfP = 0;
    uint32_t qpOfB = 0;
    uint32_t bufferBits = 0;  ///< size of the players' buffer; limits the size of a picture
    uint32_t word11 = 0;
    uint32_t fullness = 0;  ///< of that buffer when the stream begins, in 64ths
    uint32_t word16 = 0;
    uint32_t highestQp = 51;  ///< worst quantiser that rate control may use
    uint32_t word18 = 0;
    uint32_t word19 = 0;
    uint32_t keepsToBuffer = 0;          ///< 1: the buffer never overflows, whatever that costs in quality
    std::array<int32_t, 2> qpOffsets{};  ///< passed on to the engine
    uint32_t keepsBitsPerPicture = 0;    ///< 1: pictures keep their size when the frame rate changes
    std::array<uint32_t, 2> words24{};
};
static_assert(sizeof(EncodeH264RateSettings) == 96 && offsetof(EncodeH264RateSettings, bufferBits) == 44 &&
              offsetof(EncodeH264RateSettings, highestQp) == 60);

/// What `EncodeH264Items::kLayerRate` sends: rate settings of one temporal layer.
struct EncodeH264LayerRate {
    uint32_t layer = 0;    ///< 0 is the lowest
    uint32_t quality = 0;  ///< always 0
    EncodeH264RateSettings* settings = nullptr;
};
static_assert(sizeof(EncodeH264LayerRate) == 16);

/// Argument of `GetLayerRate`: the layer whose settings are read.
struct EncodeH264LayerName {
    uint32_t size = sizeof(EncodeH264LayerName);
    uint32_t flags = 0;
    uint32_t layer = 0;
    uint32_t quality = 0;
};

/// Temporal layers: players can drop the highest ones, and show fewer pictures. If three or more layers begin
/// in the middle of a stream, they do so with an IDR picture, unless the stream has signalled layers before.
struct EncodeH264LayerSettings {
    enum Flags : uint32_t { kHasWholeUnits = 1, kHasWord = 2 };

    uint32_t size = sizeof(EncodeH264LayerSettings);
    uint32_t flags = 0;
    uint32_t highestQuality = 0;  ///< has to be 0, as `marksBase`: no engine has layers of quality
    /// 0: a single layer. Without the highest of several, half of the pictures remain.
    uint32_t highestLayer = 0;
    std::array<uint32_t, 7> words2{};
    std::array<uint8_t, 4> bytes{};
    uint32_t marksBase = 0;
    uint32_t hasWholeUnits = 0;
    uint32_t word14 = 0;
};
static_assert(sizeof(EncodeH264LayerSettings) == 60 && offsetof(EncodeH264LayerSettings, marksBase) == 48);

/// How the engine searches for motion. All fields go to the engine as they are.
struct EncodeH264SearchSettings {
    enum Flags : uint32_t { kHasFurther = 1 };

    uint32_t size = sizeof(EncodeH264SearchSettings);
    uint32_t flags = 0;
    std::array<uint32_t, 20> words{};
    std::array<uint32_t, 4> further{};  ///< with `kHasFurther`
};
static_assert(sizeof(EncodeH264SearchSettings) == 104);

/// More of the same.
struct EncodeH264SecondSearchSettings {
    enum Flags : uint32_t { kHasFurther = 1 };

    uint32_t size = sizeof(EncodeH264SecondSearchSettings);
    uint32_t flags = 0;
    std::array<uint32_t, 4> words0{};
    std::array<uint32_t, 2> words10{};
    uint8_t byte12 = 0;
    std::array<uint8_t, 3> reserved33{};
    std::array<uint32_t, 6> words4{};  ///< with `kHasFurther`
};
static_assert(sizeof(EncodeH264SecondSearchSettings) == 60);

/// Video usability information (VUI): what the stream signals about its pictures. Fields have the names of
/// H.264, annex E. A session begins with timing information, except with temporal layers, and with a
/// bitstream restriction if its latency is low.
struct EncodeH264Usability {
    uint32_t size = sizeof(EncodeH264Usability);
    uint32_t flags = 0;
    uint32_t aspect_ratio_info_present_flag = 0;
    uint32_t aspect_ratio_idc = 0;
    uint32_t sar_width = 0;
    uint32_t sar_height = 0;
    uint32_t overscan_info_present_flag = 0;
    uint32_t overscan_appropriate_flag = 0;
    uint32_t video_signal_type_present_flag = 0;
    uint32_t video_format = 5;
    uint32_t video_full_range_flag = 0;
    uint32_t colour_description_present_flag = 0;
    uint32_t colour_primaries = 2;
    uint32_t transfer_characteristics = 2;
    uint32_t matrix_coefficients = 2;
    uint32_t chroma_loc_info_present_flag = 0;  ///< chroma of RGB input is sited as the next field says
    uint32_t chroma_sample_loc_type_top_field = 0;
    uint32_t chroma_sample_loc_type_bottom_field = 0;
    uint32_t timing_info_present_flag = 0;
    uint32_t num_units_in_tick = 1;  ///< set by new rate settings, as the next one
    uint32_t time_scale = 60;
    uint32_t fixed_frame_rate_flag = 1;
    uint32_t nal_hrd_parameters_present_flag = 0;
    uint32_t cpb_cnt_minus1 = 0;
    uint32_t bit_rate_scale = 4;
    uint32_t cpb_size_scale = 6;
    // Only the first entry of these arrays is used. Its bit rate always follows from the rate settings,
    // whatever the application writes here. The other two are set by new rate settings, and can be changed
    // after that. If only `cpb_size_scale` changes, a buffer size from the rate settings is converted.
    std::array<uint32_t, 32> bit_rate_value_minus1{};
    std::array<uint32_t, 32> cpb_size_value_minus1{};
    std::array<uint32_t, 32> cbr_flag{};
    uint32_t initial_cpb_removal_delay_length_minus1 = 23;
    uint32_t cpb_removal_delay_length_minus1 = 23;
    uint32_t dpb_output_delay_length_minus1 = 23;
    uint32_t time_offset_length = 24;
    uint32_t low_delay_hrd_flag = 0;
    uint32_t pic_struct_present_flag = 0;
    /// 1: players show pictures at once, or after `max_num_reorder_frames` others; 0: many players delay as
    /// many as the level allows.
    uint32_t bitstream_restriction_flag = 0;
    uint32_t motion_vectors_over_pic_boundaries_flag = 1;
    uint32_t max_bytes_per_pic_denom = 2;
    uint32_t max_bits_per_mb_denom = 1;
    uint32_t log2_max_mv_length_horizontal = 16;
    uint32_t log2_max_mv_length_vertical = 16;
    uint32_t max_num_reorder_frames = 0;  ///< raised if the stream needs more, as the next one
    uint32_t max_dec_frame_buffering = 0;
};
static_assert(sizeof(EncodeH264Usability) == 544 &&
              offsetof(EncodeH264Usability, timing_info_present_flag) == 72 &&
              offsetof(EncodeH264Usability, bit_rate_value_minus1) == 104 &&
              offsetof(EncodeH264Usability, initial_cpb_removal_delay_length_minus1) == 488);

/// Buffering period SEI messages: when players may remove pictures from their buffer.
struct EncodeH264BufferTiming {
    uint32_t size = sizeof(EncodeH264BufferTiming);
    uint32_t flags = 0;
    uint32_t isOn = 0;    ///< 1: the stream has them
    uint32_t period = 0;  ///< pictures between two messages
    uint32_t word2 = 0;
    std::array<uint32_t, 32> delays{};   ///< initial_cpb_removal_delay, in 1/90,000 s
    std::array<uint32_t, 32> offsets{};  ///< initial_cpb_removal_delay_offset
};
static_assert(sizeof(EncodeH264BufferTiming) == 276);

/// Picture timing SEI message (annex D) of the next picture. The application sets it again for each picture,
/// and only streams with `pic_struct_present_flag` have any.
struct EncodeH264PictureTiming {
    uint32_t size = sizeof(EncodeH264PictureTiming);
    uint32_t flags = 0;
    uint32_t isOn = 0;           ///< 1: the picture has one
    uint32_t ticksPerFrame = 0;  ///< in 1/90,000 s
    uint32_t dpb_output_delay = 0;
    uint32_t pic_struct = 0;
    std::array<uint32_t, 3> clock_timestamp_flag{};
    /// From the lowest bit on: ct_type (2 bits), nuit_field_based_flag, counting_type (5),
    /// full_timestamp_flag, discontinuity_flag, cnt_dropped_flag, n_frames (8), seconds_flag, minutes_flag,
    /// hours_flag.
    std::array<uint32_t, 3> clocks{};
    std::array<uint32_t, 3> times{};  ///< seconds_value (6 bits), minutes_value (6), hours_value (5)
    std::array<uint32_t, 3> time_offset{};
};
static_assert(sizeof(EncodeH264PictureTiming) == 72 && offsetof(EncodeH264PictureTiming, clocks) == 36);

/// Up to three regions of interest, which get better quality. Edges are in macroblocks.
struct EncodeH264Regions {
    uint32_t size = sizeof(EncodeH264Regions);
    uint32_t flags = 0;
    uint32_t isOn = 0;  ///< 1: there are regions
    std::array<uint32_t, 3> words1{};
    uint32_t countMinus1 = 0;  ///< number of regions, minus 1
    std::array<uint32_t, 3> left{};
    std::array<uint32_t, 3> right{};
    std::array<uint32_t, 3> top{};
    std::array<uint32_t, 3> bottom{};
    uint32_t word17 = 0;
};
static_assert(sizeof(EncodeH264Regions) == 80 && offsetof(EncodeH264Regions, left) == 28);

/// Two settings that go to the engine as they are: `kSwitch` sends both, `kWord` only the first.
struct EncodeH264EngineSettings {
    uint32_t size = sizeof(EncodeH264EngineSettings);
    uint32_t flags = 0;
    std::array<uint32_t, 2> words{};
};
static_assert(sizeof(EncodeH264EngineSettings) == 16);

}  // namespace mmd
