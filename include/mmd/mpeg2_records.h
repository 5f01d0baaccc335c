#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"
#include "mmd/picture_records.h"

// Buffers in which applications describe MPEG-2 and MPEG-1 pictures to a decoder. Comments name the syntax
// elements of the standard that fields hold. Fields without one always have their first value.

namespace mmd {

/// Picture parameters: the contents of a `HostDecodeBuffer::Parameters` buffer.
struct HostMpeg2Parameters {
    static constexpr uint16_t kNoPicture = 0xFFFF;  ///< the picture has no such reference

    /// Values of picture_structure.
    enum Structure : uint8_t { kTopField = 1, kBottomField = 2, kFrame = 3 };

    /// f_code of each direction; 15: not used.
    struct FCodes {
        uint16_t backwardVertical : 4 = 15;
        uint16_t backwardHorizontal : 4 = 15;
        uint16_t forwardVertical : 4 = 15;
        uint16_t forwardHorizontal : 4 = 15;
    };

    struct Coding {
        uint16_t reserved : 3 = 0;
        uint16_t progressiveFrame : 1 = 0;       ///< progressive_frame
        uint16_t chroma420 : 1 = 0;              ///< chroma_420_type
        uint16_t repeatFirstField : 1 = 0;       ///< repeat_first_field
        uint16_t alternateScan : 1 = 0;          ///< alternate_scan
        uint16_t intraVlcFormat : 1 = 0;         ///< intra_vlc_format
        uint16_t nonlinearQuantizer : 1 = 0;     ///< q_scale_type
        uint16_t concealmentVectors : 1 = 0;     ///< concealment_motion_vectors
        uint16_t framePredictionAndDct : 1 = 0;  ///< frame_pred_frame_dct
        uint16_t topFieldFirst : 1 = 0;          ///< top_field_first
        uint16_t structure : 2 = kFrame;         ///< picture_structure
        uint16_t intraDcPrecision : 2 = 0;       ///< intra_dc_precision
    };

    uint16_t picture = 0;  ///< The target. Surfaces are given by the index that the application gives them.
    uint16_t deblockedPicture = 0;
    uint16_t forwardReference = kNoPicture;   ///< the previous reference picture
    uint16_t backwardReference = kNoPicture;  ///< the next one in output order
    uint16_t widthInMacroblocksMinus1 = 0;
    uint16_t heightInMacroblocksMinus1 = 0;  ///< of the field if the picture is one
    uint8_t macroblockWidthMinus1 = 15;
    uint8_t macroblockHeightMinus1 = 15;
    uint8_t blockWidthMinus1 = 7;
    uint8_t blockHeightMinus1 = 7;
    uint8_t bitsPerSampleMinus1 = 7;
    uint8_t structure = kFrame;  ///< picture_structure
    uint8_t isSecondField = 0;
    uint8_t isIntra = 0;                ///< 1: I picture
    uint8_t hasBackwardPrediction = 0;  ///< 1: B picture
    uint8_t bidirectionalAveraging = 0;
    uint8_t vectorPrecision = 0;
    uint8_t chromaFormat = 1;  ///< chroma_format
    uint8_t fixedScan = 1;
    uint8_t scanMethod = 0;  ///< alternate_scan
    std::array<uint8_t, 11> reserved26{};
    uint8_t reservedBits = 0;  ///< passed on to the engine
    FCodes fCodes{};
    Coding coding{};
    std::array<uint8_t, 2> reserved42{};
};
static_assert(sizeof(HostMpeg2Parameters) == 44 && offsetof(HostMpeg2Parameters, structure) == 17 &&
              offsetof(HostMpeg2Parameters, reservedBits) == 37 &&
              offsetof(HostMpeg2Parameters, coding) == 40);

/// Inverse-quantisation matrices of MPEG-2 and MPEG-4: the contents of a `HostDecodeBuffer::Matrices` buffer.
/// For intra and for other blocks, then the same for chroma, which are ignored.
struct HostMpegMatrices {
    /// 1: the matrix is valid. Else the last one stays with MPEG-2, and the standard's applies with MPEG-4.
    std::array<uint8_t, 4> isNew{};
    std::array<std::array<uint16_t, 64>, 4> coefficients{};  ///< in zig-zag order
};
static_assert(sizeof(HostMpegMatrices) == 516);

/// Where a slice lies in the bitstream buffer. Slice control of MPEG-2 and VC-1 is an array of these.
struct HostSlice {
    uint16_t column = 0;          ///< of the first macroblock
    uint16_t row = 0;             ///< in macroblocks
    Packed<uint32_t> bits{};      ///< length of the slice
    Packed<uint32_t> location{};  ///< bytes from the start of the bitstream buffer
    uint8_t startCodeBits = 0;
    uint8_t reserved13 = 0;
    uint16_t firstMacroblockBit = 0;  ///< bits from the slice's start to its first macroblock
    uint16_t macroblocks = 0;
    uint16_t quantizerScale = 0;  ///< quantiser_scale_code
    uint16_t chopping = 0;        ///< which part of the slice the buffer holds: `HostShortSlice::Chopping`

    /// Whether the buffer has the slice's start.
    constexpr bool HasStart() const {
        return chopping != HostShortSlice::kEnd && chopping != HostShortSlice::kMiddle;
    }
};
static_assert(sizeof(HostSlice) == 22 && offsetof(HostSlice, location) == 8);

}  // namespace mmd
