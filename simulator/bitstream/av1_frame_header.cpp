/*
 * Codes AV1 frame headers in both directions with a single class template. Each coder call takes a
 * variable that holds the value to write and, when reading, receives the value from the bitstream,
 * so conditions, defaults and derived values are shared. The parts run in the order of the bits,
 * because earlier fields decide which later ones are present. The slots give the headers of
 * reference frames, from which sizes, order hints, filter deltas, segments, motion and film grain
 * can come. Reading ends with a check of limits, and writing works on a copy of the header, since
 * coding changes it.
 */
#include <algorithm>

#include "simulator/bitstream/av1_numbers.h"
#include "simulator/bitstream/av1_references.h"
#include "simulator/bitstream/av1_syntax.h"
#include "simulator/bitstream/fields.h"

namespace sim::av1 {
namespace {

/// Reads or writes a frame header, depending on `Coder` (`fields.h`), in the order of the standard's
/// uncompressed_header.
template <class Coder>
class FrameCoder {
public:
    FrameCoder(Coder& coder, const SequenceHeader& sequence, const Slots& slots, FrameHeader& header)
        : coder_(coder), sequence_(sequence), slots_(slots), header_(header) {}

    // Returns false only if a reference points to an empty slot. A header that just shows an
    // existing frame ends after its slot number, so all other fields then keep their defaults when
    // reading.
    bool Run() {
        FrameHeader& h = header_;
        bool shows = h.existing.has_value();
        if (!sequence_.isStill) coder_.Flag(shows);
        if (shows) {
            uint32_t slot = h.existing.value_or(0);
            coder_.Bits(slot, 3);
            h.existing = slot;
            return true;
        }
        Start();
        if (h.IsIntra()) {
            Size();
            // A superResolution of 8 means that the width isn't reduced. Block copy excludes both
            // loop filters and restoration below.
            if (h.screenContent && h.superResolution == 8) coder_.Flag(h.blockCopy);
        } else if (!References()) {
            return false;
        }
        if (h.noCdfUpdate || sequence_.isStill) {
            h.noCdfUpdateAtEnd = true;
        } else {
            coder_.Flag(h.noCdfUpdateAtEnd);
        }
        // This has to follow References, because the primary reference is an index into the list
        // of slots that is filled there.
        const FrameHeader* const primary = Primary();
        // Only a reader inherits; a writer's header already has its final values. It must happen
        // before Segments and Filter, which leave the inherited values alone if their update flags
        // are 0.
        if (!Coder::kWrites) TakeOver(primary);
        TileLayout();
        Quantization();
        Segments();
        Deltas();
        // Needs the results of Quantization and Segments. The filters, the restoration and the
        // transform mode after it depend on the answer.
        const bool lossless = IsLossless();
        if (lossless || h.blockCopy) {
            if (!Coder::kWrites) h.filter = {};
        } else {
            Filter();
        }
        if (!lossless && !h.blockCopy && sequence_.cdef) CdefStrengths();
        // A lossless frame with reduced width is still scaled up afterwards, so it isn't lossless
        // as a whole and can have restoration.
        const bool allLossless = lossless && h.superResolution == 8;
        if (!allLossless && !h.blockCopy && sequence_.restoration) Restore();
        if (lossless) {
            h.transformMode = 0;
        } else {
            // Mode 2 lets each block select its transform size, and 1 takes the largest. Mode 0,
            // with 4 x 4 only, has no code of its own: it follows from a lossless frame.
            bool select = h.transformMode == 2;
            coder_.Flag(select);
            h.transformMode = select ? 2 : 1;
        }
        if (!h.IsIntra()) coder_.Flag(h.compoundReferences);
        if (MaySkip()) {
            coder_.Flag(h.skipMode);
        } else {
            h.skipMode = false;
        }
        if (!h.IsIntra() && !h.errorResilient && sequence_.warpedMotion) coder_.Flag(h.warpedMotion);
        coder_.Flag(h.reducedTransforms);
        if (!h.IsIntra()) Motion(primary);
        if (sequence_.filmGrain && (h.shown || h.showable)) Grain();
        return true;
    }

private:
    void Start() {
        FrameHeader& h = header_;
        if (!sequence_.isStill) {
            coder_.Bits(h.type, 2);
            coder_.Flag(h.shown);
            if (h.shown && sequence_.timing) coder_.Skip(sequence_.timing->presentationBits);
        }
        // For a shown frame this is derived without a bit: all types but key frames count as
        // showable.
        if (h.shown) {
            h.showable = h.type != FrameType::Key;
        } else {
            coder_.Flag(h.showable);
        }
        // A key frame that is shown starts afresh: like a switch frame it is error resilient and
        // refreshes all eight slots, and neither fact takes any bits.
        const bool isStart = h.type == FrameType::Key && h.shown;
        if (h.type == FrameType::Switch || isStart) {
            h.errorResilient = true;
        } else {
            coder_.Flag(h.errorResilient);
        }
        coder_.Flag(h.noCdfUpdate);
        if (sequence_.screenContent == SequenceHeader::kEachFrame) {
            coder_.Flag(h.screenContent);
        } else {
            h.screenContent = sequence_.screenContent != 0;
        }
        if (!h.screenContent) {
            h.integerVectors = false;
        } else if (sequence_.integerVectors == SequenceHeader::kEachFrame) {
            coder_.Flag(h.integerVectors);
        } else {
            h.integerVectors = sequence_.integerVectors != 0;
        }
        coder_.Skip(sequence_.frameIdBits);
        // A writer decides here from the size whether it must be explicit; for a reader this is
        // only a placeholder that the flag replaces. Switch frames have it set without a flag, and
        // stills have it cleared.
        hasOwnSize_ = h.width != sequence_.maxWidth || h.height != sequence_.maxHeight;
        if (h.type == FrameType::Switch) {
            hasOwnSize_ = true;
        } else if (sequence_.isStill) {
            hasOwnSize_ = false;
        } else {
            coder_.Flag(hasOwnSize_);
        }
        coder_.Bits(h.orderHint, sequence_.orderHintBits);
        // These frames must be decodable without the state of others, so they have no primary
        // reference, and Primary returns null for them.
        if (h.IsIntra() || h.errorResilient) {
            h.primaryReference = FrameHeader::kNoReference;
        } else {
            coder_.Bits(h.primaryReference, 3);
        }
        if (sequence_.timing) {
            bool hasTimes = false;
            coder_.Flag(hasTimes);
            if (hasTimes) coder_.Skip(sequence_.timing->models * sequence_.timing->removalBits);
        }
        if (h.type == FrameType::Switch || isStart) {
            h.refreshedSlots = 0xFF;
        } else {
            coder_.Bits(h.refreshedSlots, 8);
        }
        // An error resilient frame repeats the order hints of all slots, so that a decoder can
        // notice lost frames. A writer puts 0 for an empty slot.
        if ((!h.IsIntra() || h.refreshedSlots != 0xFF) && h.errorResilient && sequence_.orderHintBits != 0) {
            for (const FrameHeader* slot : slots_) {
                uint32_t hint = slot ? slot->orderHint : 0;
                coder_.Bits(hint, sequence_.orderHintBits);
            }
        }
    }

