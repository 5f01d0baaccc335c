/*
 * Rebuilds pictures from macroblock records: each sample is a prediction from reference frames
 * plus a difference from inverse-transformed coefficients. `Decode` looks up the references by
 * surface number, and passes the records to a `Picture` that draws into a new frame. The
 * coefficients of all macroblocks form one sequence that is consumed from the front, so records
 * must be handled in their order. Once complete, the frame is stored under its surface number,
 * where later pictures, and the second field of the same frame, find it.
 */
#include "simulator/gpu/engines/macroblock_picture.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "simulator/bitstream/h264_syntax.h"

namespace sim {
namespace {

/// Offsets in the picture parameters.
constexpr size_t kSurface = 0, kForwardSurface = 4, kBackwardSurface = 6, kStructure = 17,
                 kIsSecondField = 18, kIsIntra = 19, kHasBackward = 20;
// A macroblock covers 16 x 16 luma samples in four blocks, and 8 x 8 samples of each chroma plane
// in one block, which makes six.
constexpr uint32_t kBottomField = 2, kWholeFrame = 3, kSide = 16, kBlockSide = 8, kBlocks = 6;

/// Rows with padding. Frames and fields of a stream refer to each other, though their heights are padded
/// differently.
uint32_t RowsWithRoom(uint32_t rows) { return (rows + 2 * kSide - 1) / (2 * kSide) * (2 * kSide); }

/// Where the coefficients of the alternate scan lie.
constexpr std::array<uint8_t, 64> kAlternate{0,  8,  16, 24, 1, 9,  2,  10, 17, 25, 32, 40, 48, 56, 57, 49,
                                             41, 33, 26, 18, 3, 11, 4,  12, 19, 27, 34, 42, 50, 58, 35, 43,
                                             51, 59, 20, 28, 5, 13, 6,  14, 21, 29, 36, 44, 52, 60, 37, 45,
                                             53, 61, 22, 30, 7, 15, 23, 31, 38, 46, 54, 62, 39, 47, 55, 63};

/// Reads a block's coefficients, up to the one that is marked as the last. Returns nothing if the data end
/// before.
std::optional<Block> ReadBlock(ByteView& coefficients, uint32_t scan) {
    Block block{};
    for (CoefficientRecord record; coefficients.size() >= sizeof record;) {
        std::memcpy(&record, coefficients.data(), sizeof record);
        coefficients = coefficients.subspan(sizeof record);
        // The lowest bit marks the last coefficient, and the bits above it are the index in the
        // scan. A value of 7 is index 3 and ends the block; in the alternate scan, its place is
        // 24. The index must be checked before it is used in the tables.
        const size_t index = record.indexAndEnd >> 1;
        if (index >= block.size()) return {};
        const size_t place = scan == MacroblockRecord::kRowByRow        ? index
                             : scan == MacroblockRecord::kAlternateScan ? kAlternate[index]
                                                                        : h264::kZigZag8x8[index];
        block[place] = record.value;
        if (record.indexAndEnd & 1) return block;
    }
    return {};
}

/// All lines of a plane, or those of one field.
struct Lines {
    const uint8_t* samples;
    size_t pitch;
    int width, height;

