/*
 * Describes one H.264 picture of a clip in the form a decoder takes: slice buffers, a parameter
 * record and scaling matrices. DescribePicture creates the records with empty values and lets two
 * helpers fill the parameters, one from the parameter sets and one from the references. It then
 * adds what belongs to the picture itself, such as its surface, order counts and feedback number.
 * The clip is only read.
 */
#include "simulator/player/h264_records.h"

namespace sim {
namespace {

// Compared with sequence.level: 30 leaves the flag clear, 31 sets it.
constexpr uint32_t kFirstLevelOfLargeBipred = 31;

/// Copies the values of the parameter sets.
void FillSets(const H264Clip::Picture& picture, mmd::HostH264Parameters& parameters) {
    const h264::SequenceSet& sequence = picture.sequence;
    const h264::PictureSet& set = picture.set;
    // The record has narrow fields, and braces don't accept an implicit narrowing, hence the
    // explicit casts. They keep the low eight bits, so a value must already be in range to
    // survive.
    const auto narrow = [](auto value) { return static_cast<uint8_t>(value); };
    const auto narrowSigned = [](int32_t value) { return static_cast<int8_t>(value); };
    parameters.widthInMbsMinus1 = static_cast<uint16_t>(sequence.widthInMbs - 1);
    // A height of 1088 gives 1088 / 16 - 1 = 67. The division rounds down, so the height should be
    // a multiple of 16.
    parameters.heightInMbsMinus1 = static_cast<uint16_t>(sequence.Height() / 16 - 1);
    parameters.referenceFrames = narrow(sequence.referenceFrames);
    // Designated initializers must keep the order in which the members are declared. The masks
    // with 3 cut the two-bit values to their width. Most entries come from the parameter sets, but
    // the field, reference and intra flags differ from picture to picture.
    parameters.flags = {.fieldPicture = picture.firstSlice.field,
                        .mbAdaptiveFields = sequence.mbAdaptiveFields,
                        .chromaFormat = static_cast<uint16_t>(sequence.chromaFormat & 3),
                        .isReference = picture.reference,
                        .constrainedIntra = set.constrainedIntra,
                        .weightedPrediction = set.weightedPrediction,
                        .weightedBipredIdc = static_cast<uint16_t>(set.weightedBipredIdc & 3),
                        .mbsConsecutive = 1,
                        .frameMbsOnly = sequence.frameMbsOnly,
                        .transform8x8 = set.transform8x8,
                        .minLumaBipredSize8x8 = sequence.level >= kFirstLevelOfLargeBipred,
                        .isIntra = picture.intra};
    parameters.bitDepthLumaMinus8 = narrow(sequence.bitDepthLumaMinus8);
    parameters.bitDepthChromaMinus8 = narrow(sequence.bitDepthChromaMinus8);
    parameters.initQpMinus26 = narrowSigned(set.initQpMinus26);
    parameters.initQsMinus26 = narrowSigned(set.initQsMinus26);
    parameters.chromaQpOffset = narrowSigned(set.chromaQpOffset[0]);
    parameters.secondChromaQpOffset = narrowSigned(set.chromaQpOffset[1]);
    parameters.isComplete = 1;
    parameters.activeReferencesMinus1 = {narrow(set.activeReferencesMinus1[0]),
                                         narrow(set.activeReferencesMinus1[1])};
    parameters.log2MaxFrameNumMinus4 = narrow(sequence.log2MaxFrameNumMinus4);
    parameters.orderCountType = narrow(sequence.orderCountType);
    parameters.log2MaxOrderCountLsbMinus4 = narrow(sequence.log2MaxOrderCountLsbMinus4);
    parameters.deltaOrderAlwaysZero = sequence.deltaOrderAlwaysZero;
    parameters.direct8x8Inference = sequence.direct8x8Inference;
    parameters.entropyCoding = set.entropyCoding;
    parameters.orderPresent = set.orderPresent;
    parameters.deblockingControlPresent = set.deblockingControlPresent;
    parameters.redundantCountPresent = set.redundantCountPresent;
}

// Position i ties the arrays together: surface, frame number, order counts and usage bits of a
// reference all stand at the same i. Later positions keep their initial values.
void FillReferences(const H264Clip& clip, const H264Clip::Picture& picture,
                    mmd::HostH264Parameters& parameters) {
    for (size_t i = 0; i < picture.references.size(); ++i) {
        const H264Clip::Reference& reference = picture.references[i];
        const H264Clip::Picture& source = clip.Pictures()[reference.picture];
        // The access with at() throws if there are more references than places, before the
        // unchecked writes below are reached. The surface is that of the referenced picture in the
        // clip, cut to seven bits, so surfaces 0 to 127 stay distinct.
        parameters.references.at(i) = {.index = static_cast<uint8_t>(source.surface & 0x7F),
                                       .mark = reference.longTerm};
        parameters.frameNums[i] = static_cast<uint16_t>(reference.frameNum);
        parameters.referenceOrderCounts[i] = reference.orderCounts;
        // Two bits per reference, shifted by 2 * i. Both fields (3) of reference 3 become 3 << 6 =
        // 192. Since the bits are only added, the member has to start at zero.
        parameters.usedForReference |= reference.fields << 2 * i;
    }
}

}  // namespace

H264Records DescribePicture(const H264Clip& clip, size_t index) {
    const H264Clip::Picture& picture = clip.Pictures()[index];
    // The empty braces matter: positions that the helpers don't write must not hold leftovers.
    H264Records records{SliceBuffers(picture.slices), {}, {}};
    mmd::HostH264Parameters& parameters = records.parameters;
    FillSets(picture, parameters);
    FillReferences(clip, picture, parameters);
    // The scaling lists are copied below without any reordering, and this value has to agree with
    // that.
    constexpr uint16_t kInStreamOrder = 3;
    parameters.zigZagLists = kInStreamOrder;
    // Counting from 1 keeps 0 free, so it can't be mistaken for the first picture.
    parameters.feedbackNumber = static_cast<uint32_t>(index + 1);
    // For the current picture the mark tells a bottom field; for the references above, the same
    // member tells long-term ones.
    parameters.picture = {.index = static_cast<uint8_t>(picture.surface & 0x7F),
                          .mark = picture.firstSlice.bottomField};
    parameters.orderCounts = picture.orderCount;
    parameters.frameNum = static_cast<uint16_t>(picture.firstSlice.frameNum);
    // The sequence set isn't consulted here, so the picture set must already hold the lists that
    // apply.
    records.matrices = {picture.set.scaling.lists4x4, picture.set.scaling.lists8x8};
    return records;
}

}  // namespace sim