    // Sizes are coded minus 1, in as many bits as the sequence says: a width of 1920 is sent as
    // 1919. Without a size of its own, the frame has the sequence's largest one.
    void Size() {
        if (hasOwnSize_) {
            uint32_t width = header_.width - 1, height = header_.height - 1;
            coder_.Bits(width, sequence_.widthBits);
            coder_.Bits(height, sequence_.heightBits);
            header_.width = width + 1;
            header_.height = height + 1;
        } else {
            header_.width = sequence_.maxWidth;
            header_.height = sequence_.maxHeight;
        }
        Reduction();
        ShownSize();
    }
    // superResolution is the denominator of a fraction with the numerator 8. Values from 9 to 16
    // are coded as 0 to 7, so 12, which reduces the width to two thirds, becomes 3. An unreduced
    // frame must leave before the subtraction of 9.
    void Reduction() {
        bool reduced = header_.superResolution != 8;
        if (sequence_.superResolution) coder_.Flag(reduced);
        if (!reduced) {
            header_.superResolution = 8;
            return;
        }
        uint32_t code = header_.superResolution - 9;
        coder_.Bits(code, 3);
        header_.superResolution = code + 9;
    }
    // A writer always states that the frame is shown at its own size. A reader passes over the two
    // numbers of 16 bits and doesn't keep them.
    void ShownSize() {
        bool differs = false;
        coder_.Flag(differs);
        if (differs) coder_.Skip(32);
    }

