#include "simulator/gpu/engines/hevc_stream.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <span>
#include <vector>

#include "simulator/gpu/engines/cabac_encoder.h"

namespace sim {
namespace {

constexpr uint32_t kCell = 16, kLargest = 64, kUsual = 32;
/// How blocks are predicted from their neighbours.
enum IntraMode : uint32_t { kPlanar = 0, kMean = 1, kFromLeft = 10, kFromAbove = 26, kFromAboveRight = 34 };

using Colour = std::array<int32_t, 3>;

/// What later blocks ask about 16 x 16 samples.
struct Cell {
    bool isCoded = false, isIntra = false, isSmall = false;
    uint32_t mode = kMean;
    Colour colour{};
};

struct Contexts {
    Contexts(bool isIntra, bool usesOtherTable) {
        const size_t set = isIntra ? 0 : usesOtherTable ? 2 : 1;
        const auto fill = [&](auto& contexts, const auto& values) {
            std::ranges::transform(values[set], contexts.begin(),
                                   [](uint8_t value) { return CabacContext::OfHevc(value, 0); });
        };
        constexpr uint8_t kSplit[3][3] = {{139, 141, 157}, {107, 139, 126}, {107, 139, 126}};
        constexpr uint8_t kSkip[3][3] = {{154, 154, 154}, {197, 185, 201}, {197, 185, 201}};
        constexpr uint8_t kSingles[3][7] = {
            // is intra, merge, expected mode, chroma, Cb or Cr, luma, quantiser
            {154, 154, 184, 63, 94, 141, 154},
            {149, 122, 154, 152, 149, 111, 154},
            {134, 137, 183, 152, 149, 111, 154}};
        constexpr uint8_t kSplitTransform[3][3] = {{153, 138, 138}, {124, 138, 94}, {224, 167, 122}};
        constexpr uint8_t kLast[3][18] = {
            {110, 110, 124, 125, 140, 153, 125, 127, 140, 109, 111, 143, 127, 111, 79, 108, 123, 63},
            {125, 110, 94, 110, 95, 79, 125, 111, 110, 78, 110, 111, 111, 95, 94, 108, 123, 108},
            {125, 110, 124, 110, 95, 94, 125, 111, 111, 79, 125, 126, 111, 111, 79, 108, 123, 93}};
        // Above 1 and above 2: of luma, of chroma.
        constexpr uint8_t kLevels[3][4] = {{92, 179, 138, 152}, {196, 194, 107, 107}, {196, 208, 107, 107}};
        fill(split, kSplit);
        fill(skip, kSkip);
        fill(singles, kSingles);
        fill(splitTransform, kSplitTransform);
        fill(lastX, kLast);
        fill(lastY, kLast);
        fill(levels, kLevels);
    }

    enum Single { kIsIntra, kMerge, kExpected, kChromaMode, kHasChroma, kHasLuma, kQuantiser };

    std::array<CabacContext, 3> split, skip, splitTransform;
    std::array<CabacContext, 7> singles;
    std::array<CabacContext, 18> lastX, lastY;
    std::array<CabacContext, 4> levels;
};

class Coder {
public:
    Coder(const HevcBlocks& picture, BitWriter& out)
        : picture_(picture),
          depth_(picture.hasTenBits ? 10 : 8),
          coder_(out),
          contexts_(picture.isIntra, picture.usesOtherTable),
          columns_(picture.width / kCell),
          cells_(columns_ * ((picture.height + kCell - 1) / kCell)) {}

    void Run() {
        for (uint32_t y = 0; y < picture_.height; y += kLargest) {
            for (uint32_t x = 0; x < picture_.width; x += kLargest) {
                hasToldQuantiser_ = false;
                CodeTree(x, y, kLargest);
                coder_.End(x + kLargest >= picture_.width && y + kLargest >= picture_.height);
            }
        }
    }

private:
    const Cell* At(int64_t x, int64_t y) const {
        if (x < 0 || y < 0 || x >= picture_.width || y >= picture_.height) return nullptr;
        const Cell& cell = cells_[static_cast<size_t>(y) / kCell * columns_ + static_cast<size_t>(x) / kCell];
        return cell.isCoded ? &cell : nullptr;
    }
    template <typename Is>
    size_t CountAround(int64_t x, int64_t y, const Is& is) const {
        const Cell *const left = At(x - 1, y), *const above = At(x, y - 1);
        return size_t{left && is(*left)} + (above && is(*above));
    }

