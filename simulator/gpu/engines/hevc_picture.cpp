/*
 * Decodes an HEVC picture from a driver's message by rebuilding a stream for a decoder program.
 * Decode reads the parameter sets from the picture record, checks them, and has ReadReferences
 * turn the message's reference lists into those of a slice header. DecoderSets then writes
 * simplified parameter sets and replaces the start of each slice header to match them, and Run
 * passes both to the program. Between pictures, `decoded_` remembers what each surface holds, and
 * `sets_` what the program was last given; Begin resets them where a new part of the stream
 * starts.
 */
#include "simulator/gpu/engines/hevc_picture.h"

#include <algorithm>

#include "simulator/bitstream/nal_units.h"

namespace sim {
namespace {

constexpr size_t kHevcRecordBytes = 276, kMatrixBytes = 1000, kHevcReferences = 15, kUsedEach = 8;
// The first marks an empty entry in the list of references, the second an empty place in the three
// lists of used ones.
constexpr uint32_t kNoSurface = 0x7F, kNoIndex = 0xFF;

/// Offsets in the picture record.
constexpr size_t kHevcSurface = 118, kOrderCount = 120, kHevcReferenceList = 124,
                 kHevcReferenceOrderCounts = 140, kUsedBefore = 204, kUsedAfter = 212, kUsedLongTerm = 220,
                 kFactorsDc = 228;

/// Length of slice_pic_order_cnt_lsb in the slice headers that the decoder gets.
constexpr uint32_t kOrderCountBits = 16;

/// The SPS that the stream's slice headers were written for.
hevc::SequenceSet ReadHevcSequence(const MessageView& message, ByteView record) {
    const uint32_t flags = ReadU32(record, 0);
    hevc::SequenceSet set;
    set.width = message.Width();
    set.height = message.Height();
    set.scalingEnabled = flags & 1;
    set.asymmetricPartitions = flags >> 1 & 1;
    set.sampleAdaptiveOffset = flags >> 2 & 1;
    set.pcm = flags >> 3 & 1;
    set.pcmLoopFilterDisabled = flags >> 4 & 1;
    set.longTermPresent = flags >> 5 & 1;
    set.temporalVectors = flags >> 6 & 1;
    set.strongIntraSmoothing = flags >> 7 & 1;
    set.separateColorPlanes = flags >> 8 & 1;
    set.chromaFormat = ReadU8(record, 8);
    set.bitDepthLumaMinus8 = ReadU8(record, 9);
    set.bitDepthChromaMinus8 = ReadU8(record, 10);
    set.log2MaxOrderCountLsbMinus4 = ReadU8(record, 11);
    set.maxPicturesMinus1 = ReadU8(record, 12);
    set.log2MinCodingBlockMinus3 = ReadU8(record, 13);
    set.log2DiffCodingBlock = ReadU8(record, 14);
    set.log2MinTransformBlockMinus2 = ReadU8(record, 15);
    set.log2DiffTransformBlock = ReadU8(record, 16);
    set.transformDepthInter = ReadU8(record, 17);
    set.transformDepthIntra = ReadU8(record, 18);
    set.pcmBitDepthLumaMinus1 = ReadU8(record, 19);
    set.pcmBitDepthChromaMinus1 = ReadU8(record, 20);
    set.log2MinPcmBlockMinus3 = ReadU8(record, 21);
    set.log2DiffPcmBlock = ReadU8(record, 22);
    // Of the reference picture sets, the message only has the numbers. They determine the lengths of fields
    // in slice headers; the references themselves are in the message.
    const uint32_t entries = std::min(ReadU8(record, 117), 16u);
    set.referenceSets.resize(std::min(ReadU8(record, 24), 64u), {{entries, {1, false}}});
    set.longTerm.resize(std::min(ReadU8(record, 25), 32u));
    return set;
}

hevc::PictureSet ReadHevcPicture(ByteView record) {
    const uint32_t flags = ReadU32(record, 4);
    const auto flag = [flags](int bit) { return (flags >> bit & 1) != 0; };
    hevc::PictureSet set;
    set.dependentSlices = flag(0);
    set.outputFlagPresent = flag(1);
    set.signHiding = flag(2);
    set.cabacInitPresent = flag(3);
    set.constrainedIntra = flag(4);
    set.transformSkip = flag(5);
    set.qpDelta = flag(6);
    set.sliceChromaQpOffsets = flag(7);
    set.weightedPrediction = flag(8);
    set.weightedBiprediction = flag(9);
    set.transquantBypass = flag(10);
    set.tiles = flag(11);
    set.entropySync = flag(12);
    set.uniformTiles = flag(13);
    set.loopFilterAcrossTiles = flag(14);
    set.loopFilterAcrossSlices = flag(15);
    set.deblockingOverride = flag(16);
    set.deblockingDisabled = flag(17);
    set.listChangesPresent = flag(18);
    set.sliceExtensionPresent = flag(19);
    set.extraSliceBits = ReadU8(record, 23) & 7;
    set.activeReferencesMinus1 = {ReadU8(record, 26), ReadU8(record, 27)};
    set.cbQpOffset = ReadI8(record, 28);
    set.crQpOffset = ReadI8(record, 29);
    set.betaOffsetDiv2 = ReadI8(record, 30);
    set.tcOffsetDiv2 = ReadI8(record, 31);
    set.qpDeltaDepth = ReadU8(record, 32);
    // The limits are also the space in the record: 19 widths of 2 bytes from 36 end at 74, where
    // the heights begin, and 21 heights end at 116, the place of the initial quantiser.
    set.columnWidthsMinus1.resize(std::min(ReadU8(record, 33), 19u));
    set.rowHeightsMinus1.resize(std::min(ReadU8(record, 34), 21u));
    for (size_t i = 0; i < set.columnWidthsMinus1.size(); ++i) {
        set.columnWidthsMinus1[i] = ReadU16(record, 36 + 2 * i);
    }
    for (size_t i = 0; i < set.rowHeightsMinus1.size(); ++i) {
        set.rowHeightsMinus1[i] = ReadU16(record, 74 + 2 * i);
    }
    set.log2MergeLevelMinus2 = ReadU8(record, 35);
    set.initQpMinus26 = ReadI8(record, 116);
    return set;
}

// Returns the offset after the last list, where the next size of block begins. ReadScaling
// therefore has to read the sizes in ascending order.
template <class Lists>
size_t ReadLists(ByteView bytes, size_t offset, Lists& lists) {
    for (auto& list : lists) {
        for (uint8_t& factor : list) factor = static_cast<uint8_t>(ReadU8(bytes, offset++));
    }
    return offset;
}

hevc::ScalingLists ReadScaling(ByteView matrices, ByteView record) {
    hevc::ScalingLists lists;
    size_t offset = ReadLists(matrices, 0, lists.lists4x4);
    offset = ReadLists(matrices, offset, lists.lists8x8);
    offset = ReadLists(matrices, offset, lists.lists16x16);
    ReadLists(matrices, offset, lists.lists32x32);
    for (size_t i = 0; i < 6; ++i) lists.dc16x16[i] = static_cast<uint8_t>(ReadU8(record, kFactorsDc + i));
    for (size_t i = 0; i < 2; ++i)
        lists.dc32x32[i] = static_cast<uint8_t>(ReadU8(record, kFactorsDc + 6 + i));
    return lists;
}

bool IsSound(const hevc::SequenceSet& set) {
    // The sum is checked before the shifts, which keeps them at 6 or less. Blocks of 8 with a
    // difference of 3 reach 3 + 3 = 6, the largest block of 64. A height of 1080 passes with
    // blocks of 8, but not with 16.
    const uint32_t log2Min = set.log2MinCodingBlockMinus3 + 3;
    return set.log2MaxOrderCountLsbMinus4 <= 12 && log2Min + set.log2DiffCodingBlock <= 6 && set.width > 0 &&
           set.height > 0 && set.width % (1u << log2Min) == 0 && set.height % (1u << log2Min) == 0;
}

/// Returns why the engine can't decode the stream; nothing if it can.
std::optional<std::string> FindObstacle(const hevc::SequenceSet& set) {
    if (set.chromaFormat != 1) return "the engine decodes only 4:2:0 pictures of HEVC";
    const uint32_t bits = set.bitDepthLumaMinus8;
    if (bits == set.bitDepthChromaMinus8 && (bits == 0 || bits == 2)) return {};
    return "the engine decodes HEVC with 8 or 10 bits only";
}

/// The parameter sets that the decoder gets: with order counts of fixed length, slices that contain their
/// references, and without features that don't affect the picture.
struct DecoderSets {
    hevc::SequenceSet sequence;
    hevc::PictureSet picture;

