#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"
#include "mmd/picture_records.h"

// The buffers in which applications describe MPEG-4 pictures, and what they are told of them afterwards.
// Names follow the syntax elements of the standard.

namespace mmd {

/// Picture parameters.
struct HostMpeg4Parameters {
    static constexpr uint16_t kNoPicture = 0xFFFF;
    static constexpr uint32_t kNoDistance = 255;

    struct Flags {
        uint16_t postProcessing : 2 = 0;
        uint16_t interlaced : 1 = 0;
        uint16_t hasMatrices : 1 = 0;
        uint16_t quarterSample : 1 = 0;
        uint16_t withoutResyncMarkers : 1 = 0;
        uint16_t dataPartitioned : 1 = 0;
        uint16_t reversibleVlc : 1 = 0;
        uint16_t reducedResolution : 1 = 0;
        uint16_t coded : 1 = 1;
        uint16_t roundingType : 1 = 0;
        uint16_t intraDcVlcThreshold : 3 = 0;
        uint16_t topFieldFirst : 1 = 0;
        uint16_t alternateScan : 1 = 0;
    };
    struct Sprite {
        uint16_t enabled : 2 = 0;
        uint16_t warpingPoints : 6 = 0;
        uint16_t warpingAccuracy : 2 = 0;
        uint16_t reserved : 6 = 0;
    };
    struct FCodes {
        uint8_t forward : 3 = 0;
        uint8_t backward : 3 = 0;
        uint8_t reserved : 2 = 0;
    };

    uint8_t shortHeader = 0;
    uint8_t codingType = 0;
    uint8_t quantizer = 0;
    Packed<uint16_t> picture{};  ///< surfaces by the index that the application gave them
    Packed<uint16_t> deblockedPicture{};
    Packed<uint16_t> forwardReference{kNoPicture};
    Packed<uint16_t> backwardReference{kNoPicture};
    Packed<uint16_t> timeResolution{};
    /// From the earlier reference to a B picture, and to the later reference; of frames or of both fields.
    std::array<Packed<uint32_t>, 2> distances{kNoDistance, kNoDistance};
    std::array<Packed<uint32_t>, 2> referenceDistances{kNoDistance, kNoDistance};
    std::array<std::byte, 2> flags{};  ///< `Flags`
    uint8_t profileAndLevel = 0;
    uint8_t version = 0;
    Packed<uint16_t> width{};
    Packed<uint16_t> height{};
    std::array<std::byte, 2> sprite{};  ///< `Sprite`
    std::array<std::byte, 16> warpingVectors{};
    FCodes fCodes{};
    uint16_t feedbackNumber = 0;
    std::array<uint16_t, 2> reserved58{};
};
static_assert(sizeof(HostMpeg4Parameters) == 62 && offsetof(HostMpeg4Parameters, distances) == 13 &&
              offsetof(HostMpeg4Parameters, width) == 33 && offsetof(HostMpeg4Parameters, fCodes) == 55);

/// The report on a picture.
struct HostMpeg4Status {
    uint16_t feedbackNumber = 0;
    std::array<uint8_t, 5> reserved2{};
    uint8_t buffer = kAllBuffers;
    uint8_t status = 0;
    uint8_t reserved9 = 0;
    uint16_t affectedMacroblocks = 0;
};
static_assert(sizeof(HostMpeg4Status) == 12);

/// Picture parameters in a layout of their own, where most of it is as the engine wants it.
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
    Packed<uint32_t> options{};  ///< three bits
    uint8_t lastOption = 0;
    std::array<std::byte, 76> reserved180{};
};
static_assert(sizeof(HostMpeg4PrivateParameters) == 256 &&
              offsetof(HostMpeg4PrivateParameters, width) == 23 &&
              offsetof(HostMpeg4PrivateParameters, hasMatrices) == 33 &&
              offsetof(HostMpeg4PrivateParameters, spriteEnabled) == 162 &&
              offsetof(HostMpeg4PrivateParameters, options) == 175);

/// The report to applications that use it.
struct HostMpeg4PrivateStatus {
    uint16_t feedbackNumber = 0;
    uint16_t picture = 0;
    uint8_t reserved4 = 0;
    uint8_t buffer = kAllBuffers;
    uint8_t status = 0;
    uint8_t reserved7 = 0;
    uint16_t affectedMacroblocks = 0;
};
static_assert(sizeof(HostMpeg4PrivateStatus) == 10);

}  // namespace mmd
