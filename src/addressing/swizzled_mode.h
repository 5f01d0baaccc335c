#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "addressing/bit_row.h"

namespace mmd {

enum class ResourceKind : uint32_t { Line, Plane, Volume };

/// The order of elements inside a swizzle block.
enum class SwizzleType : uint8_t {
    Depth,     ///< Z: x and y take turns
    Standard,  ///< S: rows of 16 bytes
    Display,   ///< D: as displays read them
    Render,    ///< R: rotated on families 141 and 142, for render targets on 143 and 146
};

/// What a swizzle mode is made of. There are 32 modes, numbered as the hardware numbers them.
struct SwizzleMode {
    enum class Block : uint8_t { None, Linear, Bytes256, Bytes4k, Bytes64k, Variable };

    Block block = Block::None;  ///< None: the GPU doesn't have the mode
    SwizzleType type = SwizzleType::Depth;
    bool spread = false;       ///< X and T: blocks take turns over pipes and banks by XOR
    bool withinBlock = false;  ///< T: only by bits of the block itself, as partial residency needs it

    constexpr bool IsSpreadByPosition() const { return spread && !withinBlock; }
};

constexpr uint32_t kSwizzleModeCount = 32;

constexpr SwizzleMode GetSwizzleMode(uint32_t mode) {
    using enum SwizzleMode::Block;
    constexpr SwizzleMode::Block kBlocks[] = {Bytes256, Bytes4k, Bytes64k, Variable,
                                              Bytes64k, Bytes4k, Bytes64k, Variable};
    if (mode == 0) return {.block = Linear};
    if (mode >= kSwizzleModeCount) return {};
    return {.block = kBlocks[mode / 4],
            .type = static_cast<SwizzleType>(mode % 4),
            .spread = mode >= 16,
            .withinBlock = mode >= 16 && mode < 20};
}

/// The size of a block as numbers of coordinate bits.
struct BlockBits {
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t z = 0;

    constexpr uint32_t Width() const { return 1u << x; }
    constexpr uint32_t Height() const { return 1u << y; }
    constexpr uint32_t Depth() const { return 1u << z; }
    constexpr uint64_t CoordBits() const {
        return LowCoordBits(Axis::X, x) | LowCoordBits(Axis::Y, y) | LowCoordBits(Axis::Z, z);
    }
};

/// The 256 bytes at the bottom of thin blocks, for elements of 2^elementLog2 bytes.
constexpr BlockBits ThinTile(uint32_t elementLog2) {
    constexpr BlockBits kTiles[] = {{4, 4}, {4, 3}, {3, 3}, {3, 2}, {2, 2}};
    return kTiles[elementLog2];
}

/// The same for thick blocks.
constexpr BlockBits ThickTile(uint32_t elementLog2) {
    constexpr BlockBits kTiles[] = {{3, 2, 3}, {2, 2, 3}, {2, 2, 2}, {2, 1, 2}, {1, 1, 2}};
    return kTiles[elementLog2];
}

/// A block of 2^blockLog2 bytes that is one slice deep. With several fragments it holds fewer pixels.
constexpr BlockBits ThinBlock(uint32_t blockLog2, uint32_t elementLog2, uint32_t fragmentsLog2) {
    const BlockBits tile = ThinTile(elementLog2);
    const uint32_t grown = blockLog2 - 8;
    const uint32_t fromHeight = (fragmentsLog2 + blockLog2 % 2) / 2;
    return {.x = tile.x + grown / 2 - (fragmentsLog2 - fromHeight),
            .y = tile.y + grown - grown / 2 - fromHeight};
}

/// A block of 2^blockLog2 bytes, at least 1 KiB, that reaches over several slices.
constexpr BlockBits ThickBlock(uint32_t blockLog2, uint32_t elementLog2) {
    constexpr BlockBits kBlocks1k[] = {{4, 3, 3}, {3, 3, 3}, {3, 3, 2}, {3, 2, 2}, {2, 2, 2}};
    const BlockBits block = kBlocks1k[elementLog2];
    const uint32_t turns = (blockLog2 - 10) / 3;
    const uint32_t rest = (blockLog2 - 10) % 3;
    return {.x = block.x + turns, .y = block.y + turns + rest / 2, .z = block.z + turns + (rest + 1) / 2};
}

/// The block that the small mip levels of a surface share.
class MipTail {
public:
    constexpr MipTail(BlockBits block, uint32_t blockLog2, uint32_t elementLog2, bool thick)
        : first_(block), tile_(thick ? ThickTile(elementLog2) : ThinTile(elementLog2)), thick_(thick) {
        // The first level takes half the block, cut across the axis that grew last.
        const uint32_t last = thick ? blockLog2 % 3 : 1 - blockLog2 % 2;
        uint32_t& axis = last == 1 ? first_.x : last == 0 ? first_.y : first_.z;
        --axis;
    }

    /// Whether a level of this size lies in the tail.
    constexpr bool Holds(const ElementCoord& size) const {
        return size.x <= first_.Width() && size.y <= first_.Height() && (!thick_ || size.z <= first_.Depth());
    }

    /// The padded size of a level, counted from the first in the tail.
    constexpr BlockBits LevelSize(uint32_t tailLevel) const {
        const auto halved = [tailLevel](uint32_t first, uint32_t tile) {
            return std::max(first, tile + tailLevel) - tailLevel;
        };
        return {halved(first_.x, tile_.x), halved(first_.y, tile_.y), halved(first_.z, tile_.z)};
    }

    /// The smallest size of a level.
    constexpr BlockBits tile() const { return tile_; }

private:
    BlockBits first_;
    BlockBits tile_;
    bool thick_;
};

/// A size of level 0 as a mip level has it.
constexpr uint32_t MipSize(uint32_t size, uint32_t level) { return ((size - 1) >> level) + 1; }

/// The index of an element size: 0 for 8 bits and less, 4 for 128.
constexpr uint32_t ElementLog2(uint32_t bits) { return std::bit_width(std::max(bits / 8, 1u)) - 1; }

/// Only these elements lie in swizzle blocks.
constexpr bool IsTileable(uint32_t bits) { return bits >= 8 && bits <= 128 && std::has_single_bit(bits); }

/// The bits that a fragment mask keeps for each pixel.
constexpr uint32_t FragmentMaskBits(uint32_t samples, uint32_t fragments) {
    samples = std::max(samples, 1u);
    if (fragments == 0) fragments = samples;
    const uint32_t bits = (std::has_single_bit(fragments) ? Log2(fragments) : 0) + (samples > fragments);
    return std::max(8u, (bits == 3 ? 4 : bits) * samples);
}

}  // namespace mmd
