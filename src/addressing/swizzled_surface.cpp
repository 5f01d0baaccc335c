#include "addressing/swizzled_surface.h"

#include <algorithm>
#include <bit>

namespace mmd {

/// Whether the GPU can address the surface, and halving its size gives as many mip levels as it has.
bool HasPossibleSize(const SwizzledSurface& surface) {
    constexpr uint32_t kMaxSize = 1u << 31;
    constexpr int kAddressBits = 48;
    const uint32_t depth = surface.kind == ResourceKind::Volume ? surface.slices : 1;
    const auto levels =
        static_cast<uint32_t>(std::bit_width(std::max({surface.width, surface.height, depth})));
    const uint32_t largest = std::max({surface.width, surface.height, surface.slices});
    // Each factor's bit width may count one bit too many, so the limit allows for 4.
    const int sizeBits = std::bit_width(surface.width) + std::bit_width(surface.height) +
                         std::bit_width(surface.slices) +
                         std::bit_width(surface.bitsPerElement / 8 * surface.fragments);
    return surface.width > 0 && surface.height > 0 && largest <= kMaxSize && sizeBits <= kAddressBits + 4 &&
           surface.mipLevels <= levels;
}

/// What a row's elements share: coordinates inside a block go through the pattern, others choose the block.
SwizzledLevelMap::Row SwizzledLevelMap::RowAt(uint32_t y, uint32_t z, uint32_t sample) const {
    return {.offset = offset + (y >> block.y) * rowStride + (z >> block.z) * sliceStride,
            .pattern = patternXor ^ EvaluateRow(pattern, PackCoord({.y = y, .z = z, .sample = sample}))};
}

uint64_t SwizzledLevelMap::Column(uint32_t x) const {
    return (x >> block.x) * columnStride + EvaluateRow(pattern, PackCoord({.x = x}));
}

void SwizzledLevelMap::FillColumns(std::span<uint64_t> columns) const {
    // From a column to the next, one bit turns to 1 and all bits below it to 0.
    std::array<uint64_t, kBitsPerAxis> change{};
    for (uint32_t bit = 0; bit < kBitsPerAxis; ++bit) {
        change[bit] = EvaluateRow(pattern, LowCoordBits(Axis::X, bit + 1));
    }
    uint64_t inBlock = 0;
    for (size_t x = 0; x < columns.size(); ++x) {
        columns[x] = (x >> block.x) * columnStride + inBlock;
        inBlock ^= change[std::min(std::countr_zero(x + 1), 15)];  // x has 16 bits
    }
}

}  // namespace mmd
