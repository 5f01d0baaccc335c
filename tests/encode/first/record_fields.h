#pragma once

#include <cstddef>
#include <cstdint>

// The records with which applications set up H.264 streams, for tests that build them with
// `ApplicationRecord`: byte offsets of the fields, flags and other values, and sizes in bytes. The numbers
// are those that applications were compiled with, so they don't come from include/mmd: if a field moves
// there, these tests fail.

namespace mmd::encode_test::record_fields {

/// Sizes of the records. They are also in the record's first field.
enum RecordBytes : uint32_t {
    kNumberBytes = 24,  ///< a command's argument or result, if that is a single number or a list
    kPictureSettingsBytes = 132,
    kRateSettingsBytes = 96,
    kLongRateSettingsBytes = 100,  ///< records may be longer than the library knows
    kLayerSettingsBytes = 60,
    kStreamChangeBytes = 60,
};

/// Fields that all records have in the same place. The flags say which of the other fields are valid.
enum CommonField : size_t { kFlags = 4 };
/// Fields of the records that have `kNumberBytes`.
enum NumberField : size_t {
    kValue = 8,
    kCount = 8,    ///< entries of a list
    kCodec = 8,    ///< of a new stream: `kPlainStream`
    kRecord = 16,  ///< address of the list, or of another record
};

/// Kinds of streams. Those with temporal layers have another number.
enum StreamKind : uint32_t { kPlainStream = 1 };

/// With this flag, commands that count or fetch outputs wait until there is one.
enum NumberFlag : uint32_t { kWaits = 1 };

/// Settings of a stream's pictures. Periods are in pictures; 0: never, except for the first picture.
enum PictureField : size_t {
    kCabac = 12,  ///< entropy_coding_mode_flag
    kIdrPeriod = 32,
    kIPeriod = 36,
    kHeaderPeriod = 40,  ///< of SPS and PPS
    kCropLeft = 44,      ///< frame_crop_left_offset, in pixel pairs, as the next three
    kCropRight = 48,
    kCropTop = 52,
    kCropBottom = 56,
    kMacroblocksPerSlice = 60,
    kRefreshMode = 68,            ///< 0 or `kIntraRefresh`
    kPicOrderCntType = 84,        ///< pic_order_cnt_type
    kRefreshedMacroblocks = 108,  ///< in each picture of an intra refresh
    kBFrames = 112,               ///< B frames between two other frames
};
enum PictureFlag : uint32_t {
    kHasPicOrderCntType = 1,
    kHasRefreshedMacroblocks = 1 << 6,
    kHasBFrames = 1 << 7,
};
enum RefreshMode : uint32_t { kIntraRefresh = 6 };

/// Rate control.
enum RateField : size_t {
    kMethod = 8,    ///< a `RateMethod`
    kBitRate = 12,  ///< bits per second, as the next one
    kPeakBitRate = 16,
    kFrameRateNumerator = 20,
    kFrameRateDenominator = 24,
    kRatePeriod = 28,  ///< pictures over which the rate is kept
    kQpOfI = 32,       ///< quantisers for `kFixedQp`
    kQpOfP = 36,
    kQpOfB = 40,
    kBufferBits = 44,  ///< size of the decoder's buffer (CPB)
};
enum RateMethod : uint32_t { kFixedQp = 0, kConstantRate = 3, kVariableRate = 4 };

/// Temporal layers.
enum LayerField : size_t {
    kHighestLayer = 12,  ///< 0: a single layer
    kMarksBase = 48,     ///< has to be 0
    kWholeUnits = 52,    ///< valid with the flag `kHasWholeUnits`
};
enum LayerFlag : uint32_t { kHasWholeUnits = 1 };

/// The new stream of a session that restarts.
enum StreamField : size_t {
    kStreamWidth = 8,
    kStreamHeight = 12,
    kProfile = 16,              ///< profile_idc
    kLevel = 20,                ///< 10 times the level
    kStreamRateNumerator = 24,  ///< of the frame rate
    kStreamRateDenominator = 28,
};
enum Profile : uint32_t { kBaseline = 66, kMain = 77 };

/// What the encoder says of a picture.
enum OutputStatus : uint32_t { kReady = 1, kLost = 2 };
enum OutputType : uint32_t { kIdrPicture = 0, kIPicture = 1, kPPicture = 2, kBPicture = 3 };

}  // namespace mmd::encode_test::record_fields
