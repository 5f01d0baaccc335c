#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/h264_encoder_records.h"

// What the first H.264 encoder lets applications choose while a session lives. `SetParameters` takes a list
// of these records and keeps all of it or nothing; each can be read, too. All of a record counts, so an
// application reads it, changes what it wants and sends it back. They begin with their size, which nobody
// reads, and with flags: of a record that is sent, for those fields that have one; of a record that was read,
// for those that the application's version knows. Fields without a name go to the engine as they are.

namespace mmd {

/// Fields that have names of the standard for H.264 are meant like there.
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
    /// Waves of columns that refer to no earlier picture spare a link the size of key pictures. They begin
    /// with the periods below, or follow each other where there are none. The second way is the engine's own;
    /// `EncodeH264Abilities` tell whether it has one.
    enum Refresh : uint32_t { kNoRefresh = 0, kFirstRefresh = 6, kSecondRefresh = 7 };

    uint32_t size = sizeof(EncodeH264PictureSettings);
    uint32_t flags = 0;
    uint32_t word0 = 0;
    uint32_t codesArithmetically = 0;  ///< CABAC, which Baseline hasn't got
    uint32_t word2 = 0;
    uint32_t refreshesOnce = 0;  ///< 0: columns that are refreshed overlap, too
    uint32_t word4 = 0;
    uint32_t word5 = 0;
    // In pictures; 0: never, but for the first one and on request, which moves no other.
    uint32_t idrPeriod = 0;
    uint32_t iPeriod = 0;
    uint32_t headerPeriod = 0;
    /// What players hide: frame_crop_left_offset, right, top and bottom. 0: what only fills up macroblocks.
    std::array<uint32_t, 4> crop{};
    uint32_t macroblocksPerSlice = 0;  ///< 0: one slice
    uint32_t slices = 0;               ///< only told
    uint32_t refresh = kNoRefresh;
    uint32_t word16 = 0;
    std::array<uint32_t, 2> reserved76{};
    uint32_t order = 0;  ///< how the stream counts its pictures, pic_order_cnt_type: 0, or 2 without B frames
    uint32_t word21 = 0;
    uint32_t word22 = 0;
    uint32_t highestLayer = 0;
    uint32_t constraintFlags = 0;  ///< constraint_set0_flag to constraint_set5_flag, from bit 7 down
    uint32_t hasLayers = 0;
    uint32_t refreshed = 0;     ///< macroblocks in each picture of a wave
    uint32_t bFrames = 0;       ///< between two others, where `EncodeH264Abilities` have any
    uint32_t dropsBFrames = 0;  ///< 1: no picture refers to a B frame
    uint32_t word30 = 0;
    uint32_t bSwitch = 1;  ///< 2: no B frames
    uint32_t word32 = 0;
};
static_assert(sizeof(EncodeH264PictureSettings) == 132 &&
              offsetof(EncodeH264PictureSettings, idrPeriod) == 32 &&
              offsetof(EncodeH264PictureSettings, order) == 84 &&
              offsetof(EncodeH264PictureSettings, bFrames) == 112);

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
    /// What the engine keeps to. Variable rates have a peak. The two further ones are for displays.
    enum Method : uint32_t {
        kFixedQp = 0,
        kConstant = 3,
        kVariable = 4,
        kOtherConstant = 5,
        kOtherVariable = 6
    };

    uint32_t size = sizeof(EncodeH264RateSettings);
    uint32_t flags = 0;
    uint32_t method = kVariable;
    uint32_t bitrate = 0;      ///< bits per second
    uint32_t peakBitrate = 0;  ///< never below `bitrate`; the same where the method is constant
    /// Pictures in `rateDenominator` seconds; of a layer, those that it adds to the layers below. Where the
    /// lowest one is given all pictures of the session, it gets its part of them. The stream tells a new
    /// rate, for which the next picture with headers becomes an IDR picture, also where a wave would begin.
    uint32_t rateNumerator = 30;
    uint32_t rateDenominator = 1;
    uint32_t period = 0;  ///< pictures; 0: the usual one
    uint32_t qpOfI = 0;
    uint32_t qpOfP = 0;
    uint32_t qpOfB = 0;
    uint32_t bufferBits = 0;  ///< what players hold back; bounds how much a picture may take
    uint32_t word11 = 0;
    uint32_t fullness = 0;  ///< of the buffer when the stream begins, in 64ths
    uint32_t word16 = 0;
    uint32_t highestQp = 51;
    uint32_t word18 = 0;
    uint32_t word19 = 0;
    uint32_t keepsToBuffer = 0;  ///< 1: whatever that costs the pictures
    std::array<int32_t, 2> qpOffsets{};
    uint32_t keepsBitsPerPicture = 0;  ///< 1: though the rates change
    std::array<uint32_t, 2> words24{};
};
static_assert(sizeof(EncodeH264RateSettings) == 96 && offsetof(EncodeH264RateSettings, bufferBits) == 44 &&
              offsetof(EncodeH264RateSettings, highestQp) == 60);

