/*
 * Reads HEVC slice segment headers with the help of their SPS and PPS, and writes new ones up to
 * the end of the reference fields. ReadPictureSetId gives the number needed to look up both sets,
 * which ReadSliceHeader then takes. It keeps the fields about position, type, order and
 * references, and has the Skip functions walk over the others, since no field can be found without
 * parsing those before it. WriteSliceStart ends at the point that the reader records in
 * afterReferences.
 */
#include <algorithm>

#include "simulator/bitstream/hevc_reference_sets.h"
#include "simulator/bitstream/hevc_syntax.h"

namespace sim::hevc {
namespace {

void ReadLongTerm(BitReader& in, const SequenceSet& sequence, SliceHeader& slice) {
    const auto candidates = static_cast<uint32_t>(sequence.longTerm.size());
    // The count of chosen candidates is in the header only if the SPS has some. Both counts are
    // capped at 32, so the loop runs at most 64 times.
    const uint32_t known = candidates > 0 ? std::min(in.Unsigned(), 32u) : 0;
    const uint32_t total = known + std::min(in.Unsigned(), 32u);
    const uint32_t width = sequence.log2MaxOrderCountLsbMinus4 + 4;
    uint32_t cycles = 0;
    for (uint32_t i = 0; i < total; ++i) {
        SliceHeader::LongTerm entry{};
        if (i < known) {
            const uint32_t index = in.Bits(WidthFor(candidates));
            // An index past the candidates leaves the entry zeroed, but it still joins the list.
            if (index < candidates)
                entry = {sequence.longTerm[index].orderCountLsb, sequence.longTerm[index].used, {}};
        } else {
            entry.orderCountLsb = in.Bits(width);
            entry.used = in.Flag();
        }
        // The values are differences within each of the two lists.
        if (i == 0 || i == known) cycles = 0;
        // The stream sends increments: 1 and then 2 give the entries 1 and 3. Without the flag,
        // cycles stays empty and the sum carries on unchanged.
        if (in.Flag()) entry.cycles = cycles += in.Unsigned();
        slice.longTerm.push_back(entry);
    }
}

/// How many references a slice uses in each of its lists.
struct Prediction {
    bool bipredictive;
    // One less than the number of references, as in the PPS.
    std::array<uint32_t, 2> active;
    uint32_t Lists() const { return bipredictive ? 2 : 1; }
};

void SkipWeights(BitReader& in, const Prediction& prediction, bool chroma) {
    in.Unsigned();
    if (chroma) in.Signed();
    for (uint32_t list = 0; list < prediction.Lists(); ++list) {
        const uint32_t count = std::min(prediction.active[list], 15u) + 1;
        // The flags of all references come before the first weight. The first reference is in the
        // highest bit, so the loop below counts down.
        const uint32_t luma = in.Bits(count);
        const uint32_t both = chroma ? in.Bits(count) : 0;
        for (uint32_t i = count; i-- > 0;) {
            // A luma flag announces a weight and an offset, a chroma flag such a pair for both Cb
            // and Cr. With luma flags 10 and chroma flags 11, the first reference has 6 numbers
            // and the second 4.
            const int numbers = (luma >> i & 1 ? 2 : 0) + (both >> i & 1 ? 4 : 0);
            for (int n = 0; n < numbers; ++n) in.Signed();
        }
    }
}

void SkipPrediction(BitReader& in, const SequenceSet& sequence, const PictureSet& picture, uint32_t type,
                    uint32_t usedReferences, bool temporalVectors) {
    Prediction prediction{type == SliceHeader::kB, picture.activeReferencesMinus1};
    if (in.Flag()) {
        for (uint32_t list = 0; list < prediction.Lists(); ++list) prediction.active[list] = in.Unsigned();
    }
    if (picture.listChangesPresent && usedReferences > 1) {
        for (uint32_t list = 0; list < prediction.Lists(); ++list) {
            // A changed list has one index for each active reference, as wide as the number of
            // used references requires. A wrong usedReferences would therefore shift all the
            // fields after it.
            if (in.Flag()) in.Skip(WidthFor(usedReferences) * (std::min(prediction.active[list], 15u) + 1));
        }
    }
    if (prediction.bipredictive) in.Skip(1);
    if (picture.cabacInitPresent) in.Skip(1);
    if (temporalVectors) {
        // The flag is 1 for list 0 and exists only in B slices. An index follows only if the
        // chosen list has more than one reference.
        const uint32_t list = prediction.bipredictive && !in.Flag() ? 1 : 0;
        if (prediction.active[list] > 0) in.Unsigned();
    }
    if (prediction.bipredictive ? picture.weightedBiprediction : picture.weightedPrediction) {
        SkipWeights(in, prediction, sequence.chromaFormat != 0 && !sequence.separateColorPlanes);
    }
    in.Unsigned();
}

void SkipFilters(BitReader& in, const PictureSet& picture, bool adaptiveOffset) {
    in.Signed();
    if (picture.sliceChromaQpOffsets) {
        in.Signed();
        in.Signed();
    }
    bool deblocking = !picture.deblockingDisabled;
    if (picture.deblockingOverride && in.Flag()) {
        // The stream's flag means "disabled", hence the negation. Without an override the setting
        // of the PPS stays.
        deblocking = !in.Flag();
        if (deblocking) {
            in.Signed();
            in.Signed();
        }
    }
    if (picture.loopFilterAcrossSlices && (adaptiveOffset || deblocking)) in.Skip(1);
}

}  // namespace

uint32_t SliceHeader::UsedReferences() const {
    const auto used = [](const auto& entry) { return entry.used; };
    return static_cast<uint32_t>(std::ranges::count_if(references.entries, used) +
                                 std::ranges::count_if(longTerm, used));
}

uint32_t ReadPictureSetId(ByteView payload) {
    BitReader in(payload);
    // Passes the two bytes of the unit header and the flag of the first slice; random access units
    // have one more flag before the number.
    in.Skip(17);
    if (UnitHeader(payload).IsRandomAccess()) in.Skip(1);
    return in.Unsigned();
}

std::optional<SliceHeader> ReadSliceHeader(ByteView payload, const SequenceSet& sequence,
                                           const PictureSet& picture,
                                           std::optional<uint32_t> usedReferences) {
    const UnitHeader unit(payload);
    BitReader in(payload);
    in.Skip(16);

    SliceHeader slice;
    slice.first = in.Flag();
    if (unit.IsRandomAccess()) in.Skip(1);
    slice.pictureSet = in.Unsigned();
    if (!slice.first) {
        slice.dependent = picture.dependentSlices && in.Flag();
        slice.address = in.Bits(sequence.AddressBits());
    }
    // Final only for dependent slices, which lack the fields below; for others it is replaced once
    // their fields are read.
    slice.afterReferences = in.Position();
    if (!slice.dependent) {
        in.Skip(picture.extraSliceBits);
        slice.type = in.Unsigned();
        if (picture.outputFlagPresent) slice.output = in.Flag();
        if (sequence.separateColorPlanes) in.Skip(2);
        slice.afterReferences = in.Position();
        bool temporalVectors = false;
        if (!unit.IsIdr()) {
            slice.orderCountLsb = in.Bits(sequence.log2MaxOrderCountLsbMinus4 + 4);
            if (!in.Flag()) {
                const size_t start = in.Position();
                slice.references = ReadReferenceSet(in, sequence.referenceSets, true, &slice.predictedFrom);
                slice.referenceSetBits = static_cast<uint32_t>(in.Position() - start);
            } else {
                const auto sets = static_cast<uint32_t>(sequence.referenceSets.size());
                const uint32_t index = in.Bits(WidthFor(sets));
                // Also reached if the SPS has no sets at all, as then no index is valid.
                if (index >= sets) return {};
                slice.references = sequence.referenceSets[index];
            }
            if (sequence.longTermPresent) ReadLongTerm(in, sequence, slice);
            // Taken before the flag for temporal vectors, which thus belongs to the part that
            // WriteSliceStart leaves out.
            slice.afterReferences = in.Position();
            temporalVectors = sequence.temporalVectors && in.Flag();
        }
        bool adaptiveOffset = false;
        if (sequence.sampleAdaptiveOffset) {
            adaptiveOffset = in.Flag();
            // The operator |= has no short circuit, so the chroma flag is consumed even if the
            // luma flag was set.
            if (sequence.chromaFormat != 0 && !sequence.separateColorPlanes) adaptiveOffset |= in.Flag();
        }
        if (slice.type != SliceHeader::kI) {
            SkipPrediction(in, sequence, picture, slice.type, usedReferences.value_or(slice.UsedReferences()),
                           temporalVectors);
        }
        SkipFilters(in, picture, adaptiveOffset);
    }
    if (picture.tiles || picture.entropySync) {
        const uint32_t offsets = in.Unsigned();
        if (offsets > 0) {
            const size_t width = in.Unsigned() + size_t{1};
            // The caps limit the jump to 65536 * 32 = 2097152 bits, whatever the two numbers say.
            in.Skip(std::min<size_t>(offsets, 1u << 16) * std::min<size_t>(width, 32));
        }
    }
    if (picture.sliceExtensionPresent) in.Skip(8 * std::min<size_t>(in.Unsigned(), 256));
    // The alignment bits that close the header in the stream are still ahead of this position.
    slice.end = in.Position();
    if (in.Overrun()) return {};
    return slice;
}

void WriteSliceStart(BitWriter& out, uint32_t unitType, const SliceHeader& slice, const SequenceSet& sequence,
                     const PictureSet& picture) {
    const UnitHeader unit(unitType);
    // Layer 0, and temporal layer 0, which is sent plus one: type 1 gives 0x0201.
    out.Bits(unitType << 9 | 1, 16);
    out.Flag(slice.first);
    if (unit.IsRandomAccess()) out.Flag(false);
    out.Unsigned(picture.id);
    if (!slice.first) {
        if (picture.dependentSlices) out.Flag(slice.dependent);
        out.Bits(slice.address, sequence.AddressBits());
    }
    if (slice.dependent) return;
    out.Bits(0, picture.extraSliceBits);
    out.Unsigned(slice.type);
    if (picture.outputFlagPresent) out.Flag(slice.output);
    if (unit.IsIdr()) return;
    const uint32_t width = sequence.log2MaxOrderCountLsbMinus4 + 4;
    out.Bits(slice.orderCountLsb, width);
    // Says that the set follows here and is not one of the SPS, as WriteSequenceSet puts none
    // there.
    out.Flag(false);
    WriteReferenceSet(out, slice.references);
    if (!sequence.longTermPresent) return;
    // One count is enough, because the written SPS has no long-term candidates either; otherwise a
    // count of chosen candidates would have to come first.
    out.Unsigned(static_cast<uint32_t>(slice.longTerm.size()));
    for (const SliceHeader::LongTerm& entry : slice.longTerm) {
        out.Bits(entry.orderCountLsb, width);
        out.Flag(entry.used);
        out.Flag(entry.cycles.has_value());
        if (entry.cycles) out.Unsigned(*entry.cycles);
    }
}

}  // namespace sim::hevc
