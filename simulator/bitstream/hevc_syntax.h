#pragma once

#include <array>
#include <optional>
#include <vector>

#include "simulator/bitstream/bits.h"
#include "simulator/bitstream/parameter_sets.h"

/// The headers of HEVC streams as structures. Members have the meaning of the standard's syntax elements;
/// "order count" stands for pic_order_cnt.
namespace sim::hevc {

/// The first two bytes of each NAL unit.
struct UnitHeader {
    static constexpr uint32_t kTrailing = 1;  // TRAIL_R
    static constexpr uint32_t kIdrWithLeading = 19, kIdr = 20;
    static constexpr uint32_t kVideoSet = 32, kSequenceSet = 33, kPictureSet = 34, kSequenceEnd = 36,
                              kMessages = 39;

    uint32_t type, layer = 0, temporalId = 0;

    explicit UnitHeader(uint32_t unitType) : type(unitType) {}
    explicit UnitHeader(ByteView unit);
    bool IsSlice() const { return type < 10 || (type >= 16 && type <= 21); }
    bool IsIdr() const { return type == kIdrWithLeading || type == kIdr; }
    /// BLA: a random access point after which nothing from before may be used, even within a stream.
    bool IsBrokenLink() const { return type >= 16 && type <= 18; }
    /// RASL: a leading picture that may refer to pictures before the random access point.
    bool IsSkippedLeading() const { return type == 8 || type == 9; }
    /// IRAP: decoding can start here.
    bool IsRandomAccess() const { return type >= 16 && type <= 23; }
    /// No picture of the same temporal layer refers to it.
    bool IsSublayerNonReference() const { return type < 16 && type % 2 == 0; }
    /// Shown before the random access point that it follows in the stream.
    bool IsLeading() const { return type >= 6 && type <= 9; }
};

/// Quantiser matrices in up-right diagonal order, as streams contain them. The lists of a size are for intra
/// Y, Cb, Cr, then inter Y, Cb, Cr; 32 x 32 blocks have only one intra and one inter list.
struct ScalingLists {
    std::array<std::array<uint8_t, 16>, 6> lists4x4;
    std::array<std::array<uint8_t, 64>, 6> lists8x8, lists16x16;
    std::array<std::array<uint8_t, 64>, 2> lists32x32;
    std::array<uint8_t, 6> dc16x16;
    std::array<uint8_t, 2> dc32x32;

    /// The standard's lists, for streams that switch scaling on without sending any.
    static ScalingLists Default();
    bool operator==(const ScalingLists&) const = default;
};

/// A short-term reference picture set: the pictures that stay in the DPB.
struct ReferenceSet {
    struct Entry {
        int32_t delta;  // of the order counts, from the current picture
        bool used;      // by the current picture; others are kept for later ones
    };
    std::vector<Entry> entries;  // earlier pictures, then later ones, each by distance

    /// Returns false if the set already has this order count, or if it is the current picture's.
    bool Insert(Entry entry);
};

/// A sequence parameter set (SPS).
struct SequenceSet {
    uint32_t id = 0;
    uint32_t chromaFormat = 1, bitDepthLumaMinus8 = 0, bitDepthChromaMinus8 = 0;
    bool separateColorPlanes = false;
    uint32_t width = 0, height = 0;
    /// Luma samples at the edges that are cropped.
    uint32_t cropLeft = 0, cropTop = 0, cropRight = 0, cropBottom = 0;
    uint32_t log2MaxOrderCountLsbMinus4 = 0;
    uint32_t maxPicturesMinus1 = 0, maxReordered = 0;
    uint32_t log2MinCodingBlockMinus3 = 0, log2DiffCodingBlock = 0;
    uint32_t log2MinTransformBlockMinus2 = 0, log2DiffTransformBlock = 0;
    uint32_t transformDepthInter = 0, transformDepthIntra = 0;
    bool scalingEnabled = false;
    ScalingLists scaling = ScalingLists::Default();
    bool asymmetricPartitions = false, sampleAdaptiveOffset = false;
    bool pcm = false, pcmLoopFilterDisabled = false;
    uint32_t pcmBitDepthLumaMinus1 = 0, pcmBitDepthChromaMinus1 = 0;
    uint32_t log2MinPcmBlockMinus3 = 0, log2DiffPcmBlock = 0;
    std::vector<ReferenceSet> referenceSets;
    bool longTermPresent = false;
    struct LongTerm {
        uint32_t orderCountLsb;
        bool used;
    };
    std::vector<LongTerm> longTerm;
    bool temporalVectors = false, strongIntraSmoothing = false;