/// `kLayerRate` sends such a record with the rates of a layer, in place of these themselves.
struct EncodeH264LayerRate {
    uint32_t layer = 0;
    uint32_t quality = 0;
    EncodeH264RateSettings* settings = nullptr;
};
static_assert(sizeof(EncodeH264LayerRate) == 16);

/// What `GetLayerRate` takes.
struct EncodeH264LayerName {
    uint32_t size = sizeof(EncodeH264LayerName);
    uint32_t flags = 0;
    uint32_t layer = 0;
    uint32_t quality = 0;
};

/// Streams with layers that can be left out one by one. Three or more that begin in mid-stream do so with an
/// IDR picture, unless players have heard of layers before.
struct EncodeH264LayerSettings {
    enum Flags : uint32_t { kHasWholeUnits = 1, kHasWord = 2 };

    uint32_t size = sizeof(EncodeH264LayerSettings);
    uint32_t flags = 0;
    uint32_t highestQuality = 0;
    uint32_t highestLayer = 0;  ///< 0: only one. Who leaves out the highest sees half of the pictures
    std::array<uint32_t, 7> words2{};
    std::array<uint8_t, 4> bytes{};
    uint32_t marksBase = 0;
    uint32_t hasWholeUnits = 0;
    uint32_t word14 = 0;
};
static_assert(sizeof(EncodeH264LayerSettings) == 60 && offsetof(EncodeH264LayerSettings, marksBase) == 48);

/// How the engine looks for motion.
struct EncodeH264SearchSettings {
    enum Flags : uint32_t { kHasFurther = 1 };

    uint32_t size = sizeof(EncodeH264SearchSettings);
    uint32_t flags = 0;
    std::array<uint32_t, 20> words{};
    std::array<uint32_t, 4> further{};
};
static_assert(sizeof(EncodeH264SearchSettings) == 104);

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

