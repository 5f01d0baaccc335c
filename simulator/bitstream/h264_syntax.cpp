/*
 * Parses H.264 parameter sets and slice headers into structures, and writes parameter sets and
 * altered slices back. Parameter sets come first: a PPS is only accepted when its SPS is known,
 * and a slice header can only be parsed with both, since they decide which fields exist and how
 * long they are. Readers go on through damaged data, which yields zeros after the end, and check
 * for overrun at the end, so each loop whose length comes from the stream needs its own limit. The
 * writers put scaling lists into the PPS only, and the slice rewriting changes the PPS that has to
 * go with the slice.
 */
#include "simulator/bitstream/h264_syntax.h"

#include <algorithm>

#include "simulator/bitstream/nal_units.h"

namespace sim::h264 {
namespace {

constexpr ScalingLists DefaultLists() {
    constexpr std::array<uint8_t, 16> intra4{6, 13, 13, 20, 20, 20, 28, 28, 28, 28, 32, 32, 32, 37, 37, 42};
    constexpr std::array<uint8_t, 16> inter4{10, 14, 14, 20, 20, 20, 24, 24, 24, 24, 27, 27, 27, 30, 30, 34};
    return {{intra4, intra4, intra4, inter4, inter4, inter4},
            {{{6,  10, 10, 13, 11, 13, 16, 16, 16, 16, 18, 18, 18, 18, 18, 23, 23, 23, 23, 23, 23, 25,
               25, 25, 25, 25, 25, 25, 27, 27, 27, 27, 27, 27, 27, 27, 29, 29, 29, 29, 29, 29, 29, 31,
               31, 31, 31, 31, 31, 33, 33, 33, 33, 33, 36, 36, 36, 36, 38, 38, 38, 40, 40, 42},
              {9,  13, 13, 15, 13, 15, 17, 17, 17, 17, 19, 19, 19, 19, 19, 21, 21, 21, 21, 21, 21, 22,
               22, 22, 22, 22, 22, 22, 24, 24, 24, 24, 24, 24, 24, 24, 25, 25, 25, 25, 25, 25, 25, 27,
               27, 27, 27, 27, 27, 28, 28, 28, 28, 28, 30, 30, 30, 30, 32, 32, 32, 33, 33, 35}}}};
}

constexpr ScalingLists kDefaultLists = DefaultLists();

// Profiles whose SPS has the additional fields for chroma format, bit depths and scaling. Reader
// and writer both ask here, so that they agree on the layout.
bool IsHighProfile(uint32_t profile) {
    constexpr uint32_t kHigh[] = {100, 110, 122, 244, 44, 83, 86, 118, 128, 138, 139, 134, 135};
    return std::ranges::find(kHigh, profile) != std::end(kHigh);
}

/// An absent list repeats the one before it, or takes `fallback`.
template <size_t kSize>
void ReadList(BitReader& in, std::array<uint8_t, kSize>& list, const std::array<uint8_t, kSize>& fallback,
              const std::array<uint8_t, kSize>& standard) {
    if (!in.Flag()) {
        list = fallback;
        return;
    }
    // Factors are coded as differences, starting from 8. Once `next` is 0, no more differences
    // follow and the last factor fills the rest: the differences 8 and -16 give a list of only
    // 16s.
    int32_t last = 8, next = 8;
    for (size_t i = 0; i < kSize; ++i) {
        if (next != 0) {
            // The mask wraps the sum to 0..255, also for negative sums: 250 + 10 becomes 4.
            next = (last + in.Signed()) & 255;
            // A zero right at the start has another meaning: use the standard's default list.
            if (i == 0 && next == 0) {
                list = standard;
                return;
            }
        }
        if (next != 0) last = next;
        list[i] = static_cast<uint8_t>(last);
    }
}

/// `outer` replaces the first list of each kind if that is absent. 8 x 8 lists only exist with the 8 x 8
/// transform.
ScalingLists ReadScaling(BitReader& in, const ScalingLists& outer, bool with8x8) {
    ScalingLists lists = outer;
    for (size_t i = 0; i < 6; ++i) {
        // Lists 0 and 3 start the intra and inter groups and fall back to `outer`; the others fall
        // back to their predecessor, which has already been read at this point.
        ReadList(in, lists.lists4x4[i], i % 3 == 0 ? outer.lists4x4[i] : lists.lists4x4[i - 1],
                 kDefaultLists.lists4x4[i]);
    }
    for (size_t i = 0; with8x8 && i < 2; ++i) {
        ReadList(in, lists.lists8x8[i], outer.lists8x8[i], kDefaultLists.lists8x8[i]);
    }
    return lists;
}

template <size_t kSize>
void WriteList(BitWriter& out, const std::array<uint8_t, kSize>& list) {
    out.Flag(true);
    int32_t last = 8;
    for (uint8_t factor : list) {
        // The difference is wrapped to a signed byte, which the mask in `ReadList` reverses: from
        // 8 to 200 it is 192, written as -64, and 8 - 64 = -56 is read as 200. A factor must not
        // be 0, since that would end the list; `ReadList` never stores one.
        out.Signed(static_cast<int8_t>(factor - last));
        last = factor;
    }
}

void ReadOrderCycle(BitReader& in, SequenceSet& set) {
    constexpr uint32_t kLongest = 255;
    set.deltaOrderAlwaysZero = in.Flag();
    set.orderOfNonReference = in.Signed();
    set.orderOfBottomField = in.Signed();
    // The limit keeps a damaged count from causing a huge allocation.
    set.orderCycle.resize(std::min(in.Unsigned(), kLongest));
    for (int32_t& step : set.orderCycle) step = in.Signed();
}

/// Whether the values are valid; if not, the set is damaged.
bool IsSound(const SequenceSet& set) {
    constexpr uint32_t kMostMbs = 512, kMostReferences = 16, kWidestMinus4 = 12;
    // Checks that cropping leaves at least one sample. It subtracts instead of adding the two
    // edges, as their sum could overflow.
    const auto leavesSome = [](uint32_t one, uint32_t other, uint32_t side) {
        return one < side && other < side - one;
    };
    // Subtracting 1 also rejects a size of 0, which wraps to the largest number. A size becomes 0
    // if `Unsigned` returned UINT32_MAX before 1 was added. The limits on the log2 values keep the
    // later fields at 16 bits or less.
    return set.widthInMbs - 1 < kMostMbs && set.heightInMapUnits - 1 < kMostMbs &&
           leavesSome(set.cropLeft, set.cropRight, set.Width()) &&
           leavesSome(set.cropTop, set.cropBottom, set.Height()) && set.referenceFrames <= kMostReferences &&
           set.orderCountType <= 2 && set.log2MaxFrameNumMinus4 <= kWidestMinus4 &&
           set.log2MaxOrderCountLsbMinus4 <= kWidestMinus4;
}

// Expects `in` behind the unit's header byte. Reading ends after the cropping fields, so the VUI
// is ignored.
std::optional<SequenceSet> ReadSequenceSet(BitReader& in) {
    SequenceSet set;
    set.profile = in.Bits(8);
    set.constraintFlags = in.Bits(8);
    set.level = in.Bits(8);
    set.id = in.Unsigned();
    if (IsHighProfile(set.profile)) {
        set.chromaFormat = in.Unsigned();
        // 4:4:4 has further fields here and more 8 x 8 lists, which `ScalingLists` has no room
        // for.
        if (set.chromaFormat == 3) return {};
        set.bitDepthLumaMinus8 = in.Unsigned();
        set.bitDepthChromaMinus8 = in.Unsigned();
        if (in.Flag()) return {};  // qpprime_y_zero_transform_bypass_flag
        if (in.Flag()) set.scaling = ReadScaling(in, kDefaultLists, true);
    }
    set.log2MaxFrameNumMinus4 = in.Unsigned();
    set.orderCountType = in.Unsigned();
    if (set.orderCountType == 0) set.log2MaxOrderCountLsbMinus4 = in.Unsigned();
    if (set.orderCountType == 1) ReadOrderCycle(in, set);
    set.referenceFrames = in.Unsigned();
    set.mayLackNumbers = in.Flag();
    set.widthInMbs = in.Unsigned() + 1;
    set.heightInMapUnits = in.Unsigned() + 1;
    set.frameMbsOnly = in.Flag();
    if (!set.frameMbsOnly) set.mbAdaptiveFields = in.Flag();
    set.direct8x8Inference = in.Flag();
    if (in.Flag()) {
        // Cropping is coded in chroma samples, and in pairs of rows if there may be fields. With
        // 4:2:0 and frames only, a bottom offset of 4 means 8 luma rows, which turns 68 * 16 =
        // 1088 rows into 1080.
        const uint32_t unitX = set.chromaFormat == 0 ? 1 : 2;
        const uint32_t unitY = (set.chromaFormat == 1 ? 2 : 1) * (set.frameMbsOnly ? 1 : 2);
        set.cropLeft = in.Unsigned() * unitX;
        set.cropRight = in.Unsigned() * unitX;
        set.cropTop = in.Unsigned() * unitY;
        set.cropBottom = in.Unsigned() * unitY;
    }
    if (in.Overrun() || !IsSound(set)) return {};
    return set;
}

std::optional<PictureSet> ReadPictureSet(BitReader& in, const ParameterSets& known) {
    PictureSet set;
    set.id = in.Unsigned();
    set.sequence = in.Unsigned();
    // The SPS must have been stored before, because its scaling lists are merged into this set.
    const SequenceSet* sequence = known.FindSequence(set.sequence);
    if (!sequence) return {};
    set.entropyCoding = in.Flag();
    set.orderPresent = in.Flag();
    // More than one slice group would add fields of variable layout here.
    if (in.Unsigned() != 0) return {};
    for (uint32_t& count : set.activeReferencesMinus1) count = in.Unsigned();
    set.weightedPrediction = in.Flag();
    set.weightedBipredIdc = in.Bits(2);
    set.initQpMinus26 = in.Signed();
    set.initQsMinus26 = in.Signed();
    // Both chroma planes share this offset unless the optional end of the set has a second one.
    set.chromaQpOffset.fill(in.Signed());
    set.deblockingControlPresent = in.Flag();
    set.constrainedIntra = in.Flag();
    set.redundantCountPresent = in.Flag();
    // Copies the lists of the SPS, so that users of a PPS need not look at the SPS for them. Lists
    // in the PPS itself replace them below, with those of the SPS, or else the defaults, as
    // fallback.
    if (sequence->scaling) set.scaling = *sequence->scaling;
    if (in.MoreData()) {
        set.transform8x8 = in.Flag();
        if (in.Flag()) {
            set.scaling = ReadScaling(in, sequence->scaling.value_or(kDefaultLists), set.transform8x8);
        }
        set.chromaQpOffset[1] = in.Signed();
    }
    if (in.Overrun()) return {};
    return set;
}

void ReadListChanges(BitReader& in, SliceHeader& slice) {
    const uint32_t lists = slice.IsIntra() ? 0 : slice.IsBipredictive() ? 2 : 1;
    for (uint32_t list = 0; list < lists; ++list) {
        if (!in.Flag()) continue;
        // After the end `Unsigned` returns 0, which is not `kEnd`, so only the overrun check stops
        // the loop on damaged data.
        while (!in.Overrun()) {
            const uint32_t operation = in.Unsigned();
            if (operation == ListChange::kEnd) break;
            slice.listChanges[list].push_back({operation, in.Unsigned()});
        }
    }
}

// Reads the prediction weights only to get to the fields behind them. `active` contains counts
// minus 1, hence the `<=` in the loop, and the overrun check bounds counts from damaged data.
void SkipWeights(BitReader& in, bool hasChroma, bool bipredictive, const std::array<uint32_t, 2>& active) {
    in.Unsigned();
    if (hasChroma) in.Unsigned();
    for (uint32_t list = 0; list < (bipredictive ? 2u : 1u); ++list) {
        for (uint32_t i = 0; i <= active[list] && !in.Overrun(); ++i) {
            // A weight and an offset for luma; for chroma the same for each of two planes.
            const int luma = in.Flag() ? 2 : 0;
            for (int n = 0; n < luma; ++n) in.Signed();
            const int chroma = hasChroma && in.Flag() ? 4 : 0;
            for (int n = 0; n < chroma; ++n) in.Signed();
        }
    }
}

void ReadMarking(BitReader& in, bool idr, SliceHeader& slice) {
    if (idr) {
        // no_output_of_prior_pics_flag, which is not kept.
        in.Skip(1);
        slice.longTermIdr = in.Flag();
        return;
    }
    // Without this flag `marking` stays empty, which stands for the sliding window.
    if (!in.Flag()) return;
    while (!in.Overrun()) {
        MarkingCommand command{in.Unsigned(), 0, 0};
        if (command.operation == 0) return;
        // Operation 5 has no operands, 3 has two, and the others have one.
        if (command.operation != 5) command.first = in.Unsigned();
        if (command.operation == 3) command.second = in.Unsigned();
        slice.marking.push_back(command);
    }
}

}  // namespace

ScalingLists ScalingLists::Flat() {
    ScalingLists lists;
    for (auto& list : lists.lists4x4) list.fill(16);
    for (auto& list : lists.lists8x8) list.fill(16);
    return lists;
}

bool ParameterSets::Take(ByteView unit) {
    const ByteList payload = Unescape(unit);
    if (payload.empty()) return false;
    // Both readers start behind the header byte. The PPS reader also gets this object, to find the
    // SPS it refers to.
    BitReader in(ByteView(payload).subspan(1));
    const UnitType type = UnitHeader(payload[0]).type;
    if (type == UnitType::SequenceSet) return Keep(ReadSequenceSet(in));
    if (type == UnitType::PictureSet) return Keep(ReadPictureSet(in, *this));
    return false;
}

uint32_t ReadPictureSetId(ByteView unit) {
    // The id is the third code after the header byte, so a short prefix of the unit is enough.
    const ByteList payload = Unescape(unit.first(std::min<size_t>(unit.size(), 24)));
    BitReader in(payload);
    in.Skip(8);
    in.Unsigned();
    in.Unsigned();
    return in.Unsigned();
}

// `sequence` and `picture` must be the sets that the slice refers to, in the form in which its
// stream sent them. With others the fields are misread, often without an overrun that would reveal
// it.
std::optional<SliceHeader> ReadSliceHeader(ByteView unit, const SequenceSet& sequence,
                                           const PictureSet& picture) {
    // 4096 bytes are enough for the longest header: 32 references in two lists, with weights, list changes
    // and marking commands.
    const ByteList payload = Unescape(unit.first(std::min<size_t>(unit.size(), 4096)));
    if (payload.empty()) return {};
    const UnitHeader header(payload[0]);
    const bool idr = header.type == UnitType::IdrSlice;
    BitReader in(payload);
    in.Skip(8);

    SliceHeader slice;
    slice.firstMb = in.Unsigned();
    slice.type = in.Unsigned();
    slice.pictureSet = in.Unsigned();
    slice.frameNum = in.Bits(sequence.log2MaxFrameNumMinus4 + 4);
    if (!sequence.frameMbsOnly && in.Flag()) {
        slice.field = true;
        slice.bottomField = in.Flag();
    }
    if (idr) slice.idrId = in.Unsigned();
    // Positions count from the start of the unescaped payload, including the header byte. With
    // pic_order_cnt_type 2 there are no order fields, and both positions are equal.
    slice.order = in.Position();
    if (sequence.orderCountType == 0) {
        slice.orderCountLsb = in.Bits(sequence.log2MaxOrderCountLsbMinus4 + 4);
        if (picture.orderPresent && !slice.field) slice.deltaOrderBottom = in.Signed();
    } else if (sequence.orderCountType == 1 && !sequence.deltaOrderAlwaysZero) {
        slice.deltaOrder[0] = in.Signed();
        if (picture.orderPresent && !slice.field) slice.deltaOrder[1] = in.Signed();
    }
    slice.afterOrder = in.Position();
    if (picture.redundantCountPresent) slice.redundantCount = in.Unsigned();

    const bool bipredictive = slice.IsBipredictive();
    std::array<uint32_t, 2> active = picture.activeReferencesMinus1;
    // direct_spatial_mv_pred_flag, which only B slices have.
    if (bipredictive) in.Skip(1);
    // The slice may override the counts of the PPS. `active` keeps the coded form, minus 1, for
    // `SkipWeights`, while `activeReferences` gets real counts and stays at 0 for intra slices.
    if (!slice.IsIntra() && in.Flag()) {
        active[0] = in.Unsigned();
        if (bipredictive) active[1] = in.Unsigned();
    }
    if (!slice.IsIntra()) slice.activeReferences = {active[0] + 1, bipredictive ? active[1] + 1 : 0};
    ReadListChanges(in, slice);
    // Weights are only sent for explicit prediction: with the flag for P slices, and with the
    // value 1 for B slices. The value 2 derives them without any fields.
    if ((picture.weightedPrediction && !slice.IsIntra() && !bipredictive) ||
        (picture.weightedBipredIdc == 1 && bipredictive)) {
        SkipWeights(in, sequence.chromaFormat != 0, bipredictive, active);
    }
    // Only reference pictures have marking commands.
    if (header.referenceIdc != 0) ReadMarking(in, idr, slice);
    if (in.Overrun()) return {};
    return slice;
}

// Rebuilds the header up to the order counts with a new set id and new counts, then copies all
// other bits. `picture` must come in as the slice's own PPS, because it is used to parse the
// slice; it is changed to fit the new slice, so it can't be used again for an unchanged one.
// Nothing is appended if the header can't be read.
void AppendWithOrderCounts(ByteList& stream, ByteView unit, const std::array<int32_t, 2>& orderCounts,
                           const SequenceSet& sequence, PictureSet& picture) {
    const auto slice = ReadSliceHeader(unit, sequence, picture);
    if (!slice) return;
    const ByteList payload = Unescape(unit);
    BitReader start(payload);
    start.Skip(8);
    start.Unsigned();
    start.Unsigned();
    const size_t beforeSet = start.Position();
    start.Unsigned();
    const size_t behindSet = start.Position();

    const auto difference = static_cast<int32_t>(int64_t{orderCounts[1]} - orderCounts[0]);
    // Builds the header for one candidate id. The bits before the id, and those between the id and
    // the order counts, are copied unchanged.
    const auto write = [&](uint32_t set, bool addsRedundantCount) {
        BitWriter out;
        BitReader in(payload);
        out.Copy(in, beforeSet);
        out.Unsigned(set);
        in.Skip(behindSet - beforeSet);
        out.Copy(in, slice->order - behindSet);
        // With an empty cycle and zero offsets, the deltas are the order counts themselves. A
        // field sends the count of its own parity; a frame sends the top count and the distance to
        // the bottom one, so {8, 9} becomes 8 and 1.
        out.Signed(orderCounts[slice->bottomField]);
        if (!slice->field) out.Signed(difference);
        if (addsRedundantCount) out.Unsigned(0);
        return out;
    };
    // Exp-Golomb codes have an odd number of bits, so another id shifts the data by an even number. If an odd
    // shift is needed, an additional field, redundant_pic_cnt, makes it even.
    const bool isOdd = (write(0, false).Position() - slice->afterOrder) % 2 != 0;
    const bool addsRedundantCount = isOdd && !picture.redundantCountPresent;
    BitWriter out;
    // These ids take 1, 3, 5 and 7 bits, so they shift the data by 0, 2, 4 or 6 more bits. If id 0
    // leaves a shift of 2, id 7 makes it 8. The unsigned subtraction may wrap if the header got
    // shorter, but the remainders by 2 and 8 stay right.
    for (const uint32_t set : {0u, 1u, 3u, 7u}) {
        picture.id = set;
        out = write(set, addsRedundantCount);
        if ((out.Position() - slice->afterOrder) % 8 == 0) break;
    }
    // Makes decoders read the second delta of frames, which is written above regardless of the
    // original flag.
    picture.orderPresent = true;
    picture.redundantCountPresent |= addsRedundantCount;
    BitReader rest(payload);
    rest.Skip(slice->afterOrder);
    // The copy includes the closing 1 and its zeros, so `Close` must not be called here.
    out.Copy(rest, 8 * payload.size() - slice->afterOrder);
    AppendUnit(stream, out.Bytes());
}

void WriteSequenceSet(ByteList& stream, const SequenceSet& set,
                      const std::function<void(BitWriter&)>& writeUsability) {
    BitWriter out;
    // nal_ref_idc 3 and type 7.
    out.Bits(0x67, 8);
    out.Bits(set.profile, 8);
    out.Bits(set.constraintFlags, 8);
    out.Bits(set.level, 8);
    out.Unsigned(set.id);
    if (IsHighProfile(set.profile)) {
        for (const uint32_t format : {set.chromaFormat, set.bitDepthLumaMinus8, set.bitDepthChromaMinus8}) {
            out.Unsigned(format);
        }
        // Also qpprime_y_zero_transform_bypass_flag, which is 0. `WritePictureSet` sends the lists
        // instead, as `PictureSet` already contains those of the SPS.
        out.Bits(0, 2);  // no scaling matrix
    }
    out.Unsigned(set.log2MaxFrameNumMinus4);
    out.Unsigned(set.orderCountType);
    if (set.orderCountType == 0) out.Unsigned(set.log2MaxOrderCountLsbMinus4);
    if (set.orderCountType == 1) {
        out.Flag(set.deltaOrderAlwaysZero);
        // Both offsets and the length of the cycle are 0, so `orderCycle` is not written. Each
        // zero is a single 1 bit, whether the field is signed or not. Slices then need explicit
        // deltas, which they only have if `deltaOrderAlwaysZero` is false.
        for (int offset = 0; offset < 3; ++offset) out.Unsigned(0);
    }
    out.Unsigned(set.referenceFrames);
    out.Flag(set.mayLackNumbers);
    out.Unsigned(set.widthInMbs - 1);
    out.Unsigned(set.heightInMapUnits - 1);
    out.Flag(set.frameMbsOnly);
    if (!set.frameMbsOnly) out.Flag(set.mbAdaptiveFields);
    out.Flag(set.direct8x8Inference);
    const bool crops = (set.cropLeft | set.cropRight | set.cropTop | set.cropBottom) != 0;
    out.Flag(crops);
    if (crops) {
        // Converts luma samples back to the units of 4:2:0: 8 rows are written as 4 with frames
        // only, or as 2 otherwise.
        const uint32_t unit = set.frameMbsOnly ? 2 : 4;
        for (const uint32_t edge :
             {set.cropLeft / 2, set.cropRight / 2, set.cropTop / unit, set.cropBottom / unit}) {
            out.Unsigned(edge);
        }
    }
    // An empty function counts as false, and then the SPS has no VUI.
    out.Flag(bool(writeUsability));
    if (writeUsability) writeUsability(out);
    out.Close();
    AppendUnit(stream, out.Bytes());
}

void WritePictureSet(ByteList& stream, const PictureSet& set) {
    BitWriter out;
    // nal_ref_idc 3 and type 8.
    out.Bits(0x68, 8);
    out.Unsigned(set.id);
    out.Unsigned(set.sequence);
    out.Flag(set.entropyCoding);
    out.Flag(set.orderPresent);
    // num_slice_groups_minus1: a single slice group.
    out.Unsigned(0);
    for (uint32_t count : set.activeReferencesMinus1) out.Unsigned(count);
    out.Flag(set.weightedPrediction);
    out.Bits(set.weightedBipredIdc, 2);
    out.Signed(set.initQpMinus26);
    out.Signed(set.initQsMinus26);
    out.Signed(set.chromaQpOffset[0]);
    out.Flag(set.deblockingControlPresent);
    out.Flag(set.constrainedIntra);
    out.Flag(set.redundantCountPresent);
    // From here on the fields are optional in the syntax, but they are always written, so
    // `MoreData` is true when the set is read.
    out.Flag(set.transform8x8);
    // Flat lists can be left out because `WriteSequenceSet` sends no matrices that would apply in
    // their place.
    const bool scales = set.scaling != ScalingLists::Flat();
    out.Flag(scales);
    if (scales) {
        for (const auto& list : set.scaling.lists4x4) WriteList(out, list);
        // Readers expect 8 x 8 lists only with the 8 x 8 transform; writing them without it would
        // shift the offset that follows.
        for (size_t i = 0; set.transform8x8 && i < 2; ++i) WriteList(out, set.scaling.lists8x8[i]);
    }
    out.Signed(set.chromaQpOffset[1]);
    out.Close();
    AppendUnit(stream, out.Bytes());
}

}  // namespace sim::h264
