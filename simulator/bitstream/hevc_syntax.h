#pragma once

#include <array>
#include <optional>
#include <vector>

#include "simulator/bitstream/bits.h"
#include "simulator/bitstream/parameter_sets.h"

/// The headers of an HEVC stream as plain records.
namespace sim::hevc {

/// The first two bytes of every unit.
struct UnitHeader {
    static constexpr uint32_t kTrailing = 1;  // an ordinary picture that others may refer to
    static constexpr uint32_t kIdrWithLeading = 19, kIdr = 20;
    static constexpr uint32_t kVideoSet = 32, kSequenceSet = 33, kPictureSet = 34, kSequenceEnd = 36,
                              kMessages = 39;

    uint32_t type, layer = 0, temporalId = 0;

    explicit UnitHeader(uint32_t unitType) : type(unitType) {}
    explicit UnitHeader(ByteView unit);
    bool IsSlice() const { return type < 10 || (type >= 16 && type <= 21); }
    bool IsIdr() const { return type == kIdrWithLeading || type == kIdr; }
    /// Even in the middle of a stream nothing before it counts.
    bool IsBrokenLink() const { return type >= 16 && type <= 18; }
    /// A leading picture that may refer to pictures before the random access picture.
    bool IsSkippedLeading() const { return type == 8 || type == 9; }
    /// Decoding can start here.
    bool IsRandomAccess() const { return type >= 16 && type <= 23; }
    /// Pictures of their own temporal layer do not refer to this one.
    bool IsSublayerNonReference() const { return type < 16 && type % 2 == 0; }
    /// Shown before the random access picture that it follows in the stream.
    bool IsLeading() const { return type >= 6 && type <= 9; }
};

/// Factors in up-right diagonal order, as streams carry them. The first four lists of each size serve, in
/// this order: intra Y, Cb, Cr, inter Y, Cb, Cr; 32 x 32 blocks have only intra and inter lists.
struct ScalingLists {
    std::array<std::array<uint8_t, 16>, 6> lists4x4;
    std::array<std::array<uint8_t, 64>, 6> lists8x8, lists16x16;
    std::array<std::array<uint8_t, 64>, 2> lists32x32;
    std::array<uint8_t, 6> dc16x16;
    std::array<uint8_t, 2> dc32x32;

    /// What a stream gets that switches scaling on and sends no lists.
    static ScalingLists Default();
    bool operator==(const ScalingLists&) const = default;
};

/// Which pictures before and behind the current one in output order stay in memory.
struct ReferenceSet {
    struct Entry {
        int32_t delta;  // of the order counts
        bool used;      // by the current picture itself
    };
    std::vector<Entry> entries;  // earlier pictures first, each side by growing distance

    /// False when the set has a picture of this order count, or when it is the current one's own.
    bool Insert(Entry entry);
};

struct SequenceSet {
    uint32_t id = 0;
    uint32_t chromaFormat = 1, bitDepthLumaMinus8 = 0, bitDepthChromaMinus8 = 0;
    bool separateColorPlanes = false;
    uint32_t width = 0, height = 0;
    /// Luma samples at the edges that are not shown.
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

    /// Bits of the address with which a slice says where in the picture it starts.
    uint32_t AddressBits() const;
};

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
    std::vector<uint32_t> columnWidthsMinus1, rowHeightsMinus1;  // all but the last; sizes say how many tiles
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
    /// Bits of `references` when the slice carries them itself, else 0, and how many entries the set had from
    /// which they were predicted.
    uint32_t referenceSetBits = 0, predictedFrom = 0;
    struct LongTerm {
        uint32_t orderCountLsb;
        bool used;
        std::optional<uint32_t>
            cycles;  // how often the low bits wrapped since, when they alone are ambiguous
    };
    std::vector<LongTerm> longTerm;
    uint32_t UsedReferences() const;

    /// Bit positions in the unit's payload: behind everything about references (or where that would stand),
    /// and behind the header's last field.
    size_t afterReferences = 0, end = 0;
};

/// The parameter sets that a stream has sent so far.
class ParameterSets : public KnownSets<SequenceSet, PictureSet> {
public:
    /// Remembers a set; false for a damaged one.
    bool Take(ByteView unit);
};

/// Reads only as far as the number of the picture set that the slice belongs to.
uint32_t ReadPictureSetId(ByteView payload);
/// `payload` is a whole unit without escape bytes. `usedReferences` replaces the count that the header itself
/// gives, for readers that do not know the sequence's reference sets. Nothing when the unit ends too early.
std::optional<SliceHeader> ReadSliceHeader(ByteView payload, const SequenceSet& sequence,
                                           const PictureSet& picture,
                                           std::optional<uint32_t> usedReferences = {});

/// Append a whole unit, start code included.
void WriteVideoSet(ByteList& stream, const SequenceSet& set);
void WriteSequenceSet(ByteList& stream, const SequenceSet& set);
void WritePictureSet(ByteList& stream, const PictureSet& set);
/// The unit's header and the slice's up to SliceHeader::afterReferences, for a sequence without reference
/// sets and long-term candidates of its own.
void WriteSliceStart(BitWriter& out, uint32_t unitType, const SliceHeader& slice, const SequenceSet& sequence,
                     const PictureSet& picture);

}  // namespace sim::hevc
