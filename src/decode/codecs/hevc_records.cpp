#include "decode/codecs/hevc_records.h"

#include <algorithm>
#include <bit>

namespace mmd {
namespace {

void FillFlags(const HostHevcParameters& host, HevcPictureRecord& record) {
    const HostHevcParameters::Tools& tools = host.tools;
    record.sequenceFlags = {
        .scalingLists = tools.scalingLists,
        .asymmetricPartitions = tools.asymmetricPartitions,
        .sampleAdaptiveOffset = tools.sampleAdaptiveOffset,
        .pcm = tools.pcm,
        .pcmLoopFilterDisabled = tools.pcmLoopFilterDisabled,
        .longTermPresent = tools.longTermPresent,
        .temporalVectors = tools.temporalVectors,
        .strongIntraSmoothing = tools.strongIntraSmoothing,
        .separateColorPlanes = host.format.separateColorPlanes,
        .engineMark = record.sequenceFlags.engineMark,  // depends on the GPU, so it stays
    };
    record.pictureFlags = {
        .dependentSlices = tools.dependentSlices,
        .outputFlagPresent = tools.outputFlagPresent,
        .signHiding = tools.signHiding,
        .cabacInitPresent = tools.cabacInitPresent,
        .coding = std::bit_cast<uint16_t>(host.coding),  // the engine has the same bits
    };
}

}  // namespace

void FillPictureRecord(const HostHevcParameters& host, HevcPictureRecord& record) {
    const HostHevcParameters::Tools& tools = host.tools;
    FillFlags(host, record);
    record.chromaFormat = host.format.chromaFormat;
    record.bitDepthLumaMinus8 = host.format.bitDepthLumaMinus8;
    record.bitDepthChromaMinus8 = host.format.bitDepthChromaMinus8;
    record.log2MaxOrderCountLsbMinus4 = host.format.log2MaxOrderCountLsbMinus4;
    record.maxPicturesMinus1 = host.maxPicturesMinus1;
    record.log2MinCodingBlockMinus3 = host.log2MinCodingBlockMinus3;
    record.log2DiffCodingBlock = host.log2DiffCodingBlock;
    record.log2MinTransformBlockMinus2 = host.log2MinTransformBlockMinus2;
    record.log2DiffTransformBlock = host.log2DiffTransformBlock;
    record.transformDepthInter = host.transformDepthInter;
    record.transformDepthIntra = host.transformDepthIntra;
    record.pcmBitDepthLumaMinus1 = tools.pcmBitDepthLumaMinus1;
    record.pcmBitDepthChromaMinus1 = tools.pcmBitDepthChromaMinus1;
    record.log2MinPcmBlockMinus3 = tools.log2MinPcmBlockMinus3;
    record.log2DiffPcmBlock = tools.log2DiffPcmBlock;
    record.extraSliceHeaderBits = tools.extraSliceHeaderBits;
    record.shortTermSets = host.shortTermSets;
    record.longTermPictures = host.longTermPictures;
    record.activeReferencesMinus1 = host.activeReferencesMinus1;
    record.cbQpOffset = host.cbQpOffset;
    record.crQpOffset = host.crQpOffset;
    record.betaOffsetDiv2 = host.betaOffsetDiv2;
    record.tcOffsetDiv2 = host.tcOffsetDiv2;
    record.qpDeltaDepth = host.qpDeltaDepth;
    record.tileColumnsMinus1 = host.tileColumnsMinus1;
    record.tileRowsMinus1 = host.tileRowsMinus1;
    record.log2MergeLevelMinus2 = host.log2MergeLevelMinus2;
    record.columnWidthsMinus1 = host.columnWidthsMinus1;
    record.rowHeightsMinus1 = host.rowHeightsMinus1;
    record.initQpMinus26 = host.initQpMinus26;
    record.predictedSetEntries = host.predictedSetEntries;

    record.picture = host.picture.index;
    record.orderCount = host.orderCount;
    std::ranges::transform(host.references, record.references.begin(),
                           [](HostPicture reference) { return reference.index; });
    record.referenceOrderCounts = host.referenceOrderCounts;
    record.usedReferences = host.usedReferences;
}

}  // namespace mmd