    void CodeTree(uint32_t x, uint32_t y, uint32_t size) {
        if (x >= picture_.width || y >= picture_.height) return;
        const bool isInside = x + size <= picture_.width && y + size <= picture_.height;
        const bool splits = size > kUsual || !isInside;
        if (isInside) {
            const size_t deeper = CountAround(
                x, y, [&](const Cell& cell) { return size == kLargest || (size == kUsual && cell.isSmall); });
            coder_.Bit(contexts_.split[deeper], splits);
        }
        if (!splits) return CodeBlock(x, y, size);
        for (const uint32_t dy : {0u, size / 2}) {
            for (const uint32_t dx : {0u, size / 2}) CodeTree(x + dx, y + dy, size / 2);
        }
    }

    void CodeBlock(uint32_t x, uint32_t y, uint32_t size) {
        Cell cell{.isCoded = true, .isSmall = size < kUsual, .colour = MeanOf(x, y, size)};
        if (!picture_.isIntra) {
            const bool skips = cell.colour == ColourAt(picture_.reference, x, y);
            coder_.Bit(contexts_.skip[CountAround(x, y, [](const Cell& around) { return !around.isIntra; })],
                       skips);
            if (skips) {
                if (picture_.mergeCandidates > 1) coder_.Bit(contexts_.singles[Contexts::kMerge], false);
                return Keep(x, y, size, cell);
            }
            coder_.Bit(contexts_.singles[Contexts::kIsIntra], true);
        }
        cell.isIntra = true;
        // The mode whose prediction has one colour: small blocks come in pairs below a usual one.
        cell.mode = size == kUsual ? kMean : x % kUsual == 0 ? kFromAboveRight : kFromLeft;
        CodeMode(x, y, size, cell.mode);
        const Colour prediction = Predict(x, y, size, cell.mode);
        std::array<int32_t, 3> levels;
        for (size_t plane = 0; plane < 3; ++plane) {
            cell.colour[plane] = prediction[plane] +
                                 Quantise(cell.colour[plane] - prediction[plane], plane, size, levels[plane]);
        }
        CodeLevels(size, levels);
        Keep(x, y, size, cell);
    }

    void CodeMode(uint32_t x, uint32_t y, uint32_t size, uint32_t mode) {
        const auto modeOf = [](const Cell* cell) { return cell && cell->isIntra ? cell->mode : kMean; };
        const uint32_t left = modeOf(At(int64_t{x} - 1, y + size - 1));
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
            expected = {left, 2 + (left + 29) % 32, 2 + (left - 1) % 32};
        }
        const auto found = std::ranges::find(expected, mode);
        const bool isExpected = found != expected.end();
        coder_.Bit(contexts_.singles[Contexts::kExpected], isExpected);
        if (isExpected) {
            const auto index = static_cast<uint32_t>(found - expected.begin());
            coder_.Plain(index == 0 ? 0 : index + 1, index == 0 ? 1 : 2);
        } else {
            const auto below = std::ranges::count_if(expected, [&](uint32_t other) { return other < mode; });
            coder_.Plain(mode - static_cast<uint32_t>(below), 5);
        }
        coder_.Bit(contexts_.singles[Contexts::kChromaMode], false);  // as luma
    }

