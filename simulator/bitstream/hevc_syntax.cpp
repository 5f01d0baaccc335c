/*
 * Turns SPS and PPS units into structures and back, and writes a minimal VPS. ParameterSets::Take
 * removes the emulation prevention bytes, picks the reader by the unit type and hands its result
 * to Keep, where an empty result stands for a damaged set. The writers don't reproduce the input
 * bit by bit: they put out one temporal layer, a fixed profile and no cropping, VUI or reference
 * picture sets, and leave scaling lists to the PPS. Fields have no labels in the stream, so their
 * order in the code is the format.
 */
#include "simulator/bitstream/hevc_syntax.h"

#include <algorithm>

#include "simulator/bitstream/hevc_reference_sets.h"
#include "simulator/bitstream/nal_units.h"

namespace sim::hevc {
namespace {

// Default factors of the intra lists above 4 x 4. ReadList and ScalingLists::Default share them,
// so a list that the stream resets equals one that was never sent.
constexpr std::array<uint8_t, 64> kDefaultIntra{
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 17, 16, 17, 16, 17, 18, 17, 18, 18, 17, 18, 21,
    19, 20, 21, 20, 19, 21, 24, 22, 22, 24, 24, 22, 22, 24, 25, 25, 27, 30, 27, 25, 25, 29,
    31, 35, 35, 31, 29, 36, 41, 44, 41, 36, 47, 54, 54, 47, 65, 70, 65, 88, 88, 115};
constexpr std::array<uint8_t, 64> kDefaultInter{
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 17, 17, 17, 17, 17, 18, 18, 18, 18, 18, 18, 20,
    20, 20, 20, 20, 20, 20, 24, 24, 24, 24, 24, 24, 24, 24, 25, 25, 25, 25, 25, 25, 25, 28,
    28, 28, 28, 28, 28, 33, 33, 33, 33, 33, 41, 41, 41, 41, 54, 54, 54, 71, 71, 91};

/// Reads a list: a copy of an earlier one of its size, the default, or its own factors.
template <size_t kSize, size_t kLists>
void ReadList(BitReader& in, size_t index, std::array<std::array<uint8_t, kSize>, kLists>& lists,
              uint8_t* dc) {
    if (!in.Flag()) {
        const uint32_t back = in.Unsigned();
        // A distance of 0 asks for the default, and one that reaches before the first list is
        // treated alike. For index 4, a distance of 3 copies list 1, while 5 gives the default.
        if (back == 0 || back > index) {
            lists[index] = {};
            if constexpr (kSize == 16) lists[index].fill(16);
            // The first half of the lists is for intra blocks: indices 0 to 2 of six, or index 0
            // of two.
            if constexpr (kSize == 64) lists[index] = index < kLists / 2 ? kDefaultIntra : kDefaultInter;
            if (dc) dc[index] = 16;
        } else {
            lists[index] = lists[index - back];
            if (dc) dc[index] = dc[index - back];
        }
        return;
    }
    // Factors are sent as differences from the one before. The first starts from 8, or from the DC
    // factor for the sizes that have one.
    int32_t next = 8;
    if (dc) {
        next = in.Signed() + 8;
        dc[index] = static_cast<uint8_t>(next);
    }
    for (uint8_t& factor : lists[index]) {
        // Wraps modulo 256, so 250 and a difference of 10 give 4. WriteList depends on this.
        next = (next + in.Signed()) & 255;
        factor = static_cast<uint8_t>(next);
    }
}

// A list can copy one with a lower index of its own size, so the indices must be read in ascending
// order. Only the two larger sizes have DC factors.
void ReadScaling(BitReader& in, ScalingLists& lists) {
    for (size_t i = 0; i < 6; ++i) ReadList(in, i, lists.lists4x4, nullptr);
    for (size_t i = 0; i < 6; ++i) ReadList(in, i, lists.lists8x8, nullptr);
    for (size_t i = 0; i < 6; ++i) ReadList(in, i, lists.lists16x16, lists.dc16x16.data());
    for (size_t i = 0; i < 2; ++i) ReadList(in, i, lists.lists32x32, lists.dc32x32.data());
}

template <size_t kSize>
void WriteList(BitWriter& out, const std::array<uint8_t, kSize>& list, const uint8_t* dc) {
    // Sends the factors themselves even for default or copied lists, so no written list depends on
    // another.
    out.Flag(true);
    int32_t last = 8;
    if (dc) {
        out.Signed(*dc - 8);
        last = *dc;
    }
    for (uint8_t factor : list) {
        // The cast brings the difference into -128 to 127, and the mask in ReadList undoes it.
        // From 10 to 250 the difference is 240, sent as -16, and (10 - 16) & 255 is 250 again.
        out.Signed(static_cast<int8_t>(factor - last));
        last = factor;
    }
}

void WriteScaling(BitWriter& out, const ScalingLists& lists) {
    for (const auto& list : lists.lists4x4) WriteList(out, list, nullptr);
    for (const auto& list : lists.lists8x8) WriteList(out, list, nullptr);
    for (size_t i = 0; i < 6; ++i) WriteList(out, lists.lists16x16[i], &lists.dc16x16[i]);
    for (size_t i = 0; i < 2; ++i) WriteList(out, lists.lists32x32[i], &lists.dc32x32[i]);
}

void SkipProfile(BitReader& in, uint32_t sublayersMinus1) {
    // 88 bits of general profile and 8 of level.
    in.Skip(96);
    // Room for the 14 flags of the largest possible argument, 7, as the caller reads it from three
    // bits.
    std::array<bool, 16> present{};
    for (uint32_t i = 0; i < 2 * sublayersMinus1; ++i) present[i] = in.Flag();
    // Fills the flags up to eight pairs, but only if there are any: 2 sublayers have 4 flags and
    // 12 bits of padding.
    if (sublayersMinus1 > 0) in.Skip(2 * (8 - sublayersMinus1));
    for (uint32_t i = 0; i < 2 * sublayersMinus1; ++i) {
        // Even flags announce a sublayer's profile, odd ones its level.
        if (present[i]) in.Skip(i % 2 == 0 ? 88 : 8);
    }
}

/// Writes Main 10 for all streams, as the decoder goes by the coding tools, not by the profile.
void WriteProfile(BitWriter& out) {
    // The fields must add up to 96 bits, the length that SkipProfile passes over for a single
    // temporal layer.
    out.Bits(2, 8);
    out.Bits(0x20000000, 32);
    out.Bits(0x9, 4);  // progressive frames
    out.Bits(0, 32);
    out.Bits(0, 12);
    out.Bits(186, 8);
}

/// Whether the values are valid; if not, the set is damaged.
bool IsSound(const SequenceSet& set) {
    constexpr uint32_t kLargestSide = 8192, kWidestMinus4 = 12, kLargestBlock = 6, kMostPictures = 16;
    // Compares without adding the two values, since their sum could wrap around. A side of 8 with
    // 4 cropped at each end fails, as nothing is left, and so does a side of 0.
    const auto leavesSome = [](uint32_t one, uint32_t other, uint32_t side) {
        return one < side && other < side - one;
    };
    // The order matters for the block sizes: both exponents are limited before they are added, so
    // the sum in the last condition can't wrap.
    return set.width <= kLargestSide && set.height <= kLargestSide &&
           leavesSome(set.cropLeft, set.cropRight, set.width) &&
           leavesSome(set.cropTop, set.cropBottom, set.height) &&
           set.log2MaxOrderCountLsbMinus4 <= kWidestMinus4 && set.maxPicturesMinus1 < kMostPictures &&
           set.log2MinCodingBlockMinus3 <= kLargestBlock - 3 && set.log2DiffCodingBlock <= kLargestBlock &&
           set.log2MinCodingBlockMinus3 + 3 + set.log2DiffCodingBlock <= kLargestBlock;
}

// Expects the reader behind the two bytes of the unit header, where Take places it.
std::optional<SequenceSet> ReadSequenceSet(BitReader& in) {
    SequenceSet set;
    in.Skip(4);
    const uint32_t sublayersMinus1 = in.Bits(3);
    in.Skip(1);
    SkipProfile(in, sublayersMinus1);
    set.id = in.Unsigned();
    set.chromaFormat = in.Unsigned();
    if (set.chromaFormat == 3) set.separateColorPlanes = in.Flag();
    set.width = in.Unsigned();
    set.height = in.Unsigned();
    if (in.Flag()) {
        // Cropping is sent in chroma samples and stored in luma samples. With 4:2:0 (format 1) a
        // bottom value of 4 means 8 rows, with 4:2:2 (format 2) only the horizontal values double.
        const uint32_t unitX = set.chromaFormat == 1 || set.chromaFormat == 2 ? 2 : 1;
        const uint32_t unitY = set.chromaFormat == 1 ? 2 : 1;
        set.cropLeft = in.Unsigned() * unitX;
        set.cropRight = in.Unsigned() * unitX;
        set.cropTop = in.Unsigned() * unitY;
        set.cropBottom = in.Unsigned() * unitY;
    }
    set.bitDepthLumaMinus8 = in.Unsigned();
    set.bitDepthChromaMinus8 = in.Unsigned();
    set.log2MaxOrderCountLsbMinus4 = in.Unsigned();
    // If the flag is set, there is one group of values for each temporal sublayer, else a single
    // one. Each round overwrites the last, so the values of the highest sublayer remain.
    for (uint32_t i = in.Flag() ? 0 : sublayersMinus1; i <= sublayersMinus1; ++i) {
        set.maxPicturesMinus1 = in.Unsigned();
        set.maxReordered = in.Unsigned();
        in.Unsigned();
    }
    set.log2MinCodingBlockMinus3 = in.Unsigned();
    set.log2DiffCodingBlock = in.Unsigned();
    set.log2MinTransformBlockMinus2 = in.Unsigned();
    set.log2DiffTransformBlock = in.Unsigned();
    set.transformDepthInter = in.Unsigned();
    set.transformDepthIntra = in.Unsigned();
    set.scalingEnabled = in.Flag();
    // The second flag tells whether lists follow. If not, the default lists from the construction
    // of the set stay.
    if (set.scalingEnabled && in.Flag()) ReadScaling(in, set.scaling);
    set.asymmetricPartitions = in.Flag();
    set.sampleAdaptiveOffset = in.Flag();
    set.pcm = in.Flag();
    if (set.pcm) {
        set.pcmBitDepthLumaMinus1 = in.Bits(4);
        set.pcmBitDepthChromaMinus1 = in.Bits(4);
        set.log2MinPcmBlockMinus3 = in.Unsigned();
        set.log2DiffPcmBlock = in.Unsigned();
        set.pcmLoopFilterDisabled = in.Flag();
    }
    const uint32_t sets = in.Unsigned();
    // The standard allows 64 sets at most, so a larger count is taken as damage.
    if (sets > 64) return {};
    // The overrun test ends the loop early when the data run out; the check at the end then
    // rejects the set.
    while (set.referenceSets.size() < sets && !in.Overrun()) {
        // A set may be predicted from the one just before it, so each must be stored before the
        // next is read.
        set.referenceSets.push_back(ReadReferenceSet(in, set.referenceSets, false));
    }
    set.longTermPresent = in.Flag();
    if (set.longTermPresent) {
        const uint32_t count = std::min(in.Unsigned(), 32u);
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t lsb = in.Bits(set.log2MaxOrderCountLsbMinus4 + 4);
            set.longTerm.push_back({lsb, in.Flag()});
        }
    }
    set.temporalVectors = in.Flag();
    set.strongIntraSmoothing = in.Flag();
    // Reading ends before the VUI and the extensions, so what they contain has no influence on the
    // result.
    if (in.Overrun() || !IsSound(set)) return {};
    return set;
}

void ReadTiles(BitReader& in, PictureSet& set) {
    const uint32_t columns = std::min(in.Unsigned(), 19u), rows = std::min(in.Unsigned(), 21u);
    // The stream sends one less than the number of columns and rows, and no size for the last
    // ones: 3 columns give 2 widths. The vectors are resized for uniform tiles too, since their
    // lengths are the only record of the counts.
    set.columnWidthsMinus1.resize(columns);
    set.rowHeightsMinus1.resize(rows);
    set.uniformTiles = in.Flag();
    if (!set.uniformTiles) {
        for (uint32_t& width : set.columnWidthsMinus1) width = in.Unsigned();
        for (uint32_t& height : set.rowHeightsMinus1) height = in.Unsigned();
    }
    set.loopFilterAcrossTiles = in.Flag();
}

std::optional<PictureSet> ReadPictureSet(BitReader& in) {
    PictureSet set;
    set.id = in.Unsigned();
    set.sequence = in.Unsigned();
    set.dependentSlices = in.Flag();
    set.outputFlagPresent = in.Flag();
    set.extraSliceBits = in.Bits(3);
    set.signHiding = in.Flag();
    set.cabacInitPresent = in.Flag();
    for (uint32_t& count : set.activeReferencesMinus1) count = in.Unsigned();
    set.initQpMinus26 = in.Signed();
    set.constrainedIntra = in.Flag();
    set.transformSkip = in.Flag();
    set.qpDelta = in.Flag();
    if (set.qpDelta) set.qpDeltaDepth = in.Unsigned();
    set.cbQpOffset = in.Signed();
    set.crQpOffset = in.Signed();
    set.sliceChromaQpOffsets = in.Flag();
    set.weightedPrediction = in.Flag();
    set.weightedBiprediction = in.Flag();
    set.transquantBypass = in.Flag();
    set.tiles = in.Flag();
    set.entropySync = in.Flag();
    if (set.tiles) ReadTiles(in, set);
    set.loopFilterAcrossSlices = in.Flag();
    // Without this group the defaults hold: deblocking on, no override in slices and both offsets
    // 0.
    if (in.Flag()) {
        set.deblockingOverride = in.Flag();
        set.deblockingDisabled = in.Flag();
        if (!set.deblockingDisabled) {
            set.betaOffsetDiv2 = in.Signed();
            set.tcOffsetDiv2 = in.Signed();
        }
    }
    set.scalingPresent = in.Flag();
    if (set.scalingPresent) ReadScaling(in, set.scaling);
    set.listChangesPresent = in.Flag();
    set.log2MergeLevelMinus2 = in.Unsigned();
    set.sliceExtensionPresent = in.Flag();
    if (in.Overrun()) return {};
    return set;
}

}  // namespace

