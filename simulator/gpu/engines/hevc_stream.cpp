/*
 * Encodes a picture as HEVC slice data, with intra blocks and exact copies of the reference. A
 * Coder walks the coding tree blocks, loads the input, and either skips a block or predicts it,
 * codes the residual and keeps the decoded samples. These samples and the cells steer the
 * prediction and contexts of later blocks, so blocks must be coded in order and kept before the
 * next one. One Write puts the whole picture into a given writer; the other divides it into slices
 * and segments, whose headers come from a callback. The choices here must match the parameter sets
 * and slice headers that accompany the data.
 */
#include "simulator/gpu/engines/hevc_stream.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <span>
#include <vector>

#include "simulator/bitstream/nal_units.h"
#include "simulator/gpu/engines/cabac_encoder.h"
#include "simulator/gpu/engines/hevc_residual.h"

namespace sim {
namespace {

// Coding blocks have 32 samples a side, or 16 at the picture's edge. That is large enough that
// HEVC uses the diagonal scan for all their coefficients, which HevcResidual relies on.
constexpr uint32_t kCell = 16, kLargest = 64, kUsual = 32;
/// IntraPredMode: planar, DC, and some angular modes.
enum IntraMode : uint32_t { kPlanar = 0, kMean = 1, kFromLeft = 10, kFromAbove = 26, kFromAboveRight = 34 };

/// What later blocks need to know about an area of 16 x 16 samples.
struct Cell {
    // At compares this with the current slice, so a single number tells both whether an area is
    // coded and whether it may be used.
    uint32_t slice = 0;  // number of the slice, from 1 on; 0: not coded yet
    bool isIntra = false, isSmall = false;
    uint32_t mode = kMean;
};

// Contexts of everything but the residual's own elements. Blocks are never divided into smaller
// transform blocks, so one context each is enough for the chroma and luma flags.
struct BlockContexts {
    BlockContexts(size_t set, int quantizer) : residual(set, quantizer) {
        const auto fill = [&](auto& contexts, const auto& values) {
            std::ranges::transform(values[set], contexts.begin(),
                                   [&](uint8_t value) { return CabacContext::OfHevc(value, quantizer); });
        };
        constexpr uint8_t kSplit[3][3] = {{139, 141, 157}, {107, 139, 126}, {107, 139, 126}};
        constexpr uint8_t kSkip[3][3] = {{154, 154, 154}, {197, 185, 201}, {197, 185, 201}};
        constexpr uint8_t kSplitTransform[3][3] = {{153, 138, 138}, {124, 138, 94}, {224, 167, 122}};
        constexpr uint8_t kSingles[3][7] = {
            // pred_mode_flag, merge_flag, prev_intra_luma_pred_flag, intra_chroma_pred_mode, cbf_cb/cbf_cr,
            // cbf_luma, cu_qp_delta_abs
            {154, 154, 184, 63, 94, 141, 154},
            {149, 122, 154, 152, 149, 111, 154},
            {134, 137, 183, 152, 149, 111, 154}};
        fill(split, kSplit);
        fill(skip, kSkip);
        fill(splitTransform, kSplitTransform);
        fill(singles, kSingles);
    }

    // In the order of the columns in kSingles.
    enum Single { kIsIntra, kMerge, kExpected, kChromaMode, kHasChroma, kHasLuma, kQuantizer };

    std::array<CabacContext, 3> split, skip, splitTransform;
    std::array<CabacContext, 7> singles;
    HevcResidual::Contexts residual;
};

using CodingBlock = std::array<int16_t, kUsual * kUsual>;

// Holds the state of one picture. It keeps references to the picture and the writer, so both must
// outlive it.
class Coder {
public:
    // The width must be a multiple of 16, because the columns of cells are rounded down.
    Coder(const HevcBlocks& picture, BitWriter& out)
        : picture_(picture),
          depth_(picture.hasTenBits ? 10 : 8),
          out_(out),
          coder_(out),
          contexts_(FirstContexts()),
          columns_(picture.width / kCell),
          cells_(columns_ * ((picture.height + kCell - 1) / kCell)) {
        for (size_t plane = 0; plane < 3; ++plane) {
            coded_[plane].resize(size_t{picture.width >> (plane > 0)} * (picture.height >> (plane > 0)));
        }
    }