    // Checks that each referenced slot is filled. Primary and MaySkip rely on this and use the
    // slots without a further check.
    bool References() {
        FrameHeader& h = header_;
        // A writer leaves this false and lists all slots. In the short form, a reader gets just
        // two of them and derives the rest from the order hints.
        bool isShort = false;
        if (sequence_.orderHintBits != 0) coder_.Flag(isShort);
        if (isShort) {
            uint32_t last = 0, golden = 0;
            coder_.Bits(last, 3);
            coder_.Bits(golden, 3);
            h.references = FindReferences(last, golden, h.orderHint, sequence_.orderHintBits, slots_);
        }
        for (uint32_t& slot : h.references) {
            if (!isShort) coder_.Bits(slot, 3);
            coder_.Skip(sequence_.frameIdDeltaBits);
            if (!slots_[slot]) return false;
        }
        // There is one flag for each reference until one is set, whose size is then taken. Since
        // `found` starts as false, a writer answers no for each and sends the size explicitly. A
        // size from a reference is followed by its own Reduction, but not by ShownSize.
        bool found = false;
        if (hasOwnSize_ && !h.errorResilient) {
            for (const uint32_t slot : h.references) {
                coder_.Flag(found);
                if (!found) continue;
                h.width = slots_[slot]->width;
                h.height = slots_[slot]->height;
                Reduction();
                break;
            }
        }
        if (!found) Size();
        if (h.integerVectors) {
            h.highPrecisionVectors = false;
        } else {
            coder_.Flag(h.highPrecisionVectors);
        }
        // The value 4 means that blocks choose their filter. It has a flag to itself, because the
        // two bits for a fixed filter only reach 3.
        constexpr uint32_t kSwitchable = 4;
        bool switchable = h.interpolation == kSwitchable;
        coder_.Flag(switchable);
        if (switchable) {
            h.interpolation = kSwitchable;
        } else {
            coder_.Bits(h.interpolation, 2);
        }
        coder_.Flag(h.switchableMotion);
        if (!h.errorResilient && sequence_.referenceVectors) coder_.Flag(h.referenceVectors);
        return true;
    }

    const FrameHeader* Primary() const {
        if (header_.primaryReference == FrameHeader::kNoReference) return nullptr;
        return slots_[header_.references[header_.primaryReference]];
    }
    /// Copies what a header can take from that of its primary reference frame.
    void TakeOver(const FrameHeader* primary) {
        if (!primary) return;
        header_.filter.referenceDeltas = primary->filter.referenceDeltas;
        header_.filter.modeDeltas = primary->filter.modeDeltas;
        header_.segmentation.segments = primary->segmentation.segments;
    }

    /// Sizes of the tiles with uniform_tile_spacing_flag: all the same, except the last one.
    static std::vector<uint32_t> SplitEvenly(uint32_t count, uint32_t log2) {
        // Rounding up can give fewer tiles than 1 << log2: 9 superblocks with log2 = 2 have the
        // size (9 + 3) >> 2 = 3, which makes three tiles, not four. With 30 superblocks the sizes
        // are 8, 8, 8 and 6.
        const uint32_t size = (count + (1u << log2) - 1) >> log2;
        std::vector<uint32_t> sizes;
        for (uint32_t at = 0; at < count; at += size) sizes.push_back(std::min(size, count - at));
        return sizes;
    }
    /// Returns the number of halvings, from `from` to `to`, that results in these tile sizes; above `to` if
    /// there is none.
    static uint32_t FindEven(const std::vector<uint32_t>& sizes, uint32_t count, uint32_t from, uint32_t to) {
        // Tries each number in turn, as the tile count alone doesn't tell it: sizes of 3, 3 and 3
        // result from two halvings.
        uint32_t log2 = from;
        while (log2 <= to && SplitEvenly(count, log2) != sizes) ++log2;
        return log2;
    }

