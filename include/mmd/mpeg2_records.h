#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"
#include "mmd/picture_records.h"

// The buffers in which applications describe MPEG-2 pictures. Names follow the syntax elements of the
// standard.

namespace mmd {

/// Picture parameters, which serve MPEG-1, too.
struct HostMpeg2Parameters {
    static constexpr uint16_t kNoPicture = 0xFFFF;

    enum Structure : uint8_t { kTopField = 1, kBottomField = 2, kFrame = 3 };

    /// Of motion vectors.
    struct FCodes {
        uint16_t backwardVertical : 4 = 15;
        uint16_t backwardHorizontal : 4 = 15;
        uint16_t forwardVertical : 4 = 15;
        uint16_t forwardHorizontal : 4 = 15;
    };

    struct Coding {
        uint16_t reserved : 3 = 0;
        uint16_t progressiveFrame : 1 = 0;
        uint16_t chroma420 : 1 = 0;
        uint16_t repeatFirstField : 1 = 0;
        uint16_t alternateScan : 1 = 0;
        uint16_t intraVlcFormat : 1 = 0;
        uint16_t nonlinearQuantizer : 1 = 0;
        uint16_t concealmentVectors : 1 = 0;
        uint16_t framePredictionAndDct : 1 = 0;
        uint16_t topFieldFirst : 1 = 0;
        uint16_t structure : 2 = kFrame;
        uint16_t intraDcPrecision : 2 = 0;
    };

    uint16_t picture = 0;  ///< surfaces by the index that the application gave them
    uint16_t deblockedPicture = 0;
    uint16_t forwardReference = kNoPicture;
    uint16_t backwardReference = kNoPicture;
    uint16_t widthInMacroblocksMinus1 = 0;
    uint16_t heightInMacroblocksMinus1 = 0;  ///< of a field in the case of fields
    uint8_t macroblockWidthMinus1 = 15;
    uint8_t macroblockHeightMinus1 = 15;
    uint8_t blockWidthMinus1 = 7;
    uint8_t blockHeightMinus1 = 7;
    uint8_t bitsPerSampleMinus1 = 7;
    uint8_t structure = kFrame;
    uint8_t isSecondField = 0;
    uint8_t isIntra = 0;
    uint8_t hasBackwardPrediction = 0;
    uint8_t bidirectionalAveraging = 0;
    uint8_t vectorPrecision = 0;
    uint8_t chromaFormat = 1;
    uint8_t fixedScan = 1;
    uint8_t scanMethod = 0;
    std::array<uint8_t, 11> reserved26{};
    uint8_t reservedBits = 0;  ///< the engine gets them as they are
    FCodes fCodes{};
    Coding coding{};
    std::array<uint8_t, 2> reserved42{};
};
static_assert(sizeof(HostMpeg2Parameters) == 44 && offsetof(HostMpeg2Parameters, structure) == 17 &&
              offsetof(HostMpeg2Parameters, reservedBits) == 37 &&
              offsetof(HostMpeg2Parameters, coding) == 40);

/// Matrices of MPEG-2 and MPEG-4: those for luma samples of intra and other blocks, then the same for chroma.
struct HostMpegMatrices {
    std::array<uint8_t, 4> isNew{};
    std::array<std::array<uint16_t, 64>, 4> coefficients{};  ///< in zig-zag order
};
static_assert(sizeof(HostMpegMatrices) == 516);

/// Slice control of MPEG-2 and VC-1 is a row of these.
struct HostSlice {
    uint16_t column = 0;  ///< in macroblocks
    uint16_t row = 0;
    Packed<uint32_t> bits{};
    Packed<uint32_t> location{};  ///< in the bitstream buffer
    uint8_t startCodeBits = 0;
    uint8_t reserved13 = 0;
    uint16_t firstMacroblockBit = 0;
    uint16_t macroblocks = 0;
    uint16_t quantizerScale = 0;
    uint16_t chopping = 0;  ///< `HostShortSlice::Chopping`

    constexpr bool HasStart() const {
        return chopping != HostShortSlice::kEnd && chopping != HostShortSlice::kMiddle;
    }
};
static_assert(sizeof(HostSlice) == 22 && offsetof(HostSlice, location) == 8);

}  // namespace mmd