    DecoderSets(const hevc::SequenceSet& original, const hevc::PictureSet& originalPicture)
        : sequence(original), picture(originalPicture) {
        sequence.log2MaxOrderCountLsbMinus4 = kOrderCountBits - 4;
        // Each rewritten slice brings its own reference set, so the sequence needs none.
        sequence.referenceSets.clear();
        sequence.longTerm.clear();
        // Most pictures that the decoder keeps for reordering.
        constexpr uint32_t kUsualReordering = 2;
        // HEVC doesn't allow more reordered pictures than maxPicturesMinus1, so a stream with 1
        // there gets 1 and not 2.
        sequence.maxReordered = std::min(kUsualReordering, sequence.maxPicturesMinus1);
        // WriteSliceStart uses these same sets, so the fields disappear from the slice headers as
        // well.
        picture.outputFlagPresent = false;
        picture.extraSliceBits = 0;
    }

    ByteList Write() const {
        ByteList sets;
        hevc::WriteVideoSet(sets, sequence);
        hevc::WriteSequenceSet(sets, sequence);
        hevc::WritePictureSet(sets, picture);
        return sets;
    }

    /// Replaces the start of a slice header, and copies the rest with the slice's data.
    void AppendSlice(ByteList& stream, ByteView payload, const hevc::SliceHeader& slice) const {
        // IDR units keep their type, and all others become trailing pictures. So the decoder
        // doesn't notice other random access points, and Decode has to stop the program for them.
        const hevc::UnitHeader unit(payload);
        BitWriter out;
        hevc::WriteSliceStart(out, unit.IsIdr() ? unit.type : hevc::UnitHeader::kTrailing, slice, sequence,
                              picture);
        BitReader rest(payload);
        // Both positions are in bits of the original header. What follows the references is copied
        // unchanged, so the flags that determine its fields must be equal in the original and the
        // new sets.
        rest.Skip(slice.afterReferences);
        out.Copy(rest, slice.end - slice.afterReferences);
        out.Close();
        ByteList rewritten = out.Bytes();
        // The header ends with a 1 and zeros up to the next byte.
        const ByteView data = payload.subspan(slice.end / 8 + 1);
        rewritten.insert(rewritten.end(), data.begin(), data.end());
        AppendUnit(stream, rewritten);
    }
};

}  // namespace

std::optional<PlanarPicture> HevcPicture::Decode(const MessageView& message, ByteView bitstream,
                                                 ByteView matrices, Complaints& complaints) {
    const ByteView record = message.Record();
    if (record.size() < kHevcRecordBytes) {
        complaints.push_back("the message has no picture record");
        return {};
    }
    const uint32_t surface = ReadU8(record, kHevcSurface);
    // The surface is about to be overwritten, so its old picture is forgotten even if decoding
    // fails below, and can't be a reference of this picture either.
    decoded_.erase(surface);

    const hevc::SequenceSet sequence = ReadHevcSequence(message, record);
    hevc::PictureSet set = ReadHevcPicture(record);
    if (!IsSound(sequence)) {
        complaints.push_back("the size of the picture or of its blocks is impossible");
        return {};
    }
    if (sequence.scalingEnabled) {
        if (matrices.size() < kMatrixBytes) complaints.push_back("the scaling lists are missing");
        set.scaling = ReadScaling(matrices, record);
        set.scalingPresent = true;
    }

    std::vector<ByteView> units = SplitUnits(bitstream);
    // The size is tested first, so that UnitHeader gets at least 3 bytes. Parameter sets in the
    // bitstream are dropped too, as those from the message replace them.
    std::erase_if(units, [](ByteView unit) { return unit.size() < 3 || !hevc::UnitHeader(unit).IsSlice(); });
    if (const auto obstacle = FindObstacle(sequence)) {
        complaints.push_back(*obstacle);
        return {};
    }
    if (units.empty()) {
        complaints.damage = kIsDamaged;
        return {};
    }
    // A random access point whose order count isn't higher than all before begins a new part of the stream.
    const int32_t orderCount = ReadI32(record, kOrderCount);
    const hevc::UnitHeader first(units[0]);
    const bool isCut = first.IsBrokenLink() || (first.IsRandomAccess() && orderCount <= highestOrderCount_);
    // An IDR picture resets the decoder by itself, so the program only restarts if it had trouble
    // before. Other cuts reach it as trailing pictures and need a restart. This must come before
    // the next line, since Begin resets the highest order count.
    if (first.IsIdr() || isCut) Begin(hadDamage_ || !first.IsIdr());
    highestOrderCount_ = std::max(highestOrderCount_, orderCount);
    const auto references = ReadReferences(record, complaints);
    if (!references) return {};

    const DecoderSets sets(sequence, set);
    // With log2MaxOrderCountLsbMinus4 = 4 the range is 256, so a picture with order count 300 must
    // have 300 - 256 = 44 in its slices.
    const uint32_t range = 16u << sequence.log2MaxOrderCountLsbMinus4;
    ByteList slices;
    for (ByteView unit : units) {
        const ByteList payload = Unescape(unit);
        // Reading needs the original sets, which determine the lengths of the fields; writing uses
        // the simplified ones.
        auto slice = hevc::ReadSliceHeader(payload, sequence, set, references->UsedReferences());
        if (!slice || slice->end / 8 >= payload.size()) {
            complaints.push_back("a slice ends inside its header");
            return {};
        }
        if (!slice->dependent && slice->orderCountLsb != (references->orderCountLsb & (range - 1))) {
            complaints.push_back("the order count is not that of the slice");
        }
        // The message decides about the references, not the stream, so a wrong list of the driver
        // shows in the picture.
        slice->orderCountLsb = references->orderCountLsb;
        slice->references = references->references;
        slice->longTerm = references->longTerm;
        sets.AppendSlice(slices, payload, *slice);
    }
    const auto picture = Run(sets.Write(), slices);
    if (!program_.Trouble().empty())
        complaints.damage = program_.IsDamaged() ? program_.Trouble() : kLacksReference;
    hadDamage_ |= !program_.Trouble().empty();
    // A picture with damage, or one that lacked a reference, isn't whole. ReadReferences then
    // reports damage for pictures that use it, so that errors carry on as far as the references
    // do.
    decoded_[surface] = {orderCount, false, complaints.damage.empty()};
    return picture;
}

void HevcPicture::Begin(bool isAnew) {
    decoded_.clear();
    highestOrderCount_ = INT32_MIN;
    if (!isAnew) return;
    program_.Stop();
    // A new program knows no parameter sets. With `sets_` empty, Run sends them again.
    sets_.clear();
    hadDamage_ = false;
}

std::optional<hevc::SliceHeader> HevcPicture::ReadReferences(ByteView record, Complaints& complaints) {
    enum class Use { None, Before, After, LongTerm };
    std::array<Use, kHevcReferences> uses{};
    std::vector<uint32_t> order;  // long-term pictures, in the message's order
    const int32_t current = ReadI32(record, kOrderCount);
    hevc::SliceHeader result;
    // Negative order counts wrap around: -2 becomes 65534.
    result.orderCountLsb = static_cast<uint32_t>(current) & 0xFFFF;
    for (const auto& [offset, use] :
         {std::pair{kUsedBefore, Use::Before}, {kUsedAfter, Use::After}, {kUsedLongTerm, Use::LongTerm}}) {
        // Distances start from 0 and must grow strictly: -1, -3 is right before the picture, but
        // -2, -1 gets a complaint, as does a later picture in this list. The difference of two
        // order counts may need more than 32 bits.
        int64_t last = 0;
        for (size_t i = 0; i < kUsedEach; ++i) {
            const uint32_t index = ReadU8(record, offset + i);
            if (index == kNoIndex) continue;
            if (index >= kHevcReferences || ReadU8(record, kHevcReferenceList + index) == kNoSurface) {
                complaints.push_back("a reference set names a picture that is not in the list");
                return {};
            }
            uses[index] = use;
            if (use == Use::LongTerm) {
                order.push_back(index);
                continue;
            }
            const int64_t delta = int64_t{ReadI32(record, kHevcReferenceOrderCounts + 4 * index)} - current;
            if (use == Use::Before ? delta >= last : delta <= last) {
                complaints.push_back("a reference set is not ordered by distance");
            }
            last = delta;
        }
    }
    for (uint32_t i = 0; i < kHevcReferences; ++i) {
        if (uses[i] != Use::LongTerm) order.push_back(i);
    }

    for (uint32_t index : order) {
        const uint32_t surface = ReadU8(record, kHevcReferenceList + index);
        const bool used = uses[index] != Use::None;
        const auto known = decoded_.find(surface);
        const bool isKnown = known != decoded_.end();
        // Unused pictures that are known stay in the result, marked as unused, so that the decoder
        // keeps them for later pictures. Unknown ones matter only if this picture uses them.
        if (!isKnown && !used) continue;
        const int32_t orderCount = ReadI32(record, kHevcReferenceOrderCounts + 4 * index);
        if (isKnown && orderCount != known->second.orderCount) {
            complaints.push_back("reference " + std::to_string(index) +
                                 " has another order count than when it was decoded");
        }
        if (used && !(isKnown && known->second.isWhole)) complaints.damage = kLacksReference;
        // The mark stays for later pictures, as a long-term reference in HEVC can't become
        // short-term again. So it is listed as long-term even when this picture doesn't use it.
        if (isKnown) known->second.longTerm |= uses[index] == Use::LongTerm;
        const int64_t delta = int64_t{orderCount} - current;
        if (isKnown ? known->second.longTerm : uses[index] == Use::LongTerm) {
            result.longTerm.push_back({static_cast<uint32_t>(orderCount) & 0xFFFF, used, {}});
        } else if (std::abs(delta) > INT16_MAX ||
                   !result.references.Insert({static_cast<int32_t>(delta), used})) {
            complaints.push_back("a reference is too far away or has the order count of another picture");
        }
    }
    return result;
}

std::optional<PlanarPicture> HevcPicture::Run(ByteList sets, const ByteList& slices) {
    ByteList input;
    // The sets are sent only if they differ from the last ones, and have to precede the slices.
    if (sets != sets_) input = sets_ = std::move(sets);
    input.insert(input.end(), slices.begin(), slices.end());
    images_ = program_.Decode({.kind = DecoderRequest::HevcPicture}, input);
    if (images_.size() == 1) return images_[0].Planes();
    // Without exactly one image, it is uncertain what the program has taken in, so the next
    // picture brings the sets again.
    sets_.clear();
    return {};
}

}  // namespace sim
