#pragma once

#include "addressing/bit_row.h"

// Surfaces and metadata of families 141 and 142 place their mip levels side by side in the same way.

namespace mmd {

/// The axis along which a chain of mip levels grows: the one where level 0 has the most blocks. `size` counts
/// blocks.
constexpr Axis MipChainAxis(const ElementCoord& size, bool thick) {
    if (thick && size.z > size.x && size.z > size.y) return Axis::Z;
    return size.x < size.y ? Axis::Y : Axis::X;
}

/// Moves from a mip level's place to that of level `next`. Levels 1 and 3 turn aside.
constexpr void MoveToNextLevel(ElementCoord& place, const ElementCoord& size, Axis chain, uint32_t next) {
    const bool aside = next == 1 || next == 3;
    if (chain == Axis::Y ? !aside : aside) {
        place.y += size.y;
    } else if (chain == Axis::Z && !aside) {
        place.z += size.z;
    } else {
        place.x += size.x;
    }
}

}  // namespace mmd
