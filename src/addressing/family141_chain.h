#pragma once

#include "addressing/bit_row.h"

// Families 141 and 142 put a surface's mip levels, or its metadata's, in one area of blocks, the mip chain.

namespace mmd {

/// The axis along which a mip chain grows: the one where level 0 has the most blocks. `size` counts blocks.
constexpr Axis MipChainAxis(const ElementCoord& size, bool thick) {
    if (thick && size.z > size.x && size.z > size.y) return Axis::Z;
    return size.x < size.y ? Axis::Y : Axis::X;
}

/// Moves `position` from a mip level of size `size` to level `next`. Levels 1 and 3 lie below the one before
/// them, or to its right if the chain runs along y. All others follow it along the chain: in x, y or z.
constexpr void MoveToNextLevel(ElementCoord& position, const ElementCoord& size, Axis chain, uint32_t next) {
    const bool aside = next == 1 || next == 3;
    if (chain == Axis::Y ? !aside : aside) {
        position.y += size.y;
    } else if (chain == Axis::Z && !aside) {
        position.z += size.z;
    } else {
        position.x += size.x;
    }
}

}  // namespace mmd
