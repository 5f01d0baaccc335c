/*
 * Describes one HEVC picture of a clip as slice buffers, a parameter record and scaling matrices
 * for a decoder. DescribePicture starts from empty records and calls helpers that write separate
 * parts: sequence values, picture values, references, coding tools and matrices. FillReferences is
 * the one that looks at other pictures of the clip, because it needs their surfaces. Values from a
 * slice header are taken from the picture's first slice.
 */
#include "simulator/player/hevc_records.h"

#include <algorithm>

namespace sim {
namespace {

// Keeps the low eight bits, so 258 would become 2. Callers must pass values that fit.
uint8_t Narrow(uint32_t value) { return static_cast<uint8_t>(value); }
int8_t NarrowSigned(int32_t value) { return static_cast<int8_t>(value); }

void FillSequence(const hevc::SequenceSet& sequence, mmd::HostHevcParameters& parameters) {
    // Sizes are given in smallest coding blocks, whose log2 size is coded minus 3. A coded 0 means
    // blocks of 8 samples, so a width of 1920 becomes 240. The shift drops a remainder, so the
    // size has to be a multiple of the block size.
    const uint32_t log2MinBlock = sequence.log2MinCodingBlockMinus3 + 3;
    parameters.widthInMinBlocks = static_cast<uint16_t>(sequence.width >> log2MinBlock);
    parameters.heightInMinBlocks = static_cast<uint16_t>(sequence.height >> log2MinBlock);
    // The masks fit the values to their bit widths: two bits for the chroma format, three for bit
    // depths and four for the order count length. A bit depth of 10 is stored as 2.
    parameters.format = {
        .chromaFormat = static_cast<uint16_t>(sequence.chromaFormat & 3),
        .separateColorPlanes = sequence.separateColorPlanes,
        .bitDepthLumaMinus8 = static_cast<uint16_t>(sequence.bitDepthLumaMinus8 & 7),
        .bitDepthChromaMinus8 = static_cast<uint16_t>(sequence.bitDepthChromaMinus8 & 7),
        .log2MaxOrderCountLsbMinus4 = static_cast<uint16_t>(sequence.log2MaxOrderCountLsbMinus4 & 15),
        .noReordering = sequence.maxReordered == 0};
    parameters.maxPicturesMinus1 = Narrow(sequence.maxPicturesMinus1);
    parameters.log2MinCodingBlockMinus3 = Narrow(sequence.log2MinCodingBlockMinus3);
    parameters.log2DiffCodingBlock = Narrow(sequence.log2DiffCodingBlock);
    parameters.log2MinTransformBlockMinus2 = Narrow(sequence.log2MinTransformBlockMinus2);
    parameters.log2DiffTransformBlock = Narrow(sequence.log2DiffTransformBlock);
    parameters.transformDepthInter = Narrow(sequence.transformDepthInter);
    parameters.transformDepthIntra = Narrow(sequence.transformDepthIntra);
    // Only the number of sets and of long-term entries is passed on, not their contents.
    parameters.shortTermSets = Narrow(static_cast<uint32_t>(sequence.referenceSets.size()));
    parameters.longTermPictures = Narrow(static_cast<uint32_t>(sequence.longTerm.size()));
}

void FillPicture(const hevc::PictureSet& set, mmd::HostHevcParameters& parameters) {
    parameters.activeReferencesMinus1 = {Narrow(set.activeReferencesMinus1[0]),
                                         Narrow(set.activeReferencesMinus1[1])};
    parameters.initQpMinus26 = NarrowSigned(set.initQpMinus26);
    parameters.coding = {.constrainedIntra = set.constrainedIntra,
                         .transformSkip = set.transformSkip,
                         .qpDelta = set.qpDelta,
                         .sliceChromaQpOffsets = set.sliceChromaQpOffsets,
                         .weightedPrediction = set.weightedPrediction,
                         .weightedBiprediction = set.weightedBiprediction,
                         .transquantBypass = set.transquantBypass,
                         .tiles = set.tiles,
                         .entropySync = set.entropySync,
                         .uniformTiles = set.uniformTiles,
                         .loopFilterAcrossTiles = set.loopFilterAcrossTiles,
                         .loopFilterAcrossSlices = set.loopFilterAcrossSlices,
                         .deblockingOverride = set.deblockingOverride,
                         .deblockingDisabled = set.deblockingDisabled,
                         .listChangesPresent = set.listChangesPresent,
                         .sliceExtensionPresent = set.sliceExtensionPresent};
    parameters.cbQpOffset = NarrowSigned(set.cbQpOffset);
    parameters.crQpOffset = NarrowSigned(set.crQpOffset);
    // The last column and row have no coded size, so the length of a list is already the count
    // minus 1: four columns have three widths. The lists therefore need their entries for uniform
    // tiles as well.
    parameters.tileColumnsMinus1 = Narrow(static_cast<uint32_t>(set.columnWidthsMinus1.size()));
    parameters.tileRowsMinus1 = Narrow(static_cast<uint32_t>(set.rowHeightsMinus1.size()));
    const auto narrow = [](uint32_t value) { return static_cast<uint16_t>(value); };
    // The arrays must be at least as long as the lists, because transform writes without checking.
    // Places after the last entry keep their initial values.
    std::ranges::transform(set.columnWidthsMinus1, parameters.columnWidthsMinus1.begin(), narrow);
    std::ranges::transform(set.rowHeightsMinus1, parameters.rowHeightsMinus1.begin(), narrow);
    parameters.qpDeltaDepth = Narrow(set.qpDeltaDepth);
    parameters.betaOffsetDiv2 = NarrowSigned(set.betaOffsetDiv2);
    parameters.tcOffsetDiv2 = NarrowSigned(set.tcOffsetDiv2);
    parameters.log2MergeLevelMinus2 = Narrow(set.log2MergeLevelMinus2);
}

// Combines switches of both parameter sets. The masks limit PCM bit depths to four bits, PCM block
// sizes to two and the extra slice header bits to three; 8-bit PCM is stored as 7.
mmd::HostHevcParameters::Tools DescribeTools(const hevc::SequenceSet& sequence, const hevc::PictureSet& set) {
    return {.scalingLists = sequence.scalingEnabled,
            .asymmetricPartitions = sequence.asymmetricPartitions,
            .sampleAdaptiveOffset = sequence.sampleAdaptiveOffset,
            .pcm = sequence.pcm,
            .pcmBitDepthLumaMinus1 = sequence.pcmBitDepthLumaMinus1 & 15,
            .pcmBitDepthChromaMinus1 = sequence.pcmBitDepthChromaMinus1 & 15,
            .log2MinPcmBlockMinus3 = sequence.log2MinPcmBlockMinus3 & 3,
            .log2DiffPcmBlock = sequence.log2DiffPcmBlock & 3,
            .pcmLoopFilterDisabled = sequence.pcmLoopFilterDisabled,
            .longTermPresent = sequence.longTermPresent,
            .temporalVectors = sequence.temporalVectors,
            .strongIntraSmoothing = sequence.strongIntraSmoothing,
            .dependentSlices = set.dependentSlices,
            .outputFlagPresent = set.outputFlagPresent,
            .extraSliceHeaderBits = set.extraSliceBits & 7,
            .signHiding = set.signHiding,
            .cabacInitPresent = set.cabacInitPresent};
}

void FillReferences(const HevcClip& clip, const HevcClip::Picture& picture,
                    mmd::HostHevcParameters& parameters) {
    // The values are the rows of usedReferences and the places in counts, so their order must
    // match the record.
    enum { kEarlier, kLater, kLongTerm };
    // Has to come first: 0 is a valid position in the reference array, so unused places need a
    // value of their own.
    for (auto& used : parameters.usedReferences) used.fill(mmd::HostHevcParameters::kNoReference);
    std::array<size_t, 3> counts{};
    for (size_t i = 0; i < picture.references.size(); ++i) {
        const HevcClip::Reference& reference = picture.references[i];
        const HevcClip::Picture& source = clip.Pictures()[reference.picture];
        // Throws if there are more references than places. A reference that the clip marked as
        // missing has the current picture's index and so resolves to its own surface.
        parameters.references.at(i) = {.index = static_cast<uint8_t>(source.surface & 0x7F),
                                       .mark = reference.longTerm};
        parameters.referenceOrderCounts[i] = reference.orderCount;
        // A reference kept for later pictures stays in the array, so the decoder knows of it, but
        // enters none of the three lists.
        if (!reference.used) continue;
        // Long-term is tested first, whatever the order count. For a picture with order count 20,
        // short-term references 16 and 24 are earlier and later.
        const size_t kind = reference.longTerm                          ? kLongTerm
                            : reference.orderCount < picture.orderCount ? kEarlier
                                                                        : kLater;
        auto& used = parameters.usedReferences[kind];
        // The lists hold positions in the reference array, not surfaces, in the order in which the
        // clip lists them. Entries beyond the capacity of a list are left out.
        if (counts[kind] < used.size()) used[counts[kind]++] = static_cast<uint8_t>(i);
    }
}

mmd::HostHevcMatrices DescribeMatrices(const HevcClip::Picture& picture) {
    // Lists in the picture set take precedence over those of the sequence. They are copied even if
    // scaling is off; the scalingLists switch tells whether it is on.
    const hevc::ScalingLists& lists =
        picture.set.scalingPresent ? picture.set.scaling : picture.sequence.scaling;
    return {lists.lists4x4, lists.lists8x8, lists.lists16x16, lists.lists32x32, lists.dc16x16, lists.dc32x32};
}

}  // namespace

HevcRecords DescribePicture(const HevcClip& clip, size_t index) {
    // The index isn't checked, so it must be less than the number of pictures.
    const HevcClip::Picture& picture = clip.Pictures()[index];
    HevcRecords records{SliceBuffers(picture.slices), {}, {}};
    mmd::HostHevcParameters& parameters = records.parameters;
    FillSequence(picture.sequence, parameters);
    FillPicture(picture.set, parameters);
    FillReferences(clip, picture, parameters);
    parameters.tools = DescribeTools(picture.sequence, picture.set);
    parameters.kind = {.randomAccess = picture.randomAccess, .idr = picture.idr, .intra = picture.intra};
    // The mark distinguishes long-term references, so it has no meaning for the current picture
    // and stays 0.
    parameters.picture = {.index = static_cast<uint8_t>(picture.surface & 0x7F), .mark = 0};
    parameters.predictedSetEntries = Narrow(picture.firstSlice.predictedFrom);
    parameters.referenceSetBits = static_cast<uint16_t>(picture.firstSlice.referenceSetBits);
    parameters.orderCount = picture.orderCount;
    // The first picture gets 1, which leaves 0 unused.
    parameters.feedbackNumber = static_cast<uint32_t>(index + 1);
    records.matrices = DescribeMatrices(picture);
    return records;
}

}  // namespace sim
