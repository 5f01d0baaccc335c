#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/hevc_records.h"

namespace mmd {

/// What the engine reads of an HEVC picture.
struct HevcPictureRecord {
    static constexpr size_t kReferences = HostHevcParameters::kReferences;

    struct SequenceFlags {
        uint32_t scalingLists : 1 = 0;
        uint32_t asymmetricPartitions : 1 = 0;
        uint32_t sampleAdaptiveOffset : 1 = 0;
        uint32_t pcm : 1 = 0;
        uint32_t pcmLoopFilterDisabled : 1 = 0;
        uint32_t longTermPresent : 1 = 0;
        uint32_t temporalVectors : 1 = 0;
        uint32_t strongIntraSmoothing : 1 = 0;
        uint32_t separateColorPlanes : 1 = 0;
        uint32_t engineMark : 1 = 0;  ///< for the engines with `DecodeFeature::HevcMark`
        uint32_t reserved : 22 = 0;
    };
    struct PictureFlags {
        uint32_t dependentSlices : 1 = 0;
        uint32_t outputFlagPresent : 1 = 0;
        uint32_t signHiding : 1 = 0;
        uint32_t cabacInitPresent : 1 = 0;
        uint32_t coding : 16 = 0;  ///< `HostHevcParameters::Coding`
        uint32_t reserved : 12 = 0;
    };
    /// How ten-bit samples come out. Bytes of 0 or 1; all are 0 in eight-bit streams.
    struct Output {
        std::array<uint8_t, 2> asCoded{};
        std::array<uint8_t, 2> converted{};
    };

    SequenceFlags sequenceFlags{};
    PictureFlags pictureFlags{};
    uint8_t chromaFormat = 0;
    uint8_t bitDepthLumaMinus8 = 0;
    uint8_t bitDepthChromaMinus8 = 0;
    uint8_t log2MaxOrderCountLsbMinus4 = 0;
    uint8_t maxPicturesMinus1 = 0;
    uint8_t log2MinCodingBlockMinus3 = 0;
    uint8_t log2DiffCodingBlock = 0;
    uint8_t log2MinTransformBlockMinus2 = 0;
    uint8_t log2DiffTransformBlock = 0;
    uint8_t transformDepthInter = 0;
    uint8_t transformDepthIntra = 0;
    uint8_t pcmBitDepthLumaMinus1 = 0;
    uint8_t pcmBitDepthChromaMinus1 = 0;
    uint8_t log2MinPcmBlockMinus3 = 0;
    uint8_t log2DiffPcmBlock = 0;
    uint8_t extraSliceHeaderBits = 0;
    uint8_t shortTermSets = 0;
    uint8_t longTermPictures = 0;
    std::array<uint8_t, 2> activeReferencesMinus1{};
    int8_t cbQpOffset = 0;
    int8_t crQpOffset = 0;
    int8_t betaOffsetDiv2 = 0;
    int8_t tcOffsetDiv2 = 0;
    uint8_t qpDeltaDepth = 0;
    uint8_t tileColumnsMinus1 = 0;
    uint8_t tileRowsMinus1 = 0;
    uint8_t log2MergeLevelMinus2 = 0;
    std::array<uint16_t, 19> columnWidthsMinus1{};
    std::array<uint16_t, 21> rowHeightsMinus1{};
    int8_t initQpMinus26 = 0;
    uint8_t predictedSetEntries = 0;
    uint8_t picture = 0;
    uint8_t reserved119 = 0;
    int32_t orderCount = 0;
    std::array<uint8_t, kReferences> references{};
    uint8_t reserved139 = 0;
    std::array<int32_t, kReferences> referenceOrderCounts{};
    uint32_t reserved200 = 0;
    std::array<std::array<uint8_t, HostHevcParameters::kUsedReferences>, 3> usedReferences{};
    std::array<uint8_t, 6> dc16x16{};  ///< of the scaling lists, which have a buffer of their own
    std::array<uint8_t, 2> dc32x32{};
    uint8_t mark = 255;
    uint8_t reserved237 = 0;
    Output output{};
    std::array<uint8_t, 34> reserved242{};
};
static_assert(sizeof(HevcPictureRecord) == 276 && offsetof(HevcPictureRecord, cbQpOffset) == 28 &&
              offsetof(HevcPictureRecord, initQpMinus26) == 116 &&
              offsetof(HevcPictureRecord, usedReferences) == 204 &&
              offsetof(HevcPictureRecord, output) == 238);

/// Takes over what the application's record has. Scaling lists, output and the engine's mark are left alone.
void FillPictureRecord(const HostHevcParameters& host, HevcPictureRecord& record);

}  // namespace mmd