    // Counts in superblocks. A picture of 7680 x 4320 with superblocks of 64 pixels has 120
    // columns and 68 rows. A tile may be 64 wide and have an area of 2304, so there must be at
    // least one halving of columns, and two in total for the 8160 superblocks.
    void TileLayout() {
        constexpr uint32_t kMostTiles = 64, kWidestTile = 4096, kLargestTile = 4096 * 2304;
        const uint32_t log2Size = sequence_.largeSuperblocks ? 7 : 6, round = (1u << log2Size) - 1;
        const uint32_t columns = (((header_.CodedWidth() + 7) & ~7u) + round) >> log2Size;
        const uint32_t rows = (((header_.height + 7) & ~7u) + round) >> log2Size;
        const uint32_t widest = kWidestTile >> log2Size, largest = kLargestTile >> 2 * log2Size;
        const uint32_t leastColumns = Log2Up(widest, columns);
        const uint32_t least = std::max(leastColumns, Log2Up(largest, rows * columns));
        Tiles& tiles = header_.tiles;

        const uint32_t mostColumns = Log2Up(1, std::min(columns, kMostTiles)),
                       mostRows = Log2Up(1, std::min(rows, kMostTiles));
        // Halvings that the columns have already had count towards the total. With a least total
        // of 2 and one halving of columns, rows begin at 1.
        const auto leastRowsFor = [least](uint32_t log2) { return least > log2 ? least - log2 : 0; };

        bool uniform = false;
        uint32_t log2Columns = 0, log2Rows = 0;
        if (Coder::kWrites) {
            // Use uniform spacing if possible: explicit sizes can't describe all layouts that it can.
            log2Columns = FindEven(tiles.columns, columns, leastColumns, mostColumns);
            log2Rows = FindEven(tiles.rows, rows, leastRowsFor(log2Columns), mostRows);
            // FindEven returns more than the maximum if nothing fits; then the sizes are listed
            // one by one.
            uniform = log2Columns <= mostColumns && log2Rows <= mostRows;
        }
        coder_.Flag(uniform);
        if (uniform) {
            // The number is unary, counted from the least one: a set bit for each further halving,
            // then a 0. From 0 to 2 that is 1, 1, 0. The final 0 is absent if the maximum is
            // reached.
            const auto split = [this](uint32_t& log2, uint32_t from, uint32_t to) {
                const uint32_t wanted = log2;
                for (log2 = from; log2 < to; ++log2) {
                    bool more = log2 < wanted;
                    coder_.Flag(more);
                    if (!more) break;
                }
            };
            // Columns come first, because their final number sets the least one for rows.
            split(log2Columns, leastColumns, mostColumns);
            split(log2Rows, leastRowsFor(log2Columns), mostRows);
            tiles.columns = SplitEvenly(columns, log2Columns);
            tiles.rows = SplitEvenly(rows, log2Rows);
        } else {
            // Codes sizes until they cover `count`. Each is limited to what remains and to `most`,
            // and is at least 1, so the loop always advances. A writer's list of 20 and 20 for 30
            // columns becomes 20 and 10; a list that is too short is continued, and surplus
            // entries are cut off.
            const auto list = [this](std::vector<uint32_t>& sizes, uint32_t count, uint32_t most) {
                size_t i = 0;
                for (uint32_t at = 0; at < count; at += sizes[i++]) {
                    if (!Coder::kWrites || i >= sizes.size()) sizes.resize(i + 1, 1);
                    uint32_t code = std::clamp(sizes[i], 1u, std::min(count - at, most)) - 1;
                    Below(coder_, code, std::min(count - at, most));
                    sizes[i] = code + 1;
                }
                sizes.resize(i);
            };
            list(tiles.columns, columns, widest);
            // The largest height depends on the widest column, so columns must be listed before
            // rows. In the example of 120 x 68 superblocks, the area is 8160 >> 3 = 1020, and with
            // a column of 60 a tile can have 17 rows.
            const uint32_t area = least > 0 ? rows * columns >> (least + 1) : rows * columns;
            list(tiles.rows, rows, std::max(area / *std::ranges::max_element(tiles.columns), 1u));
        }
        const uint32_t bits = tiles.NumberBits();
        if (bits == 0) {
            tiles.contextTile = 0;
            return;
        }
        coder_.Bits(tiles.contextTile, bits);
        uint32_t sizeBytes = tiles.sizeBytes - 1;
        coder_.Bits(sizeBytes, 2);
        tiles.sizeBytes = sizeBytes + 1;
    }