    /// Samples that aren't there repeat the next one, counted from the lower left.
    Colour Predict(uint32_t x, uint32_t y, uint32_t size, uint32_t mode) const {
        const int64_t left = int64_t{x} - 1, above = int64_t{y} - 1;
        std::array<const Cell*, 5> around{At(left, y + size), At(left, y), At(left, above), At(x, above),
                                          At(x + size, above)};
        for (const Cell*& cell : around) {
            if (cell && picture_.constrainedIntra && !cell->isIntra) cell = nullptr;
        }
        const auto first = std::ranges::find_if(around, [](const Cell* cell) { return cell != nullptr; });
        if (first == around.end()) {
            const int32_t middle = 1 << (depth_ - 1);
            return {middle, middle, middle};
        }
        std::fill(around.begin(), first, *first);
        for (size_t i = 1; i < around.size(); ++i) {
            if (!around[i]) around[i] = around[i - 1];
        }
        if (mode == kFromLeft) return around[1]->colour;
        if (mode == kFromAboveRight) return around[3]->colour;
        Colour mean = around[1]->colour;
        for (size_t plane = 0; plane < 3; ++plane)
            mean[plane] = (mean[plane] + around[3]->colour[plane] + 1) / 2;
        return mean;
    }

    /// Returns what a decoder adds to the prediction.
    int32_t Quantise(int32_t difference, size_t plane, uint32_t size, int32_t& level) const {
        constexpr std::array<int64_t, 6> kScales{40, 45, 51, 57, 64, 72};
        const int lowest = 6 * (depth_ - 8);
        int quantiser = lowest;
        if (plane > 0) quantiser = std::max(0, lowest + picture_.chromaQuantiser[plane - 1]);
        const int log2Size = std::countr_zero(size) - (plane > 0);
        const int shift = depth_ + log2Size - 5;
        const int64_t step = kScales[static_cast<size_t>(quantiser % 6)] * 16 << quantiser / 6;
        const int64_t wanted = (int64_t{difference} << (15 - depth_)) << shift;
        level = static_cast<int32_t>((std::abs(wanted) + step / 2) / step);
        if (difference < 0) level = -level;
        const int64_t coefficient =
            std::clamp<int64_t>((level * step + (int64_t{1} << (shift - 1))) >> shift, INT16_MIN, INT16_MAX);
        const int64_t row = (coefficient * 64 + 64) >> 7;
        const int last = 20 - depth_;
        return static_cast<int32_t>((row * 64 + (int64_t{1} << (last - 1))) >> last);
    }

    void CodeLevels(uint32_t size, const std::array<int32_t, 3>& levels) {
        const auto log2Size = static_cast<uint32_t>(std::countr_zero(size));
        coder_.Bit(contexts_.splitTransform[5 - log2Size], false);
        for (size_t plane = 1; plane < 3; ++plane) {
            coder_.Bit(contexts_.singles[Contexts::kHasChroma], levels[plane] != 0);
        }
        coder_.Bit(contexts_.singles[Contexts::kHasLuma], levels[0] != 0);
        if (levels == std::array<int32_t, 3>{}) return;
        if (picture_.tellsQuantiser && !hasToldQuantiser_) {
            coder_.Bit(contexts_.singles[Contexts::kQuantiser], false);
            hasToldQuantiser_ = true;
        }
        for (size_t plane = 0; plane < 3; ++plane) {
            if (levels[plane] != 0) CodeLevel(levels[plane], plane > 0, log2Size - (plane > 0));
        }
    }

    /// A block's only coefficient, its first.
    void CodeLevel(int32_t level, bool isChroma, uint32_t log2Size) {
        const size_t last = isChroma ? 15 : 3 * (log2Size - 2) + (log2Size - 1) / 4;
        coder_.Bit(contexts_.lastX[last], false);
        coder_.Bit(contexts_.lastY[last], false);
        const auto magnitude = static_cast<uint32_t>(std::abs(level));
        coder_.Bit(contexts_.levels[isChroma], magnitude > 1);
        if (magnitude > 1) coder_.Bit(contexts_.levels[2 + isChroma], magnitude > 2);
        coder_.Plain(level < 0, 1);
        if (magnitude <= 2) return;
        const uint32_t rest = magnitude - 3;
        if (rest < 4) return coder_.Plain((2u << rest) - 2, rest + 1);
        // 1111, then an Exp-Golomb code of order 1.
        const uint32_t code = rest - 4 + 2;
        const auto width = static_cast<uint32_t>(std::bit_width(code));
        coder_.Plain(15, 4);
        coder_.Plain((1u << (width - 1)) - 2, width - 1);
        coder_.Plain(code & ((1u << (width - 1)) - 1), width - 1);
    }