UnitHeader::UnitHeader(ByteView unit) {
    BitReader in(unit);
    in.Skip(1);
    type = in.Bits(6);
    layer = in.Bits(6);
    // The stream holds the temporal layer plus one. The bytes 0x42 0x01 give type 33, layer 0 and
    // temporalId 0.
    temporalId = in.Bits(3) - 1;
}

ScalingLists ScalingLists::Default() {
    ScalingLists lists;
    // The smallest size is flat, like the default that ReadList fills in for it.
    for (auto& list : lists.lists4x4) list.fill(16);
    for (size_t i = 0; i < 6; ++i) {
        lists.lists8x8[i] = lists.lists16x16[i] = i < 3 ? kDefaultIntra : kDefaultInter;
    }
    lists.lists32x32 = {kDefaultIntra, kDefaultInter};
    lists.dc16x16.fill(16);
    lists.dc32x32.fill(16);
    return lists;
}

uint32_t SequenceSet::AddressBits() const {
    const uint32_t log2 = log2MinCodingBlockMinus3 + 3 + log2DiffCodingBlock;
    // Rounds up, as blocks at the right and bottom edges may be partly outside the picture. With
    // blocks of 64, 1920 x 1080 has 30 x 17 = 510 of them.
    const auto blocks = [log2](uint32_t side) { return (side + (1u << log2) - 1) >> log2; };
    return WidthFor(blocks(width) * blocks(height));
}