    void Delta(int32_t& value, uint32_t bits = 7) {
        bool coded = value != 0;
        coder_.Flag(coded);
        if (coded) {
            Signed(coder_, value, bits);
        } else {
            value = 0;
        }
    }
    void Quantization() {
        Quantizer& q = header_.quantizer;
        coder_.Bits(q.base, 8);
        Delta(q.lumaDc);
        if (!sequence_.monochrome) {
            // If both chroma planes have the same deltas, they are sent once, and the second plane
            // copies them.
            bool differ = q.chromaDc[0] != q.chromaDc[1] || q.chromaAc[0] != q.chromaAc[1];
            if (sequence_.separateChromaDeltas) coder_.Flag(differ);
            for (size_t i = 0; i < (differ ? 2u : 1u); ++i) {
                Delta(q.chromaDc[i]);
                Delta(q.chromaAc[i]);
            }
            if (!differ) {
                q.chromaDc[1] = q.chromaDc[0];
                q.chromaAc[1] = q.chromaAc[0];
            }
        }
        bool hasMatrices = q.matrices.has_value();
        coder_.Flag(hasMatrices);
        if (!hasMatrices) {
            q.matrices.reset();
            return;
        }
        std::array<uint32_t, 3> levels = q.matrices.value_or(std::array<uint32_t, 3>{});
        coder_.Bits(levels[0], 4);
        coder_.Bits(levels[1], 4);
        if (sequence_.separateChromaDeltas) {
            coder_.Bits(levels[2], 4);
        } else {
            // Without separate chroma deltas, the second chroma plane shares the matrix level of
            // the first.
            levels[2] = levels[1];
        }
        q.matrices = levels;
    }

    void Segments() {
        // The first five features are signed and take one more bit for the sign, so feature 0 has
        // 9 bits. The last two have no value: their presence says it all.
        constexpr std::array<uint32_t, kFeatures> kBits{8, 6, 6, 6, 6, 3, 0, 0};
        constexpr size_t kSignedFeatures = 5;
        Segmentation& s = header_.segmentation;
        coder_.Flag(s.enabled);
        if (!s.enabled) {
            s = {};
            return;
        }
        // Without a primary reference there is nothing to keep, so map and data are updated
        // without flags for it.
        if (header_.primaryReference == FrameHeader::kNoReference) {
            s.updateMap = s.updateData = true;
            s.temporalUpdate = false;
        } else {
            coder_.Flag(s.updateMap);
            if (s.updateMap) {
                coder_.Flag(s.temporalUpdate);
            } else {
                s.temporalUpdate = false;
            }
            coder_.Flag(s.updateData);
        }
        // The segments stay as TakeOver has copied them.
        if (!s.updateData) return;
        for (Segmentation::Features& features : s.segments) {
            for (size_t i = 0; i < kFeatures; ++i) {
                bool present = features[i].has_value();
                coder_.Flag(present);
                int32_t value = present ? features[i].value_or(0) : 0;
                if (present && i < kSignedFeatures) Signed(coder_, value, kBits[i] + 1);
                if (present && i >= kSignedFeatures) coder_.Bits(value, kBits[i]);
                features[i] = present ? std::optional(value) : std::nullopt;
            }
        }
    }

    // Each optional holds the log2 of a step, or nothing if blocks can't change the value. Steps
    // for the loop filter require steps for the quantizer, and these require a base above 0.
    void Deltas() {
        const auto step = [this](std::optional<uint32_t>& log2) {
            bool present = log2.has_value();
            coder_.Flag(present);
            uint32_t value = log2.value_or(0);
            if (present) coder_.Bits(value, 2);
            log2 = present ? std::optional(value) : std::nullopt;
        };
        FrameHeader& h = header_;
        if (h.quantizer.base > 0) {
            step(h.deltaQ);
        } else {
            h.deltaQ.reset();
        }
        if (h.deltaQ && !h.blockCopy) {
            step(h.deltaFilter);
        } else {
            h.deltaFilter.reset();
        }
        if (h.deltaFilter) coder_.Flag(h.deltaFilterMulti);
    }

