#include "addressing/swizzled_surface.h"

#include <algorithm>
#include <bit>

namespace mmd {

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
        inBlock ^= change[std::min(std::countr_zero(x + 1), 15)];
    }
}

}  // namespace mmd