    /// Number of coding tree blocks.
    uint32_t Count() const { return ColumnCount() * ((picture_.height + kLargest - 1) / kLargest); }

    // The new number makes all earlier cells unavailable to At, as slices must not depend on each
    // other. Dependent segments don't come here and so go on with the contexts of the segment
    // before.
    void BeginSlice() {
        ++slice_;
        contexts_ = FirstContexts();
    }
    /// Encodes a segment's blocks, after its header.
    void CodeSegment(uint32_t first, uint32_t end) {
        // Each segment has its own arithmetic code, but the contexts stay.
        coder_.Restart();
        for (uint32_t block = first; block < end; ++block) {
            // The quantizer is told at most once for each coding tree block.
            hasToldQuantizer_ = false;
            // With a width of 1920 there are 30 columns, so block 31 is at x = 64, y = 64.
            CodeTree(block % ColumnCount() * kLargest, block / ColumnCount() * kLargest, kLargest);
            coder_.End(block + 1 == end);
        }
        // The caller may empty the writer before the next segment, so its size is added up here
        // for ChooseCoarseness. Headers count too.
        writtenBytes_ += out_.Position() / 8;
    }

private:
    // For pictures that aren't intra, cabac_init_flag swaps the tables 1 and 2. The start values
    // also depend on the quantizer, so the slice header must give the same one.
    BlockContexts FirstContexts() const {
        return {picture_.isIntra ? 0u : picture_.usesOtherTable ? 2u : 1u, HevcBlocks::kQuantizer};
    }
    uint32_t ColumnCount() const { return (picture_.width + kLargest - 1) / kLargest; }
    /// The cell at this position; null if it is outside the picture or in another slice, and so not
    /// available.
    const Cell* At(int64_t x, int64_t y) const {
        // Positions are signed, so that neighbours beyond the left and upper edge can be asked
        // for.
        if (x < 0 || y < 0 || x >= picture_.width || y >= picture_.height) return nullptr;
        const Cell& cell = cells_[static_cast<size_t>(y) / kCell * columns_ + static_cast<size_t>(x) / kCell];
        return cell.slice == slice_ ? &cell : nullptr;
    }
    // Returns 0 to 2, which is the offset of the context for flags that depend on the left and
    // upper neighbour.
    template <typename Is>
    size_t CountAround(int64_t x, int64_t y, const Is& is) const {
        const Cell *const left = At(x - 1, y), *const above = At(x, y - 1);
        return size_t{left && is(*left)} + (above && is(*above));
    }

    void CodeTree(uint32_t x, uint32_t y, uint32_t size) {
        // Parts outside the picture aren't in the stream at all.
        if (x >= picture_.width || y >= picture_.height) return;
        const bool isInside = x + size <= picture_.width && y + size <= picture_.height;
        // Blocks across the edge are split without a flag, as decoders do so by themselves. With a
        // height of 720, the blocks at y = 704 go down to 16 that way. A block of 16 inside still
        // gets a flag, so the parameter sets must allow blocks of 8.
        const bool splits = size > kUsual || !isInside;
        if (isInside) {
            // Counts the neighbours that are split deeper than this block. At 64 that is any
            // available one, as no block stays that large.
            const size_t deeper = CountAround(
                x, y, [&](const Cell& cell) { return size == kLargest || (size == kUsual && cell.isSmall); });
            coder_.Bit(contexts_.split[deeper], splits);
        }
        if (!splits) return CodeBlock(x, y, size);
        // Upper left, upper right, lower left, lower right: the order that HEVC demands.
        for (const uint32_t dy : {0u, size / 2}) {
            for (const uint32_t dx : {0u, size / 2}) CodeTree(x + dx, y + dy, size / 2);
        }
    }