bool ParameterSets::Take(ByteView unit) {
    const ByteList payload = Unescape(unit);
    // The two header bytes must exist for subspan below, and a set needs at least one byte more.
    if (payload.size() < 3) return false;
    const uint32_t type = UnitHeader(payload).type;
    BitReader in(ByteView(payload).subspan(2));
    if (type == UnitHeader::kSequenceSet) return Keep(ReadSequenceSet(in));
    if (type == UnitHeader::kPictureSet) return Keep(ReadPictureSet(in));
    // Units of other types, the VPS included, give false as well, so the result alone doesn't
    // prove damage.
    return false;
}

void WriteVideoSet(ByteList& stream, const SequenceSet& set) {
    BitWriter out;
    out.Bits(UnitHeader::kVideoSet << 9 | 1, 16);
    out.Bits(0x3, 6);  // number 0, base layer present
    out.Bits(0, 9);    // one layer, one temporal layer
    out.Flag(true);
    out.Bits(0xFFFF, 16);
    WriteProfile(out);
    // Announces values for each sublayer. There is only one, so a single group follows. It comes
    // from the same fields as in WriteSequenceSet, which keeps VPS and SPS in agreement.
    out.Flag(true);
    out.Unsigned(set.maxPicturesMinus1);
    out.Unsigned(set.maxReordered);
    // Zero means that no limit on the output latency is given.
    out.Unsigned(0);
    out.Bits(0, 6);
    out.Unsigned(0);
    out.Bits(0, 2);  // vps_timing_info_present_flag, vps_extension_flag
    out.Close();
    AppendUnit(stream, out.Bytes());
}

