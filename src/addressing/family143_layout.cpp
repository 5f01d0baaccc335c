#include "addressing/family143_addressing.h"
#include "services/bytes.h"

// Families 143 and 146 pad each mip level to whole swizzle blocks. Small levels share one, the mip tail.

namespace mmd {
namespace {

/// The offset of level `tailLevel` (0: the tail's first) in the mip tail, or nothing if the tail lacks room.
std::optional<uint32_t> TailOffset(uint32_t blockLog2, bool thick, uint32_t tailLevel) {
    if (thick) blockLog2 -= (blockLog2 - 8) / 3;  // levels shrink faster, so fewer fill the block
    // The smallest seven levels begin 256 bytes apart, the others at powers of two from 2 KiB on, the first
    // in the middle of the block. So 64 KiB have twelve: at 32, 16, 8, 4 and 2 KiB, 1536, 1280 and so on.
    const uint32_t places = blockLog2 <= 11 ? (1u << (blockLog2 - 9)) + 1 : blockLog2 - 4;
    if (tailLevel >= places) return std::nullopt;
    const uint32_t place = places - 1 - tailLevel;
    return place > 6 ? 16u << place : place * 256;
}

/// The offset in elements: tiles of 256 bytes in Morton order, y in their number's even bits, x in the odd.
ElementCoord TailOrigin(uint32_t offset, BlockBits tile) {
    ElementCoord origin;
    for (uint32_t bit = 0; bit < 4; ++bit) {
        origin.y |= (offset >> (8 + 2 * bit) & 1) << (bit + tile.y);
        origin.x |= (offset >> (9 + 2 * bit) & 1) << (bit + tile.x);
    }
    return origin;
}

}  // namespace

/// Fills in the sizes of a valid surface and the places of its mip levels. `layout` has its block already.
AddressingStatus Family143Addressing::LayOut(const SwizzledSurface& surface, SwizzledLayout& layout) const {
    const BlockBits block = layout.block;
    const uint32_t blockLog2 = BlockLog2(surface.swizzleMode);
    layout.pitch = AlignUp(surface.width, block.Width());
    // Blocks of 256 bytes. Linear surfaces are laid out like these, and neither has a mip tail.
    if (blockLog2 == 8) {
        LayOutFlat(surface, layout.pitch, layout);
        return AddressingStatus::Success;
    }

    const uint32_t elementLog2 = ElementLog2(surface.bitsPerElement);
    const bool thick = IsThick(surface.kind, surface.swizzleMode);
    const uint64_t blockSize = uint64_t{1} << blockLog2;
    layout.height = AlignUp(surface.height, block.Height());
    if (surface.flags.stereo) layout.height = AlignStereoHeight(surface, layout.height, layout);
    layout.depth = AlignUp(surface.slices, block.Depth());
    layout.baseAlign = static_cast<uint32_t>(blockSize);

    const auto levelDepth = [&](uint32_t level) {
        return surface.kind == ResourceKind::Volume ? MipSize(surface.slices, level) : 1;
    };
    const auto bytesPerSlice = [&](const SwizzledMipLevel& level) {
        return (uint64_t{surface.fragments} << elementLog2) * level.pitch * level.height;
    };
    if (surface.mipLevels == 1) {
        SwizzledMipLevel& level = layout.levels[0];
        level = {.pitch = layout.pitch, .height = layout.height};
        level.depth = AlignUp(levelDepth(0), block.Depth());
        layout.sliceSize = bytesPerSlice(level);
        layout.surfaceSize = layout.depth * layout.sliceSize;
        return AddressingStatus::Success;
    }

    // Levels with blocks of their own, until the first that fits the tail.
    const MipTail tail(block, blockLog2, elementLog2, thick);
    for (uint32_t i = 0; i < surface.mipLevels; ++i) {
        const uint32_t width = MipSize(surface.width, i), height = MipSize(surface.height, i);
        if (tail.Holds({.x = width, .y = height, .z = levelDepth(i)})) {
            layout.firstTailLevel = i;
            break;
        }
        SwizzledMipLevel& level = layout.levels[i];
        level.pitch = AlignUp(width, block.Width());
        level.height = AlignUp(height, block.Height());
        level.depth = AlignUp(levelDepth(i), block.Depth());
        layout.sliceSize += bytesPerSlice(level);
    }

    const uint32_t firstTailLevel = layout.firstTailLevel;
    const bool hasTail = firstTailLevel < surface.mipLevels;
    layout.startsInTail = firstTailLevel == 0;
    if (hasTail) layout.sliceSize += blockSize >> block.z;  // 2^block.z slices share the tail's block
    layout.surfaceSize = layout.depth * layout.sliceSize;

    // In memory the tail comes first and level 0 last. `offset` counts from the start of the slices that
    // share blocks. `levelOffset` is only reported to callers: it is as if each level had all its slices
    // together.
    uint64_t levelOffset = hasTail ? (layout.depth >> block.z) * blockSize : 0;
    uint64_t offset = hasTail ? blockSize : 0;
    for (uint32_t i = firstTailLevel; i-- > 0;) {
        SwizzledMipLevel& level = layout.levels[i];
        level.levelOffset = levelOffset;
        level.offset = offset;
        levelOffset += layout.depth * bytesPerSlice(level);
        offset += bytesPerSlice(level) << block.z;
    }

    // The small levels, in the tail.
    for (uint32_t i = firstTailLevel; i < surface.mipLevels; ++i) {
        const std::optional<uint32_t> tailOffset = TailOffset(blockLog2, thick, i - firstTailLevel);
        if (!tailOffset) return AddressingStatus::InvalidParameter;
        const BlockBits size = tail.LevelSize(i - firstTailLevel);
        layout.levels[i] = {.pitch = size.Width(),
                            .height = size.Height(),
                            .depth = thick ? size.Depth() : levelDepth(i),
                            .levelOffset = *tailOffset,
                            .tailOffset = *tailOffset,
                            .tailOrigin = TailOrigin(*tailOffset, tail.tile())};
    }
    return AddressingStatus::Success;
}

/// Adds the level's position in the mip tail, and the pipe-bank XOR value, which changes the pipe's bits.
AddressingStatus Family143Addressing::PlaceInBlock(const SwizzledSurface& surface,
                                                   const SwizzledMipLevel& level, uint32_t pipeBankXor,
                                                   SwizzledLevelMap& map) const {
    map.patternXor = EvaluateRow(map.pattern, PackCoord(level.tailOrigin));
    if (GetSwizzleMode(surface.swizzleMode).spread) {
        const uint64_t pipe = pipeBankXor & ((1u << config_.pipes) - 1);
        map.patternXor ^= pipe << config_.interleave & ((uint64_t{1} << BlockLog2(surface.swizzleMode)) - 1);
    }
    return AddressingStatus::Success;
}

}  // namespace mmd
