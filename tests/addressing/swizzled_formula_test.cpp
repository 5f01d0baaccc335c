#include <algorithm>
#include <gtest/gtest.h>
#include <initializer_list>
#include <random>

#include "addressing/bit_row.h"
#include "addressing/swizzled_fixture.h"

// An independent check of the patterns for families 141 and 142: calculates the same offsets by arithmetic on
// whole coordinates, without tables of single address bits.

namespace mmd::swizzled_formula_test {
namespace {

// These GPUs cut surfaces into blocks, and a swizzle mode says how the elements of a block are scattered:
// each bit of an element's offset is the XOR of some bits of its coordinates. Blocks may also be spread over
// the parallel parts of GPU memory, its pipes (channels) and their banks. A GPU's `config` has the number of
// each, as base-2 logarithms.

/// Interleaves the bits of the values, the first value's lowest bit first.
uint64_t Interleave(std::initializer_list<uint64_t> values) {
    uint64_t result = 0;
    uint32_t to = 0;
    for (uint32_t bit = 0; bit < 16; ++bit) {
        for (const uint64_t value : values) result |= (value >> bit & 1) << to++;
    }
    return result;
}

/// The lowest `count` bits in reverse order.
uint64_t Reverse(uint64_t value, uint32_t count) {
    uint64_t result = 0;
    for (uint32_t bit = 0; bit < count; ++bit) result |= (value >> bit & 1) << (count - 1 - bit);
    return result;
}

/// Every second bit, starting with the lowest.
uint64_t Compact(uint64_t value) {
    uint64_t result = 0;
    for (uint32_t bit = 0; bit < 32; ++bit) result |= (value >> (2 * bit) & 1) << bit;
    return result;
}

/// XORs the lowest `count` bits with the reversed bits above them. These choose pipes or banks, so that
/// neighbours are spread over them. In thick blocks, the bits above take turns: every second one is reversed
/// by itself.
uint64_t Fold(uint64_t value, uint32_t count, bool thick) {
    const uint64_t above = value >> count;
    if (!thick) return value ^ Reverse(above, count);
    return value ^ Reverse(Compact(above), count) ^ Reverse(Compact(above >> 1), count);
}

/// The offset of an element in the 256 bytes of a thin tile.
uint64_t ThinTileOffset(SwizzleType type, uint32_t elementLog2, uint64_t x, uint64_t y) {
    const uint64_t xBytes = x << elementLog2;
    if (type == SwizzleType::Standard) {
        // 16 bytes of four rows come first, then as many more columns and rows as fill 256 bytes.
        const uint64_t low = (xBytes & 15) | (y & 3) << 4;
        if (elementLog2 >= 3) return low | (xBytes >> 4 & 3) << 6;
        return low | (y >> 2 & 1) << 6 | (elementLog2 == 0 ? y >> 3 & 1 : xBytes >> 4 & 1) << 7;
    }
    if (elementLog2 == 4) return Interleave({x & 3, y & 3}) << 4;
    // x0 x1 x2 y1 y2 x3 y3, starting after the bits of the element size, with y0 inserted at bit 4.
    const uint64_t others = (x & 7) | (y >> 1 & 3) << 3 | (x >> 3 & 1) << 5 | (y >> 3 & 1) << 6;
    const uint64_t spread = others << elementLog2;
    return ((spread & 15) | (y & 1) << 4 | (spread & ~uint64_t{15}) << 1) & 255;
}

/// The offset of an element in blocks of one slice, before it is spread over pipes and banks.
uint64_t ThinOffset(SwizzleMode mode, uint32_t blockLog2, uint32_t elementLog2, uint32_t fragmentsLog2,
                    const ElementCoord& at) {
    if (mode.type == SwizzleType::Depth) {
        // x and y take turns. For some element sizes, x comes first only in the lowest bits, and y above.
        uint64_t value = Interleave({at.x, at.y});
        if (elementLog2 % 2 == 0) {
            const uint32_t low = (6 - elementLog2) / 2;
            const uint32_t mask = (1u << low) - 1;
            value = Interleave({at.x & mask, at.y & mask}) | Interleave({at.y >> low, at.x >> low})
                                                                 << (2 * low);
        }
        return (value << fragmentsLog2 | at.sample) << elementLog2;
    }
    const BlockBits tile = ThinTile(elementLog2);
    const uint64_t value = ThinTileOffset(mode.type, elementLog2, at.x, at.y) |
                           Interleave({at.y >> tile.y, at.x >> tile.x}) << 8;
    const uint32_t sampleStart = blockLog2 - fragmentsLog2;
    const uint64_t sample = uint64_t{at.sample} << sampleStart;
    if (mode.IsSpreadByPosition()) return value ^ sample;
    return (value & ((uint64_t{1} << sampleStart) - 1)) | sample;
}

/// The offset of an element in blocks of several slices, before it is spread over pipes and banks.
uint64_t ThickOffset(uint32_t elementLog2, const ElementCoord& at) {
    const uint64_t xBytes = uint64_t{at.x} << elementLog2;
    // A tile of 1 KiB has 16 bytes of four rows and four slices, and then two more bits, which depend on the
    // element size.
    const uint64_t tops[] = {(at.z >> 2 & 1) | (at.y >> 2 & 1) << 1, (at.z >> 2 & 1) | (at.y >> 2 & 1) << 1,
                             (at.y >> 2 & 1) | (at.x >> 2 & 1) << 1, at.x >> 1 & 3, at.x & 3};
    const BlockBits tile = ThickBlock(10, elementLog2);
    return (xBytes & 15) | (at.y & 3) << 4 | (at.z & 3) << 6 | tops[elementLog2] << 8 |
           Interleave({at.z >> tile.z, at.y >> tile.y, at.x >> tile.x}) << 10;
}

/// The final offset of an element in its block.
uint64_t BlockOffset(const SwizzledGpu& gpu, SwizzleMode mode, uint32_t blockLog2, bool thick,
                     uint32_t elementLog2, uint32_t fragmentsLog2, const ElementCoord& at) {
    const uint64_t inBlock = (uint64_t{1} << blockLog2) - 1;
    uint64_t offset =
        thick ? ThickOffset(elementLog2, at) : ThinOffset(mode, blockLog2, elementLog2, fragmentsLog2, at);
    if (!mode.spread) return offset & inBlock;
    if (mode.withinBlock) offset &= inBlock;

    // Above the interleave, the first bits choose the pipe, and the next ones the bank. Both are XORed with
    // the bits above them, and in X modes with the slice's number.
    const SwizzleConfig& config = gpu.config;
    const uint32_t start = config.interleave;
    const uint32_t pipe = std::min(blockLog2 - start, config.pipes + config.engines);
    const uint32_t bank = std::min(blockLog2 - start - pipe, config.banks);
    const uint64_t folded = Fold(offset >> start, pipe, thick);
    offset = (offset & ((1u << start) - 1)) | (folded & ((1u << pipe) - 1)) << start |
             Fold(folded >> pipe, bank, thick) << (start + pipe);
    if (!mode.withinBlock && !thick && fragmentsLog2 == 0) {
        offset ^= Reverse(at.z, pipe) << start | Reverse(at.z >> pipe, bank) << (start + pipe);
    }
    return offset & inBlock;
}

TEST(SwizzlePatterns, GiveTheSameOffsetsAsAnIndependentFormula) {
    std::mt19937 random(3);
    const auto below = [&random](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
    for (int round = 0; round < 100; ++round) {
        const SwizzledGpu gpu{
            .family = 141,
            .config = {.pipes = below(6), .interleave = 8 + below(4), .banks = below(5), .engines = below(4)},
            .varBlockLog2 = 17 + below(4)};
        SCOPED_TRACE(Describe(gpu));
        const auto library = CreateSwizzled(gpu);
        for (int i = 0; i < 2000; ++i) {
            const uint32_t swizzleMode = 1 + below(31), elementLog2 = below(5);
            const ResourceKind kind = below(2) ? ResourceKind::Plane : ResourceKind::Volume;
            // Modes 1 to 3, with blocks of 256 bytes, have one fragment.
            const uint32_t fragmentsLog2 = kind == ResourceKind::Plane && swizzleMode > 3 ? below(4) : 0;
            SwizzleMode mode = GetSwizzleMode(swizzleMode);
            const bool thick = library->IsThick(kind, swizzleMode);
            const BitRow row = library->FindPatternRow(kind, swizzleMode, elementLog2, 1u << fragmentsLog2);
            // The formula lacks rotated modes, and depth in thick blocks.
            if (row.size() == 0 || mode.type == SwizzleType::Render) continue;
            if (thick && mode.type == SwizzleType::Depth) continue;
            if (kind == ResourceKind::Volume) mode.type = SwizzleType::Standard;

            const ElementCoord at{below(2000), below(2000), below(500), below(1u << fragmentsLog2)};
            ASSERT_EQ(EvaluateRow(row, PackCoord(at)),
                      BlockOffset(gpu, mode, static_cast<uint32_t>(row.size()), thick, elementLog2,
                                  fragmentsLog2, at))
                << "mode " << swizzleMode << ", kind " << static_cast<int>(kind) << ", element size 2^"
                << elementLog2 << ", fragments 2^" << fragmentsLog2;
        }
    }
}

}  // namespace
}  // namespace mmd::swizzled_formula_test
