/*
 * Turns the picture record of a message back into H.264 parameter sets, puts them before the
 * slices and has the decoder program decode the result. Before that, the record is compared with
 * the first slice and with what is known of its references, and contradictions become complaints.
 * After it, the surface is noted with its numbers, fields and state, which later pictures are
 * checked against. Pictures therefore have to come in decoding order, and the second field right
 * after the first. The parameter sets sent last are kept as well, so that only changed ones are
 * sent again.
 */
#include "simulator/gpu/engines/h264_picture.h"

#include <algorithm>
#include <utility>

#include "simulator/bitstream/nal_units.h"

namespace sim {
namespace {

constexpr size_t kH264RecordBytes = 1124, kScalingBytes = 224, kH264References = 16;
constexpr uint32_t kNoReference = 0xFF;

/// Offsets in the picture record.
constexpr size_t kSequenceFlags = 8, kPictureFlags = 12, kSliceGroupsMinus1 = 28, kScaling4x4 = 36,
                 kScaling8x8 = 132, kFrameNum = 260, kFrameNums = 264, kOrderCounts = 328,
                 kH264ReferenceOrderCounts = 336, kH264Surface = 464, kReferenceCount = 468,
                 kH264ReferenceList = 472, kNonExisting = 1116, kUsedFlags = 1120;

// Takes the sequence's values from the record, but its size from the message. The profile is set
// to 100 because the syntax of that profile has the chroma format, the bit depths and the scaling
// lists.
h264::SequenceSet ReadH264Sequence(const MessageView& message, ByteView record) {
    const uint32_t flags = ReadU32(record, kSequenceFlags);
    h264::SequenceSet set;
    set.profile = 100;
    set.chromaFormat = ReadU8(record, 16);
    set.bitDepthLumaMinus8 = ReadU8(record, 17);
    set.bitDepthChromaMinus8 = ReadU8(record, 18);
    set.log2MaxFrameNumMinus4 = ReadU8(record, 19);
    set.orderCountType = ReadU8(record, 20);
    set.log2MaxOrderCountLsbMinus4 = ReadU8(record, 21);
    set.referenceFrames = ReadU8(record, 22);
    set.direct8x8Inference = flags & 1;
    set.frameMbsOnly = flags >> 2 & 1;
    set.deltaOrderAlwaysZero = flags >> 3 & 1;
    set.mbAdaptiveFields = flags >> 1 & 1;
    set.widthInMbs = message.Width() / 16;
    // Unless all pictures are frames, a map unit covers two rows of macroblocks: 1088 lines are 68
    // units with frames only, else 34.
    set.heightInMapUnits = message.Height() / (set.frameMbsOnly ? 16 : 32);
    return set;
}

template <size_t kSize>
void ReadList(ByteView record, size_t offset, const std::array<uint8_t, kSize>& scan,
              std::array<uint8_t, kSize>& list) {
    // The record has the factors by their place in the block, the parameter set in the order of
    // the scan.
    for (size_t i = 0; i < kSize; ++i) list[i] = static_cast<uint8_t>(ReadU8(record, offset + scan[i]));
}

// The id stays unset here, since it is not taken from the record: `Run` takes it from each slice.
h264::PictureSet ReadH264Picture(ByteView record) {
    const uint32_t flags = ReadU32(record, kPictureFlags);
    h264::PictureSet set;
    set.transform8x8 = flags & 1;
    set.redundantCountPresent = flags >> 1 & 1;
    set.constrainedIntra = flags >> 2 & 1;
    set.deblockingControlPresent = flags >> 3 & 1;
    set.weightedBipredIdc = flags >> 4 & 3;
    set.weightedPrediction = flags >> 6 & 1;
    set.orderPresent = flags >> 7 & 1;
    set.entropyCoding = flags >> 8 & 1;
    set.initQpMinus26 = ReadI8(record, 24);
    set.initQsMinus26 = ReadI8(record, 25);
    set.chromaQpOffset = {ReadI8(record, 26), ReadI8(record, 27)};
    set.activeReferencesMinus1 = {ReadU8(record, 30), ReadU8(record, 31)};
    // The six lists of 16 bytes fill 96 bytes from 36 on, so the two of 64 bytes begin at 132.
    // Together they are the 224 bytes of `kScalingBytes`.
    for (size_t i = 0; i < 6; ++i) {
        ReadList(record, kScaling4x4 + 16 * i, h264::kZigZag4x4, set.scaling.lists4x4[i]);
    }
    for (size_t i = 0; i < 2; ++i) {
        ReadList(record, kScaling8x8 + 64 * i, h264::kZigZag8x8, set.scaling.lists8x8[i]);
    }
    return set;
}

/// The slices without those of other views, whose NAL units have other types.
std::vector<ByteView> SplitSlices(ByteView bitstream) {
    std::vector<ByteView> units = SplitUnits(bitstream);
    std::erase_if(units, [](ByteView unit) { return !h264::UnitHeader(unit[0]).IsSlice(); });
    return units;
}

// Both values are stored minus 4, so 12 stands for 16 bits, the most that H.264 allows. The limit
// also keeps the shifts of 16 by these values within 32 bits, at 65536 or less.
bool IsSound(const h264::SequenceSet& sequence) {
    return std::max(sequence.log2MaxFrameNumMinus4, sequence.log2MaxOrderCountLsbMinus4) <= 12;
}

/// Returns why the engine can't decode the stream; nothing if it can.
std::optional<std::string> FindObstacle(const h264::SequenceSet& sequence, ByteView record) {
    const uint32_t bits = 8 + std::max(sequence.bitDepthLumaMinus8, sequence.bitDepthChromaMinus8);
    if (bits != 8) return "the engine decodes no H.264 with " + std::to_string(bits) + " bits";
    if (sequence.chromaFormat > 1) return "the engine decodes only grey and 4:2:0 pictures of H.264";
    if (ReadU8(record, kSliceGroupsMinus1) != 0) return "the engine knows no slice groups";
    // Sizes were divided by whole macroblocks, so a width of 15 also counts as 0.
    if (sequence.widthInMbs == 0 || sequence.heightInMapUnits == 0) return "the picture has no size";
    return {};
}

// A mismatch is only reported. Decoding goes on with the values of both.
void CheckSlice(ByteView record, const h264::SequenceSet& sequence, const h264::SliceHeader& slice,
                Complaints& complaints) {
    if (slice.frameNum != ReadU32(record, kFrameNum))
        complaints.push_back("frame_num is not that of the slice");
    // Slices carry the low bits of the order count only with type 0.
    if (sequence.orderCountType != 0) return;
    const uint32_t range = 16u << sequence.log2MaxOrderCountLsbMinus4;
    const size_t place = kOrderCounts + (slice.bottomField ? 4 : 0);
    // The record has the whole count, the slice only its low bits: with a range of 16, a count of
    // 35 fits a slice that says 3.
    if ((ReadU32(record, place) & (range - 1)) != slice.orderCountLsb) {
        complaints.push_back("the order count is not that of the slice");
    }
}

}  // namespace

std::optional<h264::SliceHeader> H264Picture::ReadSlice(const MessageView& message, ByteView bitstream) {
    const ByteView record = message.Record();
    const h264::SequenceSet sequence = ReadH264Sequence(message, record);
    const std::vector<ByteView> slices = SplitSlices(bitstream);
    // `Decode` relies on this check of the size for its later reads of the record. An unsound
    // sequence must not reach the parser, as it gives the widths of header fields.
    if (record.size() < kH264RecordBytes || slices.empty() || !IsSound(sequence)) return {};
    return h264::ReadSliceHeader(slices[0], sequence, ReadH264Picture(record));
}

std::optional<PlanarPicture> H264Picture::Decode(const MessageView& message, ByteView bitstream,
                                                 ByteView matrices, Complaints& complaints) {
    const ByteView record = message.Record();
    h264::SequenceSet sequence = ReadH264Sequence(message, record);
    const std::vector<ByteView> slices = SplitSlices(bitstream);
    // Returns before any state changes, so a message for another view does not disturb the
    // references or a pending first field.
    if (slices.empty()) {
        complaints.damage = "there is no slice, or only one of a further view";
        return {};
    }
    // `ReadSlice` returns nothing for such a sequence, so decoding ends just below with a second
    // complaint.
    if (!IsSound(sequence)) complaints.push_back("frame_num or the order count has more than 16 bits");
    const auto slice = ReadSlice(message, bitstream);
    if (!slice) {
        complaints.push_back("the first slice does not fit the message");
        return {};
    }
    if (const auto obstacle = FindObstacle(sequence, record)) {
        complaints.push_back(*obstacle);
        return {};
    }
    CheckSlice(record, sequence, *slice, complaints);
    // Only the first 224 bytes count. A shorter buffer never equals the record's lists and so gets
    // the complaint, too.
    if (!matrices.empty() && !std::ranges::equal(matrices.first(std::min(matrices.size(), kScalingBytes)),
                                                 record.subspan(kScaling4x4, kScalingBytes))) {
        complaints.push_back("the scaling lists are not those of the message");
    }
    // Messages for fields don't say how frames of the stream are coded.
    if (slice->field) {
        // Uses the value of the last frame. Otherwise the flag could change between frames and
        // fields, and `Run` would send another sequence set amid the stream.
        sequence.mbAdaptiveFields = adaptsFrames_;
    } else {
        adaptsFrames_ = sequence.mbAdaptiveFields;
    }

    const uint32_t surface = ReadU32(record, kH264Surface);
    const uint8_t fields = !slice->field ? kBothFields : slice->bottomField ? kBottomField : kTopField;
    // The second field has the surface of the picture just before and the other parity. After a
    // top field in surface 7, the pair is (7, 1), and a bottom field there looks for ~2 & 3 = 1. A
    // frame looks for 0, which is never stored.
    const bool isSecondField = firstField_ == std::pair(surface, static_cast<uint8_t>(~fields & kBothFields));
    // A second field must not begin anew, since that would forget the first field, which it may
    // refer to.
    if (h264::UnitHeader(slices[0][0]).type == h264::UnitType::IdrSlice && !isSecondField) Begin();
    // A new picture replaces what the surface held. For a second field the entry stays, so that
    // `Remember` can add to it.
    if (!isSecondField) decoded_.erase(surface);
    // A first field waits for one picture only. If the next one doesn't complete it, it stays
    // single.
    firstField_.reset();
    if (slice->field && !isSecondField) firstField_ = {surface, fields};
    // Comes after the entry of a replaced picture is gone and before `Remember` adds this one, so
    // references are compared with earlier pictures only.
    CheckReferences(record, complaints);
    const h264::PictureSet set = ReadH264Picture(record);
    std::vector<h264::SliceHeader> headers;
    for (const ByteView unit : slices) {
        // A slice with an unreadable header is left out of the check of references, but `Run`
        // still passes it on.
        if (auto header = h264::ReadSliceHeader(unit, sequence, set)) headers.push_back(std::move(*header));
    }
    const bool hasReferences = HasWholeReferences(record, headers, sequence);
    const bool isDecoded = Run(sequence, set, record, slices, isSecondField);
    // `Trouble` is asked after `Run`, so that it covers this picture.
    const bool isWhole = hasReferences && program_.Trouble().empty();
    if (!isWhole) complaints.damage = program_.IsDamaged() ? program_.Trouble() : kLacksReference;
    // Stays set until the next IDR picture, where `Begin` restarts the decoder.
    hadDamage_ |= program_.IsDamaged();
    // Also done if no image came out, so that the surface has an entry when later pictures refer
    // to it.
    Remember(record, *slice, fields, isWhole);
    if (!isDecoded) return {};
    const PlanarPicture frame = images_[0].Planes();
    return slice->field ? frame.Field(slice->bottomField) : frame;
}

/// Forgets all references. After damage the decoder is restarted as well, since damage may affect later
/// pictures.
void H264Picture::Begin() {
    decoded_.clear();
    // Reads and clears the flag at once, so damage leads to one restart only.
    if (!std::exchange(hadDamage_, false)) return;
    program_.Stop();
    // A restarted decoder has no parameter sets. With this empty, `Run` sends the sequence set
    // again and forgets the picture sets, too.
    sequenceSet_.clear();
}

void H264Picture::CheckReferences(ByteView record, Complaints& complaints) const {
    uint32_t count = 0;
    for (uint32_t i = 0; i < kH264References; ++i) {
        const std::string name = "reference " + std::to_string(i);
        const uint32_t entry = ReadU8(record, kH264ReferenceList + i);
        // Two bits for each reference, the lower for the top field: flags of 0xC0 mean that both
        // fields of reference 3 are used.
        const uint32_t used = ReadU32(record, kUsedFlags) >> 2 * i & kBothFields;
        if (entry == kNoReference) {
            if (used != 0) complaints.push_back(name + " is marked as used and does not exist");
            continue;
        }
        ++count;
        if (used == 0) complaints.push_back(name + " is not marked as used");
        if (ReadU16(record, kNonExisting) >> i & 1) continue;  // a gap in frame_num: there is no such picture
        // The low seven bits are the surface. Nothing can be compared if no picture is known
        // there, but `HasWholeReferences` counts such a reference as broken.
        const auto known = decoded_.find(entry & 0x7F);
        if (known == decoded_.end()) continue;
        const uint32_t frameNum = ReadU32(record, kFrameNums + 4 * i);
        // Bit 31 marks long-term references, whose number is not a frame_num and so isn't
        // compared.
        const bool longTerm = frameNum >> 31;
        if (!longTerm && frameNum != known->second.frameNum) {
            complaints.push_back(name + " has another frame_num than when it was decoded");
        }
        for (uint32_t field = 0; field < 2; ++field) {
            const int32_t order = ReadI32(record, kH264ReferenceOrderCounts + 8 * i + 4 * field);
            // Compares only fields that are both used and decoded, as the other counts may never
            // have been set.
            if ((used & known->second.fields) >> field & 1 && order != known->second.order[field]) {
                complaints.push_back(name + " has other order counts than when it was decoded");
            }
        }
    }
    if (count != ReadU32(record, kReferenceCount)) complaints.push_back("the number of references is wrong");
}

bool H264Picture::HasWholeReferences(ByteView record, const std::vector<h264::SliceHeader>& slices,
                                     const h264::SequenceSet& sequence) const {
    std::vector<KeptPicture> kept;
    uint32_t broken = 0;
    for (uint32_t i = 0; i < kH264References; ++i) {
        const uint32_t entry = ReadU8(record, kH264ReferenceList + i);
        if (entry == kNoReference) continue;
        const uint32_t frameNum = ReadU32(record, kFrameNums + 4 * i);
        const uint32_t used = ReadU32(record, kUsedFlags) >> 2 * i & kBothFields;
        const size_t order = kH264ReferenceOrderCounts + 8 * i;
        // `place` becomes the bit in the result of `FindNamed`, which has to match the bits of
        // `broken`.
        kept.push_back({.place = i,
                        .longTerm = frameNum >> 31 != 0,
                        .frameNum = frameNum & INT32_MAX,
                        .orderCounts = {ReadI32(record, order), ReadI32(record, order + 4)},
                        .fields = used});
        const auto known = decoded_.find(entry & 0x7F);
        // All used fields must have been decoded: if both are used (3) but only the top one is
        // known (1), 3 & ~1 = 2 remains, and the reference is broken.
        const bool isWhole =
            known != decoded_.end() && known->second.isWhole && (used & ~known->second.fields) == 0;
        if (!isWhole) broken |= 1u << i;
    }
    const std::array counts{ReadI32(record, kOrderCounts), ReadI32(record, kOrderCounts + 4)};
    // A broken reference does no harm unless a slice names it, so the lists are only worked out if
    // there is one. A frame counts with the lower of its two order counts.
    return broken == 0 || std::ranges::none_of(slices, [&](const h264::SliceHeader& slice) {
               const int32_t current = slice.field ? counts[slice.bottomField] : std::ranges::min(counts);
               return FindNamed(kept, slice, current, 16u << sequence.log2MaxFrameNumMinus4) & broken;
           });
}

void H264Picture::Remember(ByteView record, const h264::SliceHeader& slice, uint8_t fields, bool isWhole) {
    // Either finds the entry of the first field or makes a fresh one without fields and without
    // damage. So the updates below fit both cases, and damage to one field marks the whole
    // surface.
    Known& known = decoded_[ReadU32(record, kH264Surface)];
    known.frameNum = slice.frameNum;
    for (uint32_t field = 0; field < 2; ++field) {
        if (fields >> field & 1) known.order[field] = ReadI32(record, kOrderCounts + 4 * field);
    }
    known.fields |= fields;
    known.isWhole &= isWhole;
    // Marking operation 5 drops all references, and afterwards the picture counts as if it had
    // frame_num 0.
    constexpr uint32_t kForgetAll = 5;
    if (std::ranges::none_of(slice.marking,
                             [](const auto& command) { return command.operation == kForgetAll; })) {
        return;
    }
    // Order counts then start from the picture itself: a frame with 10 and 11 is kept with 0 and
    // 1, a single field with 0.
    const int32_t first = known.fields == kBothFields ? std::ranges::min(known.order)
                                                      : known.order[known.fields == kBottomField];
    known.frameNum = 0;
    for (int32_t& order : known.order) order -= first;
}

bool H264Picture::Run(const h264::SequenceSet& sequence, const h264::PictureSet& set, ByteView record,
                      const std::vector<ByteView>& slices, bool isSecondField) {
    // With pic_order_cnt_type 1, the offsets of the cycle aren't in the message: only applications know them.
    constexpr uint32_t kInCycles = 1;
    h264::SequenceSet plain = sequence;
    // With type 1, slices have order deltas of their own only if this flag is off. That leaves
    // room for the counts of the record.
    plain.deltaOrderAlwaysZero = false;
    ByteList input, bytes, data;
    h264::WriteSequenceSet(bytes, plain);
    // The sets are sent only if they changed. Picture sets depend on the sequence set, so a new
    // one makes all of them go out again.
    if (bytes != sequenceSet_) {
        input = sequenceSet_ = bytes;
        pictureSets_.clear();
    }
    for (ByteView slice : slices) {
        h264::PictureSet own = set;
        // Slices of one picture may name different sets, while the record describes just one. Its
        // values are therefore written under each id that is named.
        own.id = h264::ReadPictureSetId(slice);
        if (sequence.orderCountType == kInCycles) {
            const std::array orderCounts{ReadI32(record, kOrderCounts), ReadI32(record, kOrderCounts + 4)};
            h264::AppendWithOrderCounts(data, slice, orderCounts, sequence, own);
        } else {
            // The units were split off without start codes, so each gets one again.
            data.insert(data.end(), {std::byte{0}, std::byte{0}, std::byte{1}});
            data.insert(data.end(), slice.begin(), slice.end());
        }
        bytes.clear();
        h264::WritePictureSet(bytes, own);
        // An id not sent yet has an empty entry here, which differs from any written set.
        if (bytes == pictureSets_[own.id]) continue;
        pictureSets_[own.id] = bytes;
        input.insert(input.end(), bytes.begin(), bytes.end());
    }
    // Slices come after all sets: if two slices name sets 0 and 1, the input has both sets, then
    // both slices.
    input.insert(input.end(), data.begin(), data.end());
    images_ = program_.Decode({.kind = DecoderRequest::H264Picture, .isSecondField = isSecondField}, input);
    if (images_.size() == 1) return true;
    // Without exactly one image, it is open what the decoder took in, so the next call sends all
    // sets again.
    sequenceSet_.clear();
    return false;
}

}  // namespace sim
