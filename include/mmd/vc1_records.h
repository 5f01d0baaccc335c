#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/picture_records.h"

// The buffers in which applications describe pictures of VC-1 and its forerunner, and what they are told of
// them afterwards.

namespace mmd {

/// Picture parameters. The record is that of older codecs; most of its fields mean something else here.
struct HostVc1Parameters {
    static constexpr uint16_t kNoPicture = 0xFFFF;

    struct Profile {
        uint8_t reserved : 3 = 0;
        uint8_t isAdvanced : 1 = 0;
        uint8_t intensityCompensation : 1 = 0;
        uint8_t residualOptions : 3 = 0;
    };

    /// Lets the application choose the profile and an option of the engine.
    struct Choice {
        uint8_t profile : 2 = 0;
        uint8_t engineOption : 1 = 0;
        uint8_t reserved : 4 = 0;
        uint8_t isOn : 1 = 0;
    };

    uint16_t picture = 0;  ///< surfaces by the index that the application gave them
    uint16_t deblockedPicture = 0;
    uint16_t forwardReference = kNoPicture;
    uint16_t backwardReference = kNoPicture;
    uint16_t widthMinus1 = 0;  ///< in pixels for the advanced profile, else in macroblocks
    uint16_t heightMinus1 = 0;
    std::array<uint8_t, 5> reserved12{15, 15, 7, 7, 7};
    uint8_t structure = 3;  ///< 1 top field, 2 bottom field, 3 frame
    uint8_t isSecondField = 0;
    uint8_t isIntra = 0;
    uint8_t hasBackwardPrediction = 0;
    Profile profile{};
    uint8_t vectorPrecision = 0;
    uint8_t chromaFormat = 1;
    uint8_t feedbackNumberHigh = 0;
    uint8_t feedbackNumberLow = 0;
    uint8_t readbackRequests = 0;
    uint8_t roundingControl = 0;
    // The syntax elements of sequence and entry point, as the engine wants them.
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

/// The report on a picture.
struct HostVc1Status {
    uint16_t feedbackNumber = 0;
    uint16_t picture = 0;
    uint16_t deblockedPicture = 0;
    uint8_t structure = 0;
    uint8_t buffer = kAllBuffers;
    uint8_t status = 0;
    uint8_t reserved9 = 0;
    uint16_t affectedMacroblocks = 0;
};
static_assert(sizeof(HostVc1Status) == 12);

}  // namespace mmd