    void CodeBlock(uint32_t x, uint32_t y, uint32_t size) {
        Cell cell{.slice = slice_, .isSmall = size < kUsual};
        std::array<CodingBlock, 3> blocks;
        for (size_t plane = 0; plane < 3; ++plane)
            Load(picture_.input, plane, x, y, size, true, blocks[plane]);
        if (!picture_.isIntra) {
            // Coding tree blocks in these columns are coded as intra even if they equal the
            // reference, so the picture is renewed there.
            const uint32_t column = x / kLargest;
            const bool isFresh = column >= picture_.freshFrom && column < picture_.freshEnd;
            const bool skips = !isFresh && EqualsReference(x, y, size, blocks);
            // Blocks that aren't intra are skipped ones here, so this counts skipped neighbours.
            coder_.Bit(contexts_.skip[CountAround(x, y, [](const Cell& around) { return !around.isIntra; })],
                       skips);
            if (skips) {
                // Index 0 of the merge candidates. With a single candidate, decoders expect no
                // index. The copy comes from the same position, so the candidate must stand for no
                // motion.
                if (picture_.mergeCandidates > 1) coder_.Bit(contexts_.singles[BlockContexts::kMerge], false);
                return Keep(x, y, size, cell, blocks);
            }
            // A block that isn't skipped is intra: there are no residuals on top of a reference.
            coder_.Bit(contexts_.singles[BlockContexts::kIsIntra], true);
        }
        cell.isIntra = true;
        // Modes that continue a block of a single colour. Small blocks are in pairs below a usual one.
        cell.mode = size == kUsual ? kMean : x % kUsual == 0 ? kFromAboveRight : kFromLeft;
        CodeMode(x, y, size, cell.mode);
        // Afterwards, `blocks` has the decoded samples instead of the input, and Keep must store
        // those.
        CodeSamples(x, y, size, cell.mode, blocks);
        Keep(x, y, size, cell, blocks);
    }

    /// Chooses the quantisation after `doneSamples` samples: the more bytes were written compared with the
    /// picture's limit, the coarser. Static content gets finer with the next pictures.
    int32_t ChooseCoarseness(size_t doneSamples) const {
        const auto all = static_cast<double>(size_t{picture_.height} * picture_.width);
        // An eighth of the limit is free at the start, and 0.6 of it is spread over the picture.
        // Halfway, 0.425 is due.
        const double due = 1. / 8 + static_cast<double>(doneSamples) / all * 0.6;
        const double written = static_cast<double>(writtenBytes_ + out_.Position() / 8) /
                               static_cast<double>(picture_.mostBytes);
        if (written <= due) return 1;
        constexpr double kStep = 1. / 64;
        constexpr std::array<int32_t, 5> kSteps{4, 8, 16, 32, HevcResidual::kCoarsest};
        // With 0.46 written and 0.425 due, 0.035 * 64 = 2.24 selects 16. From 4/64 too much on, it
        // is kCoarsest. The limit must be above zero.
        return kSteps[std::min(static_cast<size_t>((written - due) / kStep), kSteps.size() - 1)];
    }