    /// Length of slice_segment_address.
    uint32_t AddressBits() const;
};

/// A picture parameter set (PPS).
struct PictureSet {
    uint32_t id = 0, sequence = 0;
    bool dependentSlices = false, outputFlagPresent = false;
    uint32_t extraSliceBits = 0;
    bool signHiding = false, cabacInitPresent = false;
    std::array<uint32_t, 2> activeReferencesMinus1{};
    int32_t initQpMinus26 = 0;
    bool constrainedIntra = false, transformSkip = false, qpDelta = false;
    uint32_t qpDeltaDepth = 0;
    int32_t cbQpOffset = 0, crQpOffset = 0;
    bool sliceChromaQpOffsets = false, weightedPrediction = false, weightedBiprediction = false;
    bool transquantBypass = false, tiles = false, entropySync = false;
    bool uniformTiles = true, loopFilterAcrossTiles = true;
    std::vector<uint32_t> columnWidthsMinus1, rowHeightsMinus1;  // without the last tile
    bool loopFilterAcrossSlices = false;
    bool deblockingOverride = false, deblockingDisabled = false;
    int32_t betaOffsetDiv2 = 0, tcOffsetDiv2 = 0;
    bool scalingPresent = false;
    ScalingLists scaling = ScalingLists::Default();
    bool listChangesPresent = false;
    uint32_t log2MergeLevelMinus2 = 0;
    bool sliceExtensionPresent = false;
};

struct SliceHeader {
    static constexpr uint32_t kB = 0, kP = 1, kI = 2;

    bool first = false, dependent = false;
    uint32_t pictureSet = 0, address = 0;
    uint32_t type = kI;
    bool output = true;
    uint32_t orderCountLsb = 0;
    ReferenceSet references;
    /// Length of the reference picture set if it is in the slice itself, else 0; and the number of entries of
    /// the set that it is predicted from.
    uint32_t referenceSetBits = 0, predictedFrom = 0;
    struct LongTerm {
        uint32_t orderCountLsb;
        bool used;
        std::optional<uint32_t> cycles;  // delta_poc_msb_cycle_lt; empty if the lower bits are unambiguous
    };
    std::vector<LongTerm> longTerm;
    uint32_t UsedReferences() const;

    /// Bit positions in the NAL unit's payload: after the fields about references (or where these would be),
    /// and after the whole header.
    size_t afterReferences = 0, end = 0;
};

/// The parameter sets that a stream has sent so far.
class ParameterSets : public KnownSets<SequenceSet, PictureSet> {
public:
    /// Stores a parameter set; false if it is damaged.
    bool Take(ByteView unit);
};

/// Reads slice_pic_parameter_set_id, which must be known to read the rest of the header.
uint32_t ReadPictureSetId(ByteView payload);
/// `payload` is a NAL unit without emulation prevention bytes. `usedReferences` replaces the header's own
/// number of references, for callers that don't know the reference picture sets of the SPS. Returns nothing
/// if the unit ends too early.
std::optional<SliceHeader> ReadSliceHeader(ByteView payload, const SequenceSet& sequence,
                                           const PictureSet& picture,
                                           std::optional<uint32_t> usedReferences = {});

/// Append a VPS, SPS or PPS with its start code.
void WriteVideoSet(ByteList& stream, const SequenceSet& set);
void WriteSequenceSet(ByteList& stream, const SequenceSet& set);
void WritePictureSet(ByteList& stream, const PictureSet& set);
/// Writes the NAL unit header, and the slice header up to `SliceHeader::afterReferences`, for an SPS without
/// reference picture sets and long-term pictures.
void WriteSliceStart(BitWriter& out, uint32_t unitType, const SliceHeader& slice, const SequenceSet& sequence,
                     const PictureSet& picture);

}  // namespace sim::hevc