    bool IsLossless() const {
        const Quantizer& q = header_.quantizer;
        if (q.lumaDc != 0 || q.chromaDc != std::array<int32_t, 2>{} ||
            q.chromaAc != std::array<int32_t, 2>{}) {
            return false;
        }
        // Feature 0 changes the quantizer of a segment. With a base of 10, the frame is lossless
        // if each segment has -10 or less; a single one with -9 is enough to make it lossy. The
        // cast keeps negative sums from wrapping.
        const auto hasNoLoss = [&](const Segmentation::Features& features) {
            const int32_t change = header_.segmentation.enabled ? features[0].value_or(0) : 0;
            return static_cast<int32_t>(q.base) + change <= 0;
        };
        return std::ranges::all_of(header_.segmentation.segments, hasNoLoss);
    }

    void Filter() {
        LoopFilter& f = header_.filter;
        coder_.Bits(f.levels[0], 6);
        coder_.Bits(f.levels[1], 6);
        // If both luma levels are 0, the filter is off and chroma levels aren't sent.
        if (!sequence_.monochrome && (f.levels[0] != 0 || f.levels[1] != 0)) {
            coder_.Bits(f.levels[2], 6);
            coder_.Bits(f.levels[3], 6);
        }
        coder_.Bits(f.sharpness, 3);
        coder_.Flag(f.deltasEnabled);
        if (f.deltasEnabled) {
            coder_.Flag(f.deltasUpdate);
        } else {
            f.deltasUpdate = false;
        }
        if (!f.deltasUpdate) return;
        // A writer sends each delta, changed or not. A reader that finds a cleared flag keeps the
        // inherited one.
        const auto code = [this](int32_t& delta) {
            bool present = true;
            coder_.Flag(present);
            if (present) Signed(coder_, delta, 7);
        };
        std::ranges::for_each(f.referenceDeltas, code);
        std::ranges::for_each(f.modeDeltas, code);
    }

    void CdefStrengths() {
        Cdef& c = header_.cdef;
        uint32_t damping = c.damping - 3;
        coder_.Bits(damping, 2);
        c.damping = damping + 3;
        coder_.Bits(c.bits, 2);
        // `bits` is a log2: 2 stands for four pairs of strengths, from which blocks choose.
        for (size_t i = 0; i < size_t{1} << c.bits; ++i) {
            coder_.Bits(c.luma[i].primary, 4);
            coder_.Bits(c.luma[i].secondary, 2);
            if (sequence_.monochrome) continue;
            coder_.Bits(c.chroma[i].primary, 4);
            coder_.Bits(c.chroma[i].secondary, 2);
        }
    }

    void Restore() {
        // The codes have another order than the types, and the two tables are inverse: type 1 has
        // code 2, and kTypes[2] is 1 again. The mask keeps the index within the table.
        constexpr std::array<uint32_t, 4> kTypes{0, 3, 1, 2}, kCodes{0, 2, 3, 1};
        constexpr uint32_t kLog2Smallest = 6;
        Restoration& r = header_.restoration;
        const size_t planes = sequence_.monochrome ? 1 : 3;
        for (size_t i = 0; i < planes; ++i) {
            uint32_t code = kCodes[r.types[i] & 3];
            coder_.Bits(code, 2);
            r.types[i] = kTypes[code];
        }
        const bool usesChroma = r.types[1] != 0 || r.types[2] != 0;
        if (r.types[0] == 0 && !usesChroma) return;
        // Sizes are log2 of 64, 128 or 256 pixels. Large superblocks exclude 64, so one flag
        // selects 7 or 8. Otherwise the first flag means more than 6, and a second one tells 8
        // from 7.
        uint32_t size = std::max(r.log2Sizes[0], kLog2Smallest);
        bool larger = sequence_.largeSuperblocks ? size > 7 : size > 6, largest = size > 7;
        coder_.Flag(larger);
        if (sequence_.largeSuperblocks) {
            size = larger ? 8 : 7;
        } else {
            if (larger) coder_.Flag(largest);
            size = larger ? 7u + largest : 6;
        }
        bool smallerChroma = r.log2Sizes[1] < size;
        if (usesChroma) {
            coder_.Flag(smallerChroma);
        } else {
            smallerChroma = false;
        }
        r.log2Sizes = {size, size - smallerChroma, size - smallerChroma};
    }

