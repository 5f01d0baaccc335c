#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"
#include "mmd/picture_records.h"

// Buffers in which applications describe MPEG-4 (part 2) pictures to a decoder, and the status reports on
// them. Comments name the syntax elements of the standard that fields hold. Surfaces are given by the index
// that the application gives them.

namespace mmd {

/// Picture parameters: the contents of a `HostDecodeBuffer::Parameters` buffer.
struct HostMpeg4Parameters {
    static constexpr uint16_t kNoPicture = 0xFFFF;  ///< the picture has no such reference
    static constexpr uint32_t kNoDistance = 255;    ///< the picture isn't a B-VOP

    struct Flags {
        uint16_t postProcessing : 2 = 0;        ///< ignored
        uint16_t interlaced : 1 = 0;            ///< interlaced
        uint16_t hasMatrices : 1 = 0;           ///< quant_type
        uint16_t quarterSample : 1 = 0;         ///< quarter_sample
        uint16_t withoutResyncMarkers : 1 = 0;  ///< resync_marker_disable
        uint16_t dataPartitioned : 1 = 0;       ///< data_partitioned
        uint16_t reversibleVlc : 1 = 0;         ///< reversible_vlc
        uint16_t reducedResolution : 1 = 0;     ///< vop_reduced_resolution
        uint16_t coded : 1 = 1;                 ///< vop_coded
        uint16_t roundingType : 1 = 0;          ///< vop_rounding_type
        uint16_t intraDcVlcThreshold : 3 = 0;   ///< intra_dc_vlc_thr
        uint16_t topFieldFirst : 1 = 0;         ///< top_field_first
        uint16_t alternateScan : 1 = 0;         ///< alternate_vertical_scan_flag
    };
    struct Sprite {
        uint16_t enabled : 2 = 0;          ///< sprite_enable
        uint16_t warpingPoints : 6 = 0;    ///< no_of_sprite_warping_points
        uint16_t warpingAccuracy : 2 = 0;  ///< sprite_warping_accuracy
        uint16_t reserved : 6 = 0;
    };
    struct FCodes {
        uint8_t forward : 3 = 0;   ///< vop_fcode_forward
        uint8_t backward : 3 = 0;  ///< vop_fcode_backward
        uint8_t reserved : 2 = 0;
    };

    uint8_t shortHeader = 0;     ///< short_video_header
    uint8_t codingType = 0;      ///< vop_coding_type
    uint8_t quantizer = 0;       ///< vop_quant
    Packed<uint16_t> picture{};  ///< the target
    Packed<uint16_t> deblockedPicture{};
    Packed<uint16_t> forwardReference{kNoPicture};   ///< the previous reference picture
    Packed<uint16_t> backwardReference{kNoPicture};  ///< the next one in output order
    Packed<uint16_t> timeResolution{};               ///< vop_time_increment_resolution
    /// TRB: time from the previous reference to this B-VOP; of frames or of both fields.
    std::array<Packed<uint32_t>, 2> distances{kNoDistance, kNoDistance};
    /// TRD: time from the previous to the next reference, in the same form.
    std::array<Packed<uint32_t>, 2> referenceDistances{kNoDistance, kNoDistance};
    std::array<std::byte, 2> flags{};            ///< `Flags`
    uint8_t profileAndLevel = 0;                 ///< profile_and_level_indication
    uint8_t version = 0;                         ///< video_object_layer_verid
    Packed<uint16_t> width{};                    ///< video_object_layer_width
    Packed<uint16_t> height{};                   ///< video_object_layer_height
    std::array<std::byte, 2> sprite{};           ///< `Sprite`
    std::array<std::byte, 16> warpingVectors{};  ///< of the sprite's warping points
    FCodes fCodes{};
    uint16_t feedbackNumber = 0;  ///< identifies the picture in status reports
    std::array<uint16_t, 2> reserved58{};
};
static_assert(sizeof(HostMpeg4Parameters) == 62 && offsetof(HostMpeg4Parameters, distances) == 13 &&
              offsetof(HostMpeg4Parameters, width) == 33 && offsetof(HostMpeg4Parameters, fCodes) == 55);

/// What a status report says about a picture.
struct HostMpeg4Status {
    uint16_t feedbackNumber = 0;
    std::array<uint8_t, 5> reserved2{};
    uint8_t buffer = kAllBuffers;
    uint8_t status = 0;  ///< 0: no error
    uint8_t reserved9 = 0;
    uint16_t affectedMacroblocks = 0;
};
static_assert(sizeof(HostMpeg4Status) == 12);

/// Picture parameters for `profile::kMpeg4Vendor`, in a layout that is mostly the engine's own. Fields that
/// `HostMpeg4Parameters` has, too, hold the same.
struct HostMpeg4PrivateParameters {
    Packed<uint32_t> picture{};
    Packed<uint32_t> forwardReference{};
    Packed<uint32_t> backwardReference{};
    Packed<uint32_t> feedbackNumber{};
    std::array<std::byte, 4> reserved16{};
    std::array<uint8_t, 3> stream{};  ///< profile and level, version, and one more byte
    Packed<uint16_t> width{};
    Packed<uint16_t> height{};
    Packed<uint16_t> timeResolution{};
    Packed<uint16_t> flags{};
    std::array<std::byte, 2> reserved31{};
    uint8_t hasMatrices = 0;
    std::array<uint8_t, 64> intraMatrix{};
    std::array<uint8_t, 64> interMatrix{};
    uint8_t spriteEnabled = 0;
    std::array<Packed<uint16_t>, 4> spriteGeometry{};
    std::array<uint8_t, 4> sprite{};
    Packed<uint32_t> options{};  ///< passed on to the engine, which knows the lowest three bits
    uint8_t lastOption = 0;
    std::array<std::byte, 76> reserved180{};
};
static_assert(sizeof(HostMpeg4PrivateParameters) == 256 &&
              offsetof(HostMpeg4PrivateParameters, width) == 23 &&
              offsetof(HostMpeg4PrivateParameters, hasMatrices) == 33 &&
              offsetof(HostMpeg4PrivateParameters, spriteEnabled) == 162 &&
              offsetof(HostMpeg4PrivateParameters, options) == 175);

/// What a status report says about a picture of `profile::kMpeg4Vendor`.
struct HostMpeg4PrivateStatus {
    uint16_t feedbackNumber = 0;
    uint16_t picture = 0;
    uint8_t reserved4 = 0;
    uint8_t buffer = kAllBuffers;
    uint8_t status = 0;  ///< 0: no error
    uint8_t reserved7 = 0;
    uint16_t affectedMacroblocks = 0;
};
static_assert(sizeof(HostMpeg4PrivateStatus) == 10);

}  // namespace mmd
