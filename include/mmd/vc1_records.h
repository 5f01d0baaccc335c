#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/picture_records.h"

// Buffers in which applications describe pictures of VC-1 (advanced profile) and WMV 9 (simple and main
// profile) to a decoder, and the status report on them.

namespace mmd {

/// Picture parameters: the contents of a `HostDecodeBuffer::Parameters` buffer. The record was made for older
/// codecs, and many of its fields mean something else here. Surfaces are given by the index that the
/// application gives them.
struct HostVc1Parameters {
    static constexpr uint16_t kNoPicture = 0xFFFF;  ///< the picture has no such reference

    struct Profile {
        uint8_t reserved : 3 = 0;
        uint8_t isAdvanced : 1 = 0;  ///< 1: VC-1, advanced profile; 0: simple or main profile
        /// 1: `lumaScale` and `lumaShift` are applied to references.
        uint8_t intensityCompensation : 1 = 0;
        uint8_t residualOptions : 3 = 0;
    };

    /// From applications that know this library: profile and an option of the engine.
    struct Choice {
        uint8_t profile : 2 = 0;
        uint8_t engineOption : 1 = 0;
        uint8_t reserved : 4 = 0;
        uint8_t isOn : 1 = 0;  ///< 1: the other fields are valid
    };

    uint16_t picture = 0;                     ///< the target
    uint16_t deblockedPicture = 0;            ///< only returned in status reports
    uint16_t forwardReference = kNoPicture;   ///< the previous reference picture
    uint16_t backwardReference = kNoPicture;  ///< the next one in output order
    uint16_t widthMinus1 = 0;  ///< in pixels for the advanced profile, else in macroblocks, as the height
    uint16_t heightMinus1 = 0;
    std::array<uint8_t, 5> reserved12{15, 15, 7, 7, 7};
    uint8_t structure = 3;  ///< 1: top field, 2: bottom field, 3: frame
    uint8_t isSecondField = 0;
    uint8_t isIntra = 0;
    uint8_t hasBackwardPrediction = 0;
    Profile profile{};
    uint8_t vectorPrecision = 0;
    uint8_t chromaFormat = 1;
    uint8_t feedbackNumberHigh = 0;  ///< identifies the picture in status reports, with the next one
    uint8_t feedbackNumberLow = 0;
    uint8_t readbackRequests = 0;
    uint8_t roundingControl = 0;
    // Syntax elements of the sequence and entry point headers, packed as the engine wants them.
    uint8_t sequenceTools = 0;
    uint8_t quantizerAndFrames = 0;
    uint8_t extrapolation = 0;
    uint8_t filters = 0;
    uint8_t display = 0;
    uint8_t reserved33 = 0;
    uint8_t rangeMapping = 0;
    std::array<uint8_t, 2> reserved35{};
    uint8_t quantizer = 0;
    uint16_t lumaScale = 32;
    uint16_t lumaShift = 0;
    uint8_t reserved42 = 0;
    Choice choice{};

    constexpr uint16_t FeedbackNumber() const {
        return static_cast<uint16_t>(feedbackNumberHigh << 8 | feedbackNumberLow);
    }
};
static_assert(sizeof(HostVc1Parameters) == 44 && offsetof(HostVc1Parameters, profile) == 21 &&
              offsetof(HostVc1Parameters, sequenceTools) == 28 &&
              offsetof(HostVc1Parameters, quantizer) == 37);

/// What a status report says about a picture.
struct HostVc1Status {
    uint16_t feedbackNumber = 0;
    uint16_t picture = 0;
    uint16_t deblockedPicture = 0;
    uint8_t structure = 0;
    uint8_t buffer = kAllBuffers;
    uint8_t status = 0;  ///< 0: no error
    uint8_t reserved9 = 0;
    uint16_t affectedMacroblocks = 0;
};
static_assert(sizeof(HostVc1Status) == 12);

}  // namespace mmd