    // The bottom field starts one line lower. With the doubled pitch and halved height, `At`
    // interpolates and repeats edges within this field alone.
    Lines Field(bool isBottom) const { return {samples + isBottom * pitch, 2 * pitch, width, height / 2}; }
    /// The sample at a position in half samples, interpolated from those around it. Outside the picture, the
    /// edge samples are repeated.
    int At(int x, int y) const {
        const auto sample = [this](int column, int line) {
            return int{samples[static_cast<size_t>(std::clamp(line, 0, height - 1)) * pitch +
                               static_cast<size_t>(std::clamp(column, 0, width - 1))]};
        };
        // Position 25 lies between samples 12 and 13, and -3 between -2 and -1, as the shift
        // rounds down. At even positions both neighbours are the same sample, which the mean below
        // leaves unchanged.
        const int left = x >> 1, top = y >> 1, right = left + (x & 1), below = top + (y & 1);
        return (sample(left, top) + sample(right, top) + sample(left, below) + sample(right, below) + 2) / 4;
    }
};

}  // namespace

/// A frame or field that is being decoded.
class MacroblockPicture::Picture {
public:
    // The rows of macroblocks include the padding that `Decode` allocates. A frame of 720 lines
    // has room for 736, so it gets 46 rows, and each of its fields 23.
    Picture(ByteView parameters, Frame& frame, const Frame* forward, const Frame* backward)
        : frame_(frame),
          references_{forward, backward},
          isFrame_(ReadU8(parameters, kStructure) == kWholeFrame),
          isBottom_(ReadU8(parameters, kStructure) == kBottomField),
          hasBackward_(ReadU8(parameters, kHasBackward) != 0),
          isSecondField_(!isFrame_ && ReadU8(parameters, kIsSecondField) != 0),
          columns_(frame.width / kSide),
          rows_(RowsWithRoom(frame.height) / (isFrame_ ? 1 : 2) / kSide) {}

    /// Decodes a macroblock, which takes its coefficients from the front of `coefficients`, and the skipped
    /// ones after it.
    bool Add(MacroblockRecord macroblock, ByteView& coefficients) {
        if (!Draw(macroblock, coefficients)) return false;
        // The upper byte counts the skipped macroblocks: with 0x03000010, the next three addresses
        // are drawn as well. Their empty pattern means that they take no coefficients.
        const uint32_t skipped = macroblock.coefficients >> 24;
        macroblock.pattern = 0;
        // Without backward prediction, skipped macroblocks copy the reference at the same
        // position. Otherwise they repeat the vectors and directions of the macroblock before
        // them, but none of its other type bits.
        if (!hasBackward_) {
            macroblock.vectors = {};
            macroblock.type = MacroblockRecord::kForward;
        } else {
            macroblock.type &= MacroblockRecord::kForward | MacroblockRecord::kBackward;
        }
        // Sets all four field selects, so that a bottom field is predicted from bottom fields. For
        // a top field, the bits are already clear.
        if (!isFrame_ && isBottom_) macroblock.type |= 0xF << MacroblockRecord::kFirstFieldSelect;
        for (uint32_t i = 0; i < skipped; ++i) {
            ++macroblock.address;
            if (!Draw(macroblock, coefficients)) return false;
        }
        return true;
    }

private:
    bool Draw(const MacroblockRecord& macroblock, ByteView& coefficients) {
        if (macroblock.address >= columns_ * rows_) return false;
        // Direction 0 is forward and 1 is backward, which relies on `kBackward` being the bit
        // above `kForward`.
        for (const int direction : {0, 1}) {
            const bool isUsed = macroblock.type & (MacroblockRecord::kForward << direction);
            // A second field may have no other reference than the first one.
            if (isUsed && !references_[direction] && !isSecondField_) return false;
        }
        const uint32_t left = macroblock.address % columns_, top = macroblock.address / columns_;
        const bool hasFieldBlocks = isFrame_ && macroblock.type & MacroblockRecord::kFieldBlocks;
        for (uint32_t i = 0; i < kBlocks; ++i) {
            Block difference{};
            // Bit 11 belongs to the first luma block and bit 6 to the last chroma block. A block
            // without its bit keeps a difference of zero, and so shows the bare prediction.
            if (macroblock.pattern >> (11 - i) & 1) {
                const auto block = ReadBlock(coefficients, macroblock.type & MacroblockRecord::kScan);
                if (!block) return false;
                difference = InverseTransform(*block);
            }
            const size_t plane = i < 4 ? 0 : i - 3;
            const uint32_t side = plane == 0 ? kSide : kBlockSide;
            const uint32_t x = left * side + (plane == 0 ? i % 2 * kBlockSide : 0);
            const uint32_t lower = plane == 0 ? i / 2 : 0;
            for (uint32_t at = 0; at < difference.size(); ++at) {
                const uint32_t line = at / kBlockSide;
                const bool alternates = plane == 0 && hasFieldBlocks;
                const uint32_t y = top * side + (alternates ? 2 * line + lower : kBlockSide * lower + line);
                const int prediction =
                    Predict(macroblock, plane, static_cast<int>(x + at % kBlockSide), static_cast<int>(y));
                const long sample = std::lround(static_cast<float>(prediction) + difference[at]);
                const uint32_t row = isFrame_ ? y : 2 * y + isBottom_, pitch = frame_.width >> (plane > 0);
                frame_.planes[plane][size_t{row} * pitch + x + at % kBlockSide] =
                    static_cast<uint8_t>(std::clamp(sample, 0L, 255L));
            }
        }
        return true;
    }