    // Order hints have few bits and wrap around, so they can't be compared directly. The result is
    // negative if `from` is the earlier one.
    int32_t Distance(uint32_t from, uint32_t to) const {
        return DistanceOfHints(from, to, sequence_.orderHintBits);
    }
    /// skipModeAllowed: whether there are two references that blocks in skip mode can use.
    bool MaySkip() const {
        if (header_.IsIntra() || !header_.compoundReferences || sequence_.orderHintBits == 0) return false;
        // `before` becomes the nearest earlier frame, and `evenBefore` one that precedes it. For a
        // frame with hint 10, references at 8 and 12 suffice, as do 8 and 6, but not 8 alone.
        std::optional<uint32_t> before, evenBefore;
        for (const uint32_t slot : header_.references) {
            const uint32_t hint = slots_[slot]->orderHint;
            const int32_t distance = Distance(hint, header_.orderHint);
            if (distance < 0 && (!before || Distance(hint, *before) > 0)) before = hint;
        }
        if (!before) return false;
        for (const uint32_t slot : header_.references) {
            const uint32_t hint = slots_[slot]->orderHint;
            if (Distance(hint, header_.orderHint) > 0) return true;
            if (Distance(hint, *before) < 0) evenBefore = hint;
        }
        return evenBefore.has_value();
    }

    void Motion(const FrameHeader* primary) {
        for (size_t i = 0; i < kReferences; ++i) {
            const GlobalMotion before = primary ? primary->motion[i] : GlobalMotion{};
            GlobalMotion& motion = header_.motion[i];
            // The types take one to three flags: 0 is sent as 0, 2 as 1 1, 1 as 1 0 1, and 3 as 1
            // 0 0.
            bool global = motion.type != 0, rotates = motion.type == 2, moves = motion.type == 1;
            coder_.Flag(global);
            if (global) coder_.Flag(rotates);
            if (global && !rotates) coder_.Flag(moves);
            motion.type = !global ? 0 : rotates ? 2 : moves ? 1 : 3;
            // Parameters that the type doesn't include must have their defaults, whatever the
            // header had before.
            if (!Coder::kWrites) motion.matrix = GlobalMotion{}.matrix;
            const auto parameter = [&](size_t index) {
                MotionParameter(motion, index, before.matrix[index]);
            };
            if (motion.type >= 2) {
                parameter(2);
                parameter(3);
                if (motion.type == 3) {
                    parameter(4);
                    parameter(5);
                } else {
                    // Rotation with zoom has only two free parameters; the other two follow from
                    // them.
                    motion.matrix[4] = -motion.matrix[3];
                    motion.matrix[5] = motion.matrix[2];
                }
            }
            if (motion.type >= 1) {
                parameter(0);
                parameter(1);
            }
        }
    }
    // Matrix values have 16 fractional bits, but fewer are sent, and the code is relative to that
    // of the primary reference. Diagonal elements are coded as the difference from 1. For index 2,
    // 65600 becomes (65600 >> 1) - 32768 + 4096 = 4128, and (4128 - 4096 + 32768) * 2 gives 65600
    // again. Lower bits are lost: 65601 comes back as 65600.
    void MotionParameter(GlobalMotion& motion, size_t index, int32_t before) {
        // A mere translation gives up one more bit of size and precision if motion vectors don't
        // have high precision.
        const uint32_t coarse = motion.type == 1 && !header_.highPrecisionVectors;
        const bool moves = index < 2, only = moves && motion.type == 1, isDiagonal = index % 3 == 2;
        const uint32_t bits = only ? 9 - coarse : 12, precision = only ? 3 - coarse : moves ? 6 : 15;
        const uint32_t shift = 16 - precision;
        const int32_t one = isDiagonal ? 1 << precision : 0, most = 1 << bits;
        const auto toCode = [&](int32_t value) {
            return static_cast<uint32_t>((value >> shift) - one + most);
        };
        uint32_t code = toCode(motion.matrix[index]);
        Near(coder_, code, static_cast<uint32_t>(2 * most + 1), toCode(before));
        motion.matrix[index] = (static_cast<int32_t>(code) - most + one) * (1 << shift);
    }