    /// Encodes the samples in `blocks`, and replaces them with what decoders show.
    void CodeSamples(uint32_t x, uint32_t y, uint32_t size, uint32_t mode,
                     std::array<CodingBlock, 3>& blocks) {
        const auto log2Size = static_cast<uint32_t>(std::countr_zero(size));
        // HevcResidual wants the quantizer with the offset for the bit depth, which is 12 for 10
        // bits.
        const int lowest = 6 * (depth_ - 8) + HevcBlocks::kQuantizer;
        const auto formatOf = [&](size_t plane) -> HevcResidual::Format {
            const int offset = plane == 0 ? 0 : picture_.chromaQuantizer[plane - 1];
            // Chroma blocks have half the side. The lower bound is needed because a negative
            // offset could make the quantizer negative.
            return {log2Size - (plane > 0), depth_, std::max(0, lowest + offset), plane > 0};
        };
        // All three are kept until the end, because the flags of all planes precede the first
        // coefficient.
        std::array<HevcResidual, 3> residuals{HevcResidual(formatOf(0)), HevcResidual(formatOf(1)),
                                              HevcResidual(formatOf(2))};
        // Roughly the samples before this block: at x = 128, y = 64 and width 1920, 64 * 1920 +
        // 128 * 64 = 131072.
        const int32_t coarseness = ChooseCoarseness(size_t{y} * picture_.width + size_t{x} * kLargest);
        for (size_t plane = 0; plane < 3; ++plane) {
            const uint32_t side = size >> (plane > 0);
            const size_t count = size_t{side} * side;
            CodingBlock prediction, differences;
            Predict(plane, x, y, side, mode, prediction);
            for (size_t i = 0; i < count; ++i) {
                differences[i] = static_cast<int16_t>(blocks[plane][i] - prediction[i]);
            }
            residuals[plane].Code(std::span(differences).first(count), coarseness);
            // Overwrites the differences with what a decoder gets from the levels. Using the
            // original ones would let the prediction drift away from the decoder's.
            residuals[plane].Decode(std::span(differences).first(count));
            for (size_t i = 0; i < count; ++i) {
                blocks[plane][i] =
                    static_cast<int16_t>(std::clamp(prediction[i] + differences[i], 0, (1 << depth_) - 1));
            }
        }

        // Context 0 for 32 samples, 1 for 16.
        coder_.Bit(contexts_.splitTransform[5 - log2Size], false);
        for (size_t plane = 1; plane < 3; ++plane) {
            coder_.Bit(contexts_.singles[BlockContexts::kHasChroma], !residuals[plane].IsEmpty());
        }
        coder_.Bit(contexts_.singles[BlockContexts::kHasLuma], !residuals[0].IsEmpty());
        const auto isEmpty = [](const HevcResidual& residual) { return residual.IsEmpty(); };
        // Decoders expect a quantizer only with coefficients. So it stays untold here, and the
        // next block with a residual tells it.
        if (std::ranges::all_of(residuals, isEmpty)) return;
        if (picture_.tellsQuantizer && !hasToldQuantizer_) {
            // A difference of 0: the slice's quantizer remains.
            coder_.Bit(contexts_.singles[BlockContexts::kQuantizer], false);
            hasToldQuantizer_ = true;
        }
        for (const HevcResidual& residual : residuals) {
            if (!residual.IsEmpty()) residual.Write(coder_, contexts_.residual);
        }
    }

    // Tells the mode by its place among three that are expected from the neighbours, or else by
    // its number among the other 32. The rules are those of HEVC, since decoders build the same
    // list.
    void CodeMode(uint32_t x, uint32_t y, uint32_t size, uint32_t mode) {
        const auto modeOf = [](const Cell* cell) { return cell && cell->isIntra ? cell->mode : kMean; };
        const uint32_t left = modeOf(At(int64_t{x} - 1, y + size - 1));
        // The row of coding tree blocks above counts as DC, even if it is available.
        const uint32_t above = y % kLargest == 0 ? kMean : modeOf(At(x + size - 1, int64_t{y} - 1));
        std::array<uint32_t, 3> expected;
        if (left != above) {
            const uint32_t third = left != kPlanar && above != kPlanar ? kPlanar
                                   : left != kMean && above != kMean   ? kMean
                                                                       : kFromAbove;
            expected = {left, above, third};
        } else if (left < 2) {
            expected = {kPlanar, kMean, kFromAbove};
        } else {
            // The mode and its two neighbours, in a circle over 2 to 33: 10 gives 10, 9, 11, and
            // 34 gives 34, 33, 3.
            expected = {left, 2 + (left + 29) % 32, 2 + (left - 1) % 32};
        }
        const auto found = std::ranges::find(expected, mode);
        const bool isExpected = found != expected.end();
        coder_.Bit(contexts_.singles[BlockContexts::kExpected], isExpected);
        if (isExpected) {
            const auto index = static_cast<uint32_t>(found - expected.begin());
            // The bits are 0, 10 or 11.
            coder_.Plain(index == 0 ? 0 : index + 1, index == 0 ? 1 : 2);
        } else {
            // Leaves out the expected modes: with 0, 1 and 26 expected, 34 becomes 31, which just
            // fits into 5 bits.
            const auto below = std::ranges::count_if(expected, [&](uint32_t other) { return other < mode; });
            coder_.Plain(mode - static_cast<uint32_t>(below), 5);
        }
        coder_.Bit(contexts_.singles[BlockContexts::kChromaMode],
                   false);  // intra_chroma_pred_mode 4: as luma
    }