    int Predict(const MacroblockRecord& macroblock, size_t plane, int x, int y) const {
        const bool usesForward = macroblock.type & MacroblockRecord::kForward;
        const bool usesBackward = macroblock.type & MacroblockRecord::kBackward;
        // Without a reference, differences are relative to the middle of the sample range.
        if (!usesForward && !usesBackward) return 128;
        if (usesForward != usesBackward) return Predict(macroblock, plane, x, y, usesBackward);
        // The mean of both directions is rounded up: 100 and 101 give 101.
        return (Predict(macroblock, plane, x, y, 0) + Predict(macroblock, plane, x, y, 1) + 1) / 2;
    }
    int Predict(const MacroblockRecord& macroblock, size_t plane, int x, int y, size_t direction) const {
        const auto from = [&](const Lines& lines, int line, size_t vector) {
            // Vectors count half samples of luma. Chroma planes have half the size, so there the
            // vectors are halved, towards zero: -3 becomes -1.
            const auto [across, down] = macroblock.vectors[vector];
            const int scale = plane == 0 ? 1 : 2;
            return lines.At(2 * x + across / scale, 2 * line + down / scale);
        };
        const auto selects = [&](size_t vector) {
            return (macroblock.type >> (MacroblockRecord::kFirstFieldSelect + vector) & 1) != 0;
        };
        const uint32_t motion = macroblock.type & MacroblockRecord::kMotion;
        const bool isOdd = isFrame_ ? y % 2 != 0 : isBottom_;
        const int line = isFrame_ ? y / 2 : y;
        if (motion == MacroblockRecord::kFromBothFields) {
            // The field of the line's own parity takes vector 0, or 1 for the odd lines of a
            // frame. The opposite field takes vector 2 or 3 accordingly.
            const size_t part = isFrame_ && isOdd;
            return (from(FieldOf(plane, direction, isOdd), line, part) +
                    from(FieldOf(plane, direction, !isOdd), line, 2 + part) + 1) /
                   2;
        }
        // The reference can't be null here, as `Draw` lets only second fields go without one, and
        // a frame never counts as a second field.
        if (isFrame_ && motion != MacroblockRecord::kInParts)
            return from(LinesOf(*references_[direction], plane), y, direction);
        const int side = plane == 0 ? kSide : kBlockSide;
        const bool isSecondPart =
            isFrame_ ? isOdd : motion == MacroblockRecord::kInHalves && y % side >= side / 2;
        // Forward and backward vectors alternate, so the backward vector of the second part is
        // number 3. The field selects have the same order.
        const size_t vector = 2 * isSecondPart + direction;
        return from(FieldOf(plane, direction, selects(vector)), line, vector);
    }

    static Lines LinesOf(const Frame& frame, size_t plane) {
        const uint32_t half = plane > 0;
        // The height leaves out the extra rows of `RowsWithRoom`, so edge samples are repeated
        // from the last line of the frame itself.
        return {frame.planes[plane].data(), frame.width >> half, static_cast<int>(frame.width >> half),
                static_cast<int>(frame.height >> half)};
    }
    /// The newest field of this parity.
    Lines FieldOf(size_t plane, size_t direction, bool isBottom) const {
        // Without backward prediction, the newest field of the opposite parity is the first field
        // of this same frame. Its lines are complete, and this picture doesn't write to them.
        const bool isOwn = isSecondField_ && !hasBackward_ && isBottom != isBottom_;
        const Frame* const reference = isOwn ? &frame_ : references_[direction];
        return LinesOf(reference ? *reference : frame_, plane).Field(isBottom);
    }