    void Points(std::vector<FilmGrain::Point>& points) {
        auto count = static_cast<uint32_t>(points.size());
        coder_.Bits(count, 4);
        points.resize(count);
        for (FilmGrain::Point& point : points) {
            coder_.Bits(point.value, 8);
            coder_.Bits(point.scaling, 8);
        }
    }
    void Grain() {
        FilmGrain& g = header_.grain;
        coder_.Flag(g.apply);
        if (!g.apply) {
            g = {};
            return;
        }
        coder_.Bits(g.seed, 16);
        // A writer always sends all parameters. Only inter frames have the flag that lets them
        // take those of a slot instead.
        bool update = true;
        if (header_.type == FrameType::Inter) coder_.Flag(update);
        if (!update) {
            uint32_t slot = 0;
            coder_.Bits(slot, 3);
            // The copy replaces the whole grain, so the frame's own seed has to be saved, and
            // `apply` set again in case the slot's frame had none.
            const uint32_t seed = g.seed;
            if (slots_[slot]) g = slots_[slot]->grain;
            g.seed = seed;
            g.apply = true;
            return;
        }
        Points(g.points[0]);
        if (sequence_.monochrome) {
            g.chromaFromLuma = false;
        } else {
            coder_.Flag(g.chromaFromLuma);
        }
        if (sequence_.monochrome || g.chromaFromLuma || g.points[0].empty()) {
            g.points[1].clear();
            g.points[2].clear();
        } else {
            Points(g.points[1]);
            Points(g.points[2]);
        }
        coder_.Bits(g.scalingShiftMinus8, 2);
        coder_.Bits(g.lag, 2);
        // The filter covers `lag` rows above and the pixels to the left: a lag of 3 has 2 * 3 * 4
        // = 24 positions. Chroma gets a 25th coefficient for luma if luma has grain.
        const uint32_t positions = 2 * g.lag * (g.lag + 1);
        for (size_t plane = 0; plane < 3; ++plane) {
            const bool hasGrain = !g.points[plane].empty() || (plane > 0 && g.chromaFromLuma);
            if (!hasGrain) continue;
            const uint32_t count = positions + (plane > 0 && !g.points[0].empty());
            for (uint32_t i = 0; i < count; ++i) coder_.Bits(g.coefficients[plane][i], 8);
        }
        coder_.Bits(g.coefficientShiftMinus6, 2);
        coder_.Bits(g.scaleShift, 2);
        for (size_t i = 0; i < 2; ++i) {
            if (g.points[i + 1].empty()) continue;
            coder_.Bits(g.chroma[i].mult, 8);
            coder_.Bits(g.chroma[i].lumaMult, 8);
            coder_.Bits(g.chroma[i].offset, 9);
        }
        coder_.Flag(g.overlap);
        coder_.Flag(g.restrictedRange);
    }

    Coder& coder_;
    const SequenceHeader& sequence_;
    const Slots& slots_;
    FrameHeader& header_;
    // Set by Start and then read by References and Size.
    bool hasOwnSize_ = false;
};

/// Whether the values are valid; if not, the header is damaged.
bool IsSound(const FrameHeader& header) {
    constexpr uint32_t kLargestSide = 8192;
    constexpr size_t kMostTiles = 64;
    // The count of points has four bits and can be 15, so a damaged header can exceed each of
    // these limits.
    constexpr std::array<size_t, 3> kMostPoints{14, 10, 10};
    for (size_t i = 0; i < kMostPoints.size(); ++i) {
        if (header.grain.points[i].size() > kMostPoints[i]) return false;
    }
    return header.width <= kLargestSide && header.height <= kLargestSide &&
           header.tiles.columns.size() <= kMostTiles && header.tiles.rows.size() <= kMostTiles;
}

}  // namespace

// Returns nothing if a reference is absent, the payload ends too early or a limit is exceeded. The
// limits don't apply to a header that shows an existing frame, as it has no values to check.
// `bytes` rounds up: after 85 bits it is 11.
std::optional<ReadFrame> ReadHeader(ByteView payload, const SequenceHeader& sequence, const Slots& slots) {
    FieldReader in(payload);
    ReadFrame frame;
    if (!FrameCoder(in, sequence, slots, frame.header).Run() || in.Overrun()) return {};
    if (!frame.header.existing && !IsSound(frame.header)) return {};
    frame.bytes = (in.Position() + 7) / 8;
    return frame;
}

// The references in the header must name filled slots, or coding stops at the first empty one. The
// caller's header stays as it is, although coding clamps tile sizes and rounds motion parameters.
ByteList WriteHeader(const FrameHeader& header, const SequenceHeader& sequence, const Slots& slots) {
    FieldWriter out;
    FrameHeader copy = header;
    FrameCoder(out, sequence, slots, copy).Run();
    return out.Bytes();
}

}  // namespace sim::av1