    void Keep(uint32_t x, uint32_t y, uint32_t size, const Cell& cell) {
        for (uint32_t dy = 0; dy < size; dy += kCell) {
            for (uint32_t dx = 0; dx < size; dx += kCell) {
                cells_[(y + dy) / kCell * columns_ + (x + dx) / kCell] = cell;
            }
        }
        const size_t bytes = picture_.hasTenBits ? 2 : 1;
        const auto fill = [&](std::span<std::byte> plane, size_t pitch, uint32_t column, uint32_t row,
                              uint32_t rows, std::array<int32_t, 2> pair) {
            std::array<std::byte, 4> pattern;
            for (size_t i = 0; i < 2; ++i) {
                const auto value = static_cast<uint16_t>(pair[i] << (picture_.hasTenBits ? 6 : 0));
                std::memcpy(&pattern[i * bytes], &value, bytes);
            }
            for (uint32_t line = row; line < row + rows; ++line) {
                const size_t start = line * pitch + column * bytes;
                if (start + size * bytes > plane.size()) return;
                for (size_t i = 0; i < size * bytes; ++i) plane[start + i] = pattern[i % (2 * bytes)];
            }
        };
        const auto& [luma, cb, cr] = cell.colour;
        fill(picture_.coded.luma, picture_.coded.lumaPitch, x, y, size, {luma, luma});
        fill(picture_.coded.chroma, picture_.coded.chromaPitch, x, y / 2, size / 2, {cb, cr});
    }

    int32_t Sample(std::span<const std::byte> plane, size_t pitch, size_t column, size_t row) const {
        const size_t bytes = picture_.hasTenBits ? 2 : 1, start = row * pitch + column * bytes;
        if (start + bytes > plane.size()) return 0;
        if (bytes == 1) return std::to_integer<int32_t>(plane[start]);
        uint16_t value;
        std::memcpy(&value, &plane[start], sizeof value);
        return value >> 6;
    }
    Colour ColourAt(const PictureMemory& from, uint32_t x, uint32_t y) const {
        return {Sample(from.luma, from.lumaPitch, x, y), Sample(from.chroma, from.chromaPitch, x, y / 2),
                Sample(from.chroma, from.chromaPitch, x + 1, y / 2)};
    }
    Colour MeanOf(uint32_t x, uint32_t y, uint32_t size) const {
        Colour sums{};
        const uint32_t left = std::min(x, picture_.shownWidth - 2),
                       top = std::min(y, picture_.shownHeight - 2);
        const uint32_t right = std::min(left + size, picture_.shownWidth),
                       bottom = std::min(top + size, picture_.shownHeight);
        const PictureMemory& input = picture_.input;
        int32_t count = 0;
        for (uint32_t row = top / 2; row < bottom / 2; ++row) {
            for (uint32_t column = left / 2; column < right / 2; ++column) {
                for (const uint32_t line : {2 * row, 2 * row + 1}) {
                    sums[0] += Sample(input.luma, input.lumaPitch, 2 * column, line) +
                               Sample(input.luma, input.lumaPitch, 2 * column + 1, line);
                }
                sums[1] += Sample(input.chroma, input.chromaPitch, 2 * column, row);
                sums[2] += Sample(input.chroma, input.chromaPitch, 2 * column + 1, row);
                ++count;
            }
        }
        const auto mean = [](int32_t sum, int32_t samples) { return (sum + samples / 2) / samples; };
        return {mean(sums[0], 4 * count), mean(sums[1], count), mean(sums[2], count)};
    }

    const HevcBlocks& picture_;
    const int depth_;
    CabacEncoder coder_;
    Contexts contexts_;
    const size_t columns_;
    std::vector<Cell> cells_;
    bool hasToldQuantiser_ = false;  // in this block of 64 x 64
};

}  // namespace

void HevcBlocks::Write(BitWriter& out) const { Coder(*this, out).Run(); }

}  // namespace sim