    Frame& frame_;
    const std::array<const Frame*, 2> references_;
    // `isFrame_` must be declared before `isSecondField_` and `rows_`, whose initialisers read it.
    const bool isFrame_, isBottom_, hasBackward_, isSecondField_;
    const uint32_t columns_, rows_;
};

std::optional<PlanarPicture> MacroblockPicture::Decode(const MessageView& message, const Input& input,
                                                       Complaints& complaints) {
    const auto& [parameters, macroblocks, coefficients] = input;
    const uint32_t structure = ReadU8(parameters, kStructure), surface = ReadU16(parameters, kSurface);
    const bool isFrame = structure == kWholeFrame;
    const auto wholeBlocks = [](uint32_t side) { return (side + kSide - 1) / kSide * kSide; };
    // The message of a field gives the height of that field alone. It is doubled, since a frame
    // holds the lines of both.
    Frame frame{wholeBlocks(message.Width()), wholeBlocks(message.Height()) * (isFrame ? 1 : 2), {}};
    const auto find = [&](uint32_t number) -> const Frame* {
        const auto known = frames_.find(number);
        // A field of 360 lines leads to a frame of 736, and still fits a stored frame of 720
        // lines, as both have room for 736. Frames of other sizes count as missing.
        const bool fits = known != frames_.end() && known->second.width == frame.width &&
                          RowsWithRoom(known->second.height) == RowsWithRoom(frame.height);
        return fits ? &known->second : nullptr;
    };
    const Frame* const first = ReadU8(parameters, kIsSecondField) != 0 && !isFrame ? find(surface) : nullptr;
    if (first) {
        // This is a copy, so the stored first field stays as it is if the second one fails.
        frame.planes = first->planes;
    } else {
        const size_t samples = size_t{frame.width} * RowsWithRoom(frame.height);
        frame.planes = {std::vector<uint8_t>(samples), std::vector<uint8_t>(samples / 4),
                        std::vector<uint8_t>(samples / 4)};
    }
    Picture picture(parameters, frame, find(ReadU16(parameters, kForwardSurface)),
                    find(ReadU16(parameters, kBackwardSurface)));
    // Records of intra pictures have their own size, and just that many bytes are copied from
    // each. A rest that is shorter than a record is ignored.
    const size_t step =
        ReadU8(parameters, kIsIntra) != 0 ? MacroblockRecord::kIntraBytes : MacroblockRecord::kBytes;
    ByteView left = coefficients;
    for (size_t at = 0; at + step <= macroblocks.size(); at += step) {
        MacroblockRecord macroblock;
        std::memcpy(&macroblock, macroblocks.data() + at, step);
        if (picture.Add(macroblock, left)) continue;
        complaints.push_back("macroblock " + std::to_string(at / step) +
                             " fits neither picture nor coefficients");
        return {};
    }
    // Unlike missing coefficients, surplus ones don't discard the picture.
    if (!left.empty()) complaints.push_back("coefficients are left over");
    // This comes after the last macroblock, as the references point into `frames_`, and one of
    // them may be the very frame that is replaced.
    const auto [stored, isNew] = frames_.insert_or_assign(surface, std::move(frame));
    PlanarPicture planes;
    for (size_t i = 0; i < planes.planes.size(); ++i) {
        const uint32_t half = i > 0, width = stored->second.width >> half;
        // The planes point into the stored frame, so they are valid only until a later picture
        // replaces this surface.
        planes.planes[i] = {stored->second.planes[i].data(), width, width, stored->second.height >> half};
    }
    return isFrame ? planes : planes.Field(structure == kBottomField);
}

}  // namespace sim