void WriteSequenceSet(ByteList& stream, const SequenceSet& set) {
    BitWriter out;
    out.Bits(UnitHeader::kSequenceSet << 9 | 1, 16);
    // The lowest bit is the temporal nesting flag, which the standard requires to be set if there
    // is only one temporal layer.
    out.Bits(1, 8);  // video set 0, one temporal layer
    WriteProfile(out);
    out.Unsigned(set.id);
    out.Unsigned(set.chromaFormat);
    if (set.chromaFormat == 3) out.Flag(set.separateColorPlanes);
    out.Unsigned(set.width);
    out.Unsigned(set.height);
    // No cropping window is sent, so a decoder puts out the full coded size, for example 1088 rows
    // where the source cropped to 1080. Whoever needs the visible area must take it from the crop
    // fields of the set.
    out.Flag(false);
    out.Unsigned(set.bitDepthLumaMinus8);
    out.Unsigned(set.bitDepthChromaMinus8);
    out.Unsigned(set.log2MaxOrderCountLsbMinus4);
    out.Flag(true);
    out.Unsigned(set.maxPicturesMinus1);
    out.Unsigned(set.maxReordered);
    out.Unsigned(0);
    out.Unsigned(set.log2MinCodingBlockMinus3);
    out.Unsigned(set.log2DiffCodingBlock);
    out.Unsigned(set.log2MinTransformBlockMinus2);
    out.Unsigned(set.log2DiffTransformBlock);
    out.Unsigned(set.transformDepthInter);
    out.Unsigned(set.transformDepthIntra);
    out.Flag(set.scalingEnabled);
    // Lists that came with the SPS therefore take effect only if WritePictureSet gets them, with
    // scalingPresent set. Otherwise a decoder uses the default lists.
    if (set.scalingEnabled) out.Flag(false);  // the lists are in the PPS
    out.Flag(set.asymmetricPartitions);
    out.Flag(set.sampleAdaptiveOffset);
    out.Flag(set.pcm);
    if (set.pcm) {
        out.Bits(set.pcmBitDepthLumaMinus1, 4);
        out.Bits(set.pcmBitDepthChromaMinus1, 4);
        out.Unsigned(set.log2MinPcmBlockMinus3);
        out.Unsigned(set.log2DiffPcmBlock);
        out.Flag(set.pcmLoopFilterDisabled);
    }
    // WriteReferenceSet and WriteSliceStart rely on this zero: with sets in the SPS, a slice would
    // need a prediction flag before its own set.
    out.Unsigned(0);  // reference picture sets are in the slices
    out.Flag(set.longTermPresent);
    // No long-term candidates, so slices send the order counts of these pictures themselves.
    if (set.longTermPresent) out.Unsigned(0);
    out.Flag(set.temporalVectors);
    out.Flag(set.strongIntraSmoothing);
    out.Bits(0, 2);  // no VUI, no extension
    out.Close();
    AppendUnit(stream, out.Bytes());
}

