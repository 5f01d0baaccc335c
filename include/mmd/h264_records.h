#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"
#include "mmd/picture_records.h"

// The buffers in which applications describe H.264 pictures, and what they are told of them afterwards. Names
// follow the syntax elements of the standard.

namespace mmd {

/// Picture parameters.
struct HostH264Parameters {
    static constexpr size_t kReferences = 16;

    struct Flags {
        uint16_t fieldPicture : 1 = 0;
        uint16_t mbAdaptiveFields : 1 = 0;
        uint16_t residualColorTransform : 1 = 0;
        uint16_t spForSwitch : 1 = 0;
        uint16_t chromaFormat : 2 = 0;
        uint16_t isReference : 1 = 0;
        uint16_t constrainedIntra : 1 = 0;
        uint16_t weightedPrediction : 1 = 0;
        uint16_t weightedBipredIdc : 2 = 0;
        uint16_t mbsConsecutive : 1 = 0;
        uint16_t frameMbsOnly : 1 = 0;
        uint16_t transform8x8 : 1 = 0;
        uint16_t minLumaBipredSize8x8 : 1 = 0;
        uint16_t isIntra : 1 = 0;
    };

    /// Some applications name the profile and the level that the engine is to assume.
    struct Profile {
        uint8_t level : 6 = 0;
        uint8_t index : 2 = 0;
    };
    struct Options {
        uint8_t forPicture : 2 = 0;  ///< handed on with the picture
        uint8_t forEngine : 1 = 0;   ///< handed on with the submission
        uint8_t reserved : 4 = 0;
        uint8_t hasProfile : 1 = 0;  ///< else neither of the above counts
    };

    uint16_t widthInMbsMinus1 = 0;
    uint16_t heightInMbsMinus1 = 0;  ///< of the frame; some applications give a field's
    HostPicture picture{};
    uint8_t referenceFrames = 0;
    Flags flags{};
    uint8_t bitDepthLumaMinus8 = 0;
    uint8_t bitDepthChromaMinus8 = 0;
    uint16_t zigZagLists = 0;  ///< not 0 in the low four bits: scaling lists are in the order of coefficients
    uint32_t feedbackNumber = 0;
    std::array<HostPicture, kReferences> references{};
    std::array<int32_t, 2> orderCounts{};  ///< of the top and the bottom field
    std::array<std::array<int32_t, 2>, kReferences> referenceOrderCounts{};
    int8_t initQsMinus26 = 0;
    int8_t chromaQpOffset = 0;
    int8_t secondChromaQpOffset = 0;
    uint8_t isComplete = 0;  ///< what follows is filled in, too
    int8_t initQpMinus26 = 0;
    std::array<uint8_t, 2> activeReferencesMinus1{};
    Profile profile{};
    std::array<uint16_t, kReferences> frameNums{};  ///< or indices of those that are kept for long
    uint32_t usedForReference = 0;                  ///< a bit for each field of each reference
    uint16_t nonExistingFrames = 0;
    uint16_t frameNum = 0;
    uint8_t log2MaxFrameNumMinus4 = 0;
    uint8_t orderCountType = 0;
    uint8_t log2MaxOrderCountLsbMinus4 = 0;
    uint8_t deltaOrderAlwaysZero = 0;
    uint8_t direct8x8Inference = 0;
    uint8_t entropyCoding = 0;
    uint8_t orderPresent = 0;
    uint8_t sliceGroupsMinus1 = 0;
    uint8_t sliceGroupMapType = 0;
    uint8_t deblockingControlPresent = 0;
    uint8_t redundantCountPresent = 0;
    Options options{};
    uint16_t sliceGroupChangeRateMinus1 = 0;
    std::array<uint8_t, 810> sliceGroupMap{};
};
static_assert(sizeof(HostH264Parameters) == 1040 && offsetof(HostH264Parameters, feedbackNumber) == 12 &&
              offsetof(HostH264Parameters, initQsMinus26) == 168 &&
              offsetof(HostH264Parameters, usedForReference) == 208 &&
              offsetof(HostH264Parameters, options) == 227 &&
              offsetof(HostH264Parameters, sliceGroupMap) == 230);

/// Streams of several views have this in the place of the slice groups' map.
struct HostH264Views {
    static constexpr size_t kMostViews = 16;

    /// What each view may refer to.
    struct References {
        std::array<uint8_t, kMostViews> counts{};
        std::array<std::array<Packed<uint16_t>, kMostViews>, kMostViews> views{};
    };

    uint8_t viewsMinus1 = 0;
    std::array<Packed<uint16_t>, kMostViews> viewIds{};
    std::array<References, 4> references{};  ///< lists 0 and 1 of anchor pictures, then of the others
    Packed<uint16_t> currentView{};
    uint8_t isAnchor = 0;
    uint8_t interView = 0;
    std::array<Packed<uint16_t>, kMostViews> viewList{};
};
static_assert(sizeof(HostH264Views) == 2411 - offsetof(HostH264Parameters, sliceGroupMap) &&
              offsetof(HostH264Views, currentView) == 2375 - offsetof(HostH264Parameters, sliceGroupMap));

/// Inverse-quantisation matrices.
struct HostH264Matrices {
    std::array<std::array<uint8_t, 16>, 6> lists4x4{};  ///< intra Y, Cb and Cr, then inter
    std::array<std::array<uint8_t, 64>, 2> lists8x8{};  ///< intra Y, inter Y
};
static_assert(sizeof(HostH264Matrices) == 224);

/// A picture's line in the status reports.
struct HostH264Status {
    static constexpr uint8_t kPictureDecoding = 1;

    uint32_t feedbackNumber = 0;
    HostPicture picture{};
    uint8_t fieldPicture = 0;
    uint8_t function = kPictureDecoding;
    uint8_t buffer = kAllBuffers;
    uint8_t status = 0;  ///< 0: no error
    uint8_t reserved = 0;
    uint16_t affectedMacroblocks = 0;
};
static_assert(sizeof(HostH264Status) == 12);

}  // namespace mmd
