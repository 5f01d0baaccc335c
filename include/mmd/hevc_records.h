#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/picture_records.h"

// The buffers in which applications describe HEVC pictures, and what they are told of them afterwards. Names
// follow the syntax elements of the standard.

namespace mmd {

/// Picture parameters.
struct HostHevcParameters {
    static constexpr size_t kReferences = 15;
    static constexpr size_t kUsedReferences = 8;  ///< of each kind
    static constexpr uint8_t kNoReference = 0xFF;

    struct Format {
        uint16_t chromaFormat : 2 = 1;
        uint16_t separateColorPlanes : 1 = 0;
        uint16_t bitDepthLumaMinus8 : 3 = 0;
        uint16_t bitDepthChromaMinus8 : 3 = 0;
        uint16_t log2MaxOrderCountLsbMinus4 : 4 = 0;
        uint16_t noReordering : 1 = 0;
        uint16_t noBiprediction : 1 = 0;
        uint16_t reserved : 1 = 0;
    };

    struct Tools {
        uint32_t scalingLists : 1 = 0;
        uint32_t asymmetricPartitions : 1 = 0;
        uint32_t sampleAdaptiveOffset : 1 = 0;
        uint32_t pcm : 1 = 0;
        uint32_t pcmBitDepthLumaMinus1 : 4 = 0;
        uint32_t pcmBitDepthChromaMinus1 : 4 = 0;
        uint32_t log2MinPcmBlockMinus3 : 2 = 0;
        uint32_t log2DiffPcmBlock : 2 = 0;
        uint32_t pcmLoopFilterDisabled : 1 = 0;
        uint32_t longTermPresent : 1 = 0;
        uint32_t temporalVectors : 1 = 0;
        uint32_t strongIntraSmoothing : 1 = 0;
        uint32_t dependentSlices : 1 = 0;
        uint32_t outputFlagPresent : 1 = 0;
        uint32_t extraSliceHeaderBits : 3 = 0;
        uint32_t signHiding : 1 = 0;
        uint32_t cabacInitPresent : 1 = 0;
        uint32_t reserved : 5 = 0;
    };

    struct Coding {
        uint16_t constrainedIntra : 1 = 0;
        uint16_t transformSkip : 1 = 0;
        uint16_t qpDelta : 1 = 0;
        uint16_t sliceChromaQpOffsets : 1 = 0;
        uint16_t weightedPrediction : 1 = 0;
        uint16_t weightedBiprediction : 1 = 0;
        uint16_t transquantBypass : 1 = 0;
        uint16_t tiles : 1 = 0;
        uint16_t entropySync : 1 = 0;
        uint16_t uniformTiles : 1 = 0;
        uint16_t loopFilterAcrossTiles : 1 = 0;
        uint16_t loopFilterAcrossSlices : 1 = 0;
        uint16_t deblockingOverride : 1 = 0;
        uint16_t deblockingDisabled : 1 = 0;
        uint16_t listChangesPresent : 1 = 0;
        uint16_t sliceExtensionPresent : 1 = 0;
    };

    struct Kind {
        uint16_t randomAccess : 1 = 0;
        uint16_t idr : 1 = 0;
        uint16_t intra : 1 = 0;
        uint16_t reserved : 13 = 0;
    };

    uint16_t widthInMinBlocks = 0;
    uint16_t heightInMinBlocks = 0;
    Format format{};
    HostPicture picture{};
    uint8_t maxPicturesMinus1 = 0;  ///< that the stream keeps, the current one included
    uint8_t log2MinCodingBlockMinus3 = 0;
    uint8_t log2DiffCodingBlock = 0;
    uint8_t log2MinTransformBlockMinus2 = 0;
    uint8_t log2DiffTransformBlock = 0;
    uint8_t transformDepthInter = 0;
    uint8_t transformDepthIntra = 0;
    uint8_t shortTermSets = 0;
    uint8_t longTermPictures = 0;
    std::array<uint8_t, 2> activeReferencesMinus1{};
    int8_t initQpMinus26 = 0;
    uint8_t predictedSetEntries = 0;  ///< of the set from which the first slice predicts its own
    uint16_t referenceSetBits = 0;    ///< that the set takes up in the first slice
    uint16_t reserved22 = 0;
    Tools tools{};
    Coding coding{};
    Kind kind{};
    int8_t cbQpOffset = 0;
    int8_t crQpOffset = 0;
    uint8_t tileColumnsMinus1 = 0;
    uint8_t tileRowsMinus1 = 0;
    std::array<uint16_t, 19> columnWidthsMinus1{};
    std::array<uint16_t, 21> rowHeightsMinus1{};
    uint8_t qpDeltaDepth = 0;
    int8_t betaOffsetDiv2 = 0;
    int8_t tcOffsetDiv2 = 0;
    uint8_t log2MergeLevelMinus2 = 0;
    int32_t orderCount = 0;
    std::array<HostPicture, kReferences> references{};
    uint8_t reserved139 = 0;
    std::array<int32_t, kReferences> referenceOrderCounts{};
    /// What the picture refers to, as places in `references`: earlier pictures, later ones and those that are
    /// kept for long.
    std::array<std::array<uint8_t, kUsedReferences>, 3> usedReferences{};
    uint32_t reserved224 = 0;
    uint32_t feedbackNumber = 0;
};
static_assert(sizeof(HostHevcParameters) == 232 && offsetof(HostHevcParameters, tools) == 24 &&
              offsetof(HostHevcParameters, columnWidthsMinus1) == 36 &&
              offsetof(HostHevcParameters, orderCount) == 120 &&
              offsetof(HostHevcParameters, usedReferences) == 200);

/// Inverse-quantisation matrices, in the order in which streams carry them. The first three have lists for
/// intra Y, Cb and Cr, then inter.
struct HostHevcMatrices {
    std::array<std::array<uint8_t, 16>, 6> lists4x4{};
    std::array<std::array<uint8_t, 64>, 6> lists8x8{};
    std::array<std::array<uint8_t, 64>, 6> lists16x16{};
    std::array<std::array<uint8_t, 64>, 2> lists32x32{};  ///< intra, inter
    std::array<uint8_t, 6> dc16x16{};
    std::array<uint8_t, 2> dc32x32{};
};
static_assert(sizeof(HostHevcMatrices) == 1000);

/// A picture's line in the status reports.
struct HostHevcStatus {
    uint16_t feedbackNumber = 0;
    HostPicture picture{};
    uint8_t buffer = kAllBuffers;
    uint8_t status = 0;  ///< 0: no error
    uint8_t reserved = 0;
    uint16_t affectedBlocks = 0;
};
static_assert(sizeof(HostHevcStatus) == 8);

}  // namespace mmd