void WritePictureSet(ByteList& stream, const PictureSet& set) {
    BitWriter out;
    out.Bits(UnitHeader::kPictureSet << 9 | 1, 16);
    out.Unsigned(set.id);
    out.Unsigned(set.sequence);
    out.Flag(set.dependentSlices);
    out.Flag(set.outputFlagPresent);
    out.Bits(set.extraSliceBits, 3);
    out.Flag(set.signHiding);
    out.Flag(set.cabacInitPresent);
    for (uint32_t count : set.activeReferencesMinus1) out.Unsigned(count);
    out.Signed(set.initQpMinus26);
    out.Flag(set.constrainedIntra);
    out.Flag(set.transformSkip);
    out.Flag(set.qpDelta);
    if (set.qpDelta) out.Unsigned(set.qpDeltaDepth);
    out.Signed(set.cbQpOffset);
    out.Signed(set.crQpOffset);
    out.Flag(set.sliceChromaQpOffsets);
    out.Flag(set.weightedPrediction);
    out.Flag(set.weightedBiprediction);
    out.Flag(set.transquantBypass);
    out.Flag(set.tiles);
    out.Flag(set.entropySync);
    if (set.tiles) {
        // The vectors leave out the last column and row, so their lengths are already the counts
        // minus one that the syntax asks for.
        out.Unsigned(static_cast<uint32_t>(set.columnWidthsMinus1.size()));
        out.Unsigned(static_cast<uint32_t>(set.rowHeightsMinus1.size()));
        out.Flag(set.uniformTiles);
        if (!set.uniformTiles) {
            for (uint32_t width : set.columnWidthsMinus1) out.Unsigned(width);
            for (uint32_t height : set.rowHeightsMinus1) out.Unsigned(height);
        }
        out.Flag(set.loopFilterAcrossTiles);
    }
    out.Flag(set.loopFilterAcrossSlices);
    // The deblocking group is sent even if it only repeats the defaults, which spares a test
    // whether any of its values differs.
    out.Flag(true);
    out.Flag(set.deblockingOverride);
    out.Flag(set.deblockingDisabled);
    if (!set.deblockingDisabled) {
        out.Signed(set.betaOffsetDiv2);
        out.Signed(set.tcOffsetDiv2);
    }
    out.Flag(set.scalingPresent);
    // These lists take precedence over those of the SPS. WriteScaling spells them all out,
    // including the ones that were defaults or copies in the source.
    if (set.scalingPresent) WriteScaling(out, set.scaling);
    out.Flag(set.listChangesPresent);
    out.Unsigned(set.log2MergeLevelMinus2);
    out.Flag(set.sliceExtensionPresent);
    // No extension follows.
    out.Flag(false);
    out.Close();
    AppendUnit(stream, out.Bytes());
}

}  // namespace sim::hevc