    /// Predicts a block from its neighbours: the samples on its left, from twice its height up, and those
    /// above.
    void Predict(size_t plane, uint32_t x, uint32_t y, uint32_t side, uint32_t mode, CodingBlock& out) const {
        const uint32_t half = plane > 0, pitch = picture_.width >> half;
        const int64_t left = x >> half, top = y >> half;
        constexpr int16_t kMissing = -1;
        // Runs from the lowest sample on the left up to the corner, then to the right. For side
        // 16, the corner is at 32, the left sample of row r at 31 - r, and the one above column c
        // at 33 + c.
        std::array<int16_t, 4 * kUsual + 1> around;
        const size_t corner = 2 * side, count = 2 * corner + 1;
        for (size_t i = 0; i < count; ++i) {
            const int64_t column = i <= corner ? left - 1 : left + static_cast<int64_t>(i - corner) - 1;
            const int64_t row = i < corner ? top + static_cast<int64_t>(corner - i) - 1 : top - 1;
            // Cells are found by luma position. The multiplication keeps -1 negative for chroma,
            // so At rejects it.
            const Cell* const cell = At(column * (1 << half), row * (1 << half));
            // With constrained intra prediction, copied blocks count as missing, so errors in the
            // reference don't spread into intra blocks.
            const bool isThere = cell && (cell->isIntra || !picture_.constrainedIntra);
            around[i] = isThere
                            ? coded_[plane][static_cast<size_t>(row) * pitch + static_cast<size_t>(column)]
                            : kMissing;
        }
        const auto end = around.begin() + static_cast<std::ptrdiff_t>(count);
        const auto first =
            std::find_if(around.begin(), end, [](int16_t sample) { return sample != kMissing; });
        // Missing samples before the first existing one take its value. If there is none at all,
        // everything becomes medium grey, 128 for 8 bits.
        std::fill(around.begin(), first, first == end ? static_cast<int16_t>(1 << (depth_ - 1)) : *first);
        for (size_t i = 1; i < count; ++i) {
            if (around[i] == kMissing) around[i] = around[i - 1];
        }
        if (mode == kMean) {
            // Starts with half the divisor, for rounding. Luma uses this mode just for 32 samples,
            // where HEVC doesn't smooth the block's edges.
            int32_t sum = static_cast<int32_t>(side);
            for (size_t i = 0; i < side; ++i) sum += around[corner - 1 - i] + around[corner + 1 + i];
            std::fill_n(out.begin(), side * side, static_cast<int16_t>(sum / static_cast<int32_t>(2 * side)));
            return;
        }
        // HEVC smooths the neighbours for this mode in luma. The copy is needed because each
        // result depends on unsmoothed values; both ends stay as they are.
        if (mode == kFromAboveRight && plane == 0) {
            const auto rough = around;
            for (size_t i = 1; i + 1 < count; ++i) {
                around[i] = static_cast<int16_t>((rough[i - 1] + 2 * rough[i] + rough[i + 1] + 2) / 4);
            }
        }
        for (size_t row = 0; row < side; ++row) {
            for (size_t column = 0; column < side; ++column) {
                // Handles just the two angular modes that CodeBlock chooses; any mode but
                // kFromLeft is taken as kFromAboveRight. The largest index, corner + 2 * side, is
                // the last neighbour.
                int32_t sample =
                    mode == kFromLeft ? around[corner - 1 - row] : around[corner + 2 + row + column];
                // HEVC adds half the change along the upper edge to the first luma row of
                // horizontal prediction, for blocks below 32.
                if (mode == kFromLeft && plane == 0 && row == 0) {
                    sample += (around[corner + 1 + column] - around[corner]) >> 1;
                    sample = std::clamp(sample, 0, (1 << depth_) - 1);
                }
                out[row * side + column] = static_cast<int16_t>(sample);
            }
        }
    }