/// What the stream tells players about its pictures. Fields have the names of the standard for H.264, annex
/// E. Sessions begin with timing information, but for those with layers, and with a bitstream restriction
/// where latency is low.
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
    uint32_t chroma_loc_info_present_flag = 0;  ///< that of RGB is put where the next one says
    uint32_t chroma_sample_loc_type_top_field = 0;
    uint32_t chroma_sample_loc_type_bottom_field = 0;
    uint32_t timing_info_present_flag = 0;
    uint32_t num_units_in_tick = 1;  ///< follows from new rate settings, like the next one
    uint32_t time_scale = 60;
    uint32_t fixed_frame_rate_flag = 1;
    uint32_t nal_hrd_parameters_present_flag = 0;
    uint32_t cpb_cnt_minus1 = 0;
    uint32_t bit_rate_scale = 4;
    uint32_t cpb_size_scale = 6;
    // Streams have one buffer model, the first. Its rate follows from the rate settings.
    std::array<uint32_t, 32> bit_rate_value_minus1{};
    std::array<uint32_t, 32> cpb_size_value_minus1{};
    std::array<uint32_t, 32> cbr_flag{};
    uint32_t initial_cpb_removal_delay_length_minus1 = 23;
    uint32_t cpb_removal_delay_length_minus1 = 23;
    uint32_t dpb_output_delay_length_minus1 = 23;
    uint32_t time_offset_length = 24;
    uint32_t low_delay_hrd_flag = 0;
    uint32_t pic_struct_present_flag = 0;
    /// With 1 players show pictures at once, or after `max_num_reorder_frames` others. Without, many hold
    /// back as many as the level allows.
    uint32_t bitstream_restriction_flag = 0;
    uint32_t motion_vectors_over_pic_boundaries_flag = 1;
    uint32_t max_bytes_per_pic_denom = 2;
    uint32_t max_bits_per_mb_denom = 1;
    uint32_t log2_max_mv_length_horizontal = 16;
    uint32_t log2_max_mv_length_vertical = 16;
    uint32_t max_num_reorder_frames = 0;  ///< raised to what the stream needs, as is the next one
    uint32_t max_dec_frame_buffering = 0;
};
static_assert(sizeof(EncodeH264Usability) == 544 &&
              offsetof(EncodeH264Usability, timing_info_present_flag) == 72 &&
              offsetof(EncodeH264Usability, bit_rate_value_minus1) == 104 &&
              offsetof(EncodeH264Usability, initial_cpb_removal_delay_length_minus1) == 488);

/// When players may take pictures out of their buffer.
struct EncodeH264BufferTiming {
    uint32_t size = sizeof(EncodeH264BufferTiming);
    uint32_t flags = 0;
    uint32_t isOn = 0;
    uint32_t period = 0;  ///< pictures
    uint32_t word2 = 0;
    std::array<uint32_t, 32> delays{};  ///< in 1/90,000 s
    std::array<uint32_t, 32> offsets{};
};
static_assert(sizeof(EncodeH264BufferTiming) == 276);

/// The next picture's time code: the standard's pic_timing, annex D. The application tells it anew for each
/// picture, and only streams with `pic_struct_present_flag` have any.
struct EncodeH264PictureTiming {
    uint32_t size = sizeof(EncodeH264PictureTiming);
    uint32_t flags = 0;
    uint32_t isOn = 0;
    uint32_t ticksPerFrame = 0;  ///< in 1/90,000 s
    uint32_t dpb_output_delay = 0;
    uint32_t pic_struct = 0;
    std::array<uint32_t, 3> clock_timestamp_flag{};
    /// From the lowest bit on: ct_type (2 bits), nuit_field_based_flag, counting_type (5),
    /// full_timestamp_flag, discontinuity_flag, cnt_dropped_flag, n_frames (8), flags for seconds, minutes
    /// and hours.
    std::array<uint32_t, 3> clocks{};
    std::array<uint32_t, 3> times{};  ///< seconds (6 bits), minutes (6), hours (5)
    std::array<uint32_t, 3> time_offset{};
};
static_assert(sizeof(EncodeH264PictureTiming) == 72 && offsetof(EncodeH264PictureTiming, clocks) == 36);

/// Parts of the pictures that matter most, in macroblocks.
struct EncodeH264Regions {
    uint32_t size = sizeof(EncodeH264Regions);
    uint32_t flags = 0;
    uint32_t isOn = 0;
    std::array<uint32_t, 3> words1{};
    uint32_t countMinus1 = 0;
    std::array<uint32_t, 3> left{};
    std::array<uint32_t, 3> right{};
    std::array<uint32_t, 3> top{};
    std::array<uint32_t, 3> bottom{};
    uint32_t word17 = 0;
};
static_assert(sizeof(EncodeH264Regions) == 80 && offsetof(EncodeH264Regions, left) == 28);

/// Two settings of the engine's own: `kSwitch` has both words, `kWord` the first.
struct EncodeH264EngineSettings {
    uint32_t size = sizeof(EncodeH264EngineSettings);
    uint32_t flags = 0;
    std::array<uint32_t, 2> words{};
};
static_assert(sizeof(EncodeH264EngineSettings) == 16);

}  // namespace mmd