    /// Whether the block differs from the reference by no more than quantisation does anyway. Then `blocks`
    /// gets the reference's samples.
    bool EqualsReference(uint32_t x, uint32_t y, uint32_t size, std::array<CodingBlock, 3>& blocks) const {
        // 3 for 8 bits, 12 for 10 bits.
        const int rounding = 3 << (depth_ - 8);  // error that quantisation causes
        std::array<CodingBlock, 3> reference;
        for (size_t plane = 0; plane < 3; ++plane) {
            Load(picture_.reference, plane, x, y, size, false, reference[plane]);
            const size_t count = (size_t{size} >> (plane > 0)) * (size >> (plane > 0));
            for (size_t i = 0; i < count; ++i) {
                if (std::abs(reference[plane][i] - blocks[plane][i]) > rounding) return false;
            }
        }
        // A decoder shows the reference here, so the tiny differences must not remain in what Keep
        // stores. If the comparison fails, `blocks` is unchanged and still has the input.
        blocks = reference;
        return true;
    }

    // Makes a finished block available to later ones, and writes its samples to the picture's
    // memory as well.
    void Keep(uint32_t x, uint32_t y, uint32_t size, const Cell& cell,
              const std::array<CodingBlock, 3>& blocks) {
        for (uint32_t dy = 0; dy < size; dy += kCell) {
            for (uint32_t dx = 0; dx < size; dx += kCell) {
                cells_[(y + dy) / kCell * columns_ + (x + dx) / kCell] = cell;
            }
        }
        for (size_t plane = 0; plane < 3; ++plane) {
            const uint32_t half = plane > 0, side = size >> half, pitch = picture_.width >> half;
            for (uint32_t row = 0; row < side; ++row) {
                for (uint32_t column = 0; column < side; ++column) {
                    const int16_t sample = blocks[plane][row * side + column];
                    const size_t left = (x >> half) + column, top = (y >> half) + row;
                    coded_[plane][top * pitch + left] = sample;
                    Put(plane, left, top, sample);
                }
            }
        }
    }

    size_t OffsetOf(const PictureMemory& memory, size_t plane, size_t x, size_t y) const {
        const size_t bytes = picture_.hasTenBits ? 2 : 1;
        // Chroma samples are interleaved: for 10 bits, plane 2 and x = 3, the offset in the row is
        // (6 + 1) * 2 = 14 bytes.
        return plane == 0 ? y * memory.lumaPitch + x * bytes
                          : y * memory.chromaPitch + (2 * x + plane - 1) * bytes;
    }
    void Put(size_t plane, size_t x, size_t y, int16_t sample) const {
        const std::span<std::byte> memory = plane == 0 ? picture_.coded.luma : picture_.coded.chroma;
        const size_t offset = OffsetOf(picture_.coded, plane, x, y), bytes = picture_.hasTenBits ? 2 : 1;
        // Samples beyond the end of the memory are dropped; Load reads such samples as 0.
        if (offset + bytes > memory.size()) return;
        // 10-bit samples are in the upper bits of a word. For 8 bits just the first byte is
        // copied, which is the sample on a little-endian machine.
        const auto word = static_cast<uint16_t>(sample << (picture_.hasTenBits ? 6 : 0));
        std::memcpy(&memory[offset], &word, bytes);
    }
    /// `isShown`: beyond the cropped size, the edge samples are repeated.
    void Load(const PictureMemory& memory, size_t plane, uint32_t x, uint32_t y, uint32_t size, bool isShown,
              CodingBlock& out) const {
        const uint32_t half = plane > 0, side = size >> half;
        const std::span<const std::byte> samples = plane == 0 ? memory.luma : memory.chroma;
        const size_t bytes = picture_.hasTenBits ? 2 : 1;
        // The input may have no useful samples beyond the cropped size, but the reference was
        // decoded at full size and is compared as it is.
        const size_t lastColumn = ((isShown ? picture_.shownWidth : picture_.width) >> half) - 1,
                     lastRow = ((isShown ? picture_.shownHeight : picture_.height) >> half) - 1;
        for (uint32_t row = 0; row < side; ++row) {
            for (uint32_t column = 0; column < side; ++column) {
                const size_t offset =
                    OffsetOf(memory, plane, std::min<size_t>((x >> half) + column, lastColumn),
                             std::min<size_t>((y >> half) + row, lastRow));
                uint16_t word = 0;
                if (offset + bytes <= samples.size()) std::memcpy(&word, &samples[offset], bytes);
                out[row * side + column] = static_cast<int16_t>(word >> (picture_.hasTenBits ? 6 : 0));
            }
        }
    }

    const HevcBlocks& picture_;
    const int depth_;
    BitWriter& out_;
    CabacEncoder coder_;
    BlockContexts contexts_;
    const size_t columns_;
    std::vector<Cell> cells_;
    uint32_t slice_ = 1;
    size_t writtenBytes_ = 0;  // bytes of earlier segments
    // Decoded samples for Predict, with a separate plane for each colour and without the shift of
    // the 10-bit format.
    std::array<std::vector<int16_t>, 3> coded_;
    bool hasToldQuantizer_ = false;  // cu_qp_delta_abs was written in this coding tree block
};

}  // namespace

// The whole picture as a single segment. Whatever the writer already contains counts towards the
// limit of bytes.
void HevcBlocks::Write(BitWriter& out) const {
    Coder coder(*this, out);
    coder.CodeSegment(0, coder.Count());
}

void HevcBlocks::Write(ByteList& units,
                       const std::function<void(BitWriter& out, const Segment& segment)>& begin) const {
    BitWriter out;
    Coder coder(*this, out);
    const uint32_t count = coder.Count();
    // At least one block, so the loop below advances even if the limit is 0, and at most up to the
    // picture's end. With 510 blocks and 200 per slice, slices end at 200, 400 and 510.
    const auto behind = [count](uint32_t first, uint32_t most) {
        return first + std::clamp(most, 1u, count - first);
    };
    for (uint32_t first = 0, sliceEnd = 0, end = 0; first < count; first = end) {
        const bool isDependent = first < sliceEnd;
        if (!isDependent) {
            sliceEnd = behind(first, perSlice);
            coder.BeginSlice();
        }
        // A segment never crosses the end of its slice. With 200 blocks per slice and 150 per
        // segment, the segments start at 0, 150, 200 and 350, and those at 150 and 350 are
        // dependent.
        end = std::min(sliceEnd, behind(first, perSegment));
        // Empties the writer in place, because the coder has a reference to it. The header must go
        // in before the blocks.
        out = {};
        begin(out, {first, isDependent});
        coder.CodeSegment(first, end);
        AppendUnit(units, out.Bytes());
    }
}

}  // namespace sim
