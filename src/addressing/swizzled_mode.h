#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "addressing/bit_row.h"

// Engine 13's swizzle modes cut a surface into blocks, and scatter the elements in each (pixels or compressed
// blocks): an offset's bits are XORs of coordinate bits. Thin blocks hold one slice, thick ones several.
//
// Multisampled surfaces store fewer values (fragments) for a pixel than it has samples, or as many.

namespace mmd {

enum class ResourceKind : uint32_t { Line, Plane, Volume };

/// The order of elements inside a swizzle block, with the letter that stands for it in a mode's name.
enum class SwizzleType : uint8_t {
    Depth,     ///< Z: bits of x and y alternate
    Standard,  ///< S: rows of 16 bytes
    Display,   ///< D: as displays read them
    Render,    ///< R: rotated on families 141 and 142, for render targets on 143 and 146
};

/// What a swizzle mode is made of. The 32 modes have the hardware's numbers. 0 is linear. The others come in
/// fours, with the types Z, S, D and R: 1 to 3 have blocks of 256 bytes, 4 to 7 of 4 KiB, 8 to 11 of 64 KiB,
/// 12 to 15 of a variable size. From 16 on, blocks are spread over pipes and banks, parallel parts of memory:
/// 16 to 19 (T) have 64 KiB, 20 to 23 (X) 4 KiB, 24 to 27 (X) 64 KiB, 28 to 31 (X) the variable size.
struct SwizzleMode {
    enum class Block : uint8_t { None, Linear, Bytes256, Bytes4k, Bytes64k, Variable };

    Block block = Block::None;  ///< None: the GPU doesn't have the mode
    SwizzleType type = SwizzleType::Depth;
    bool spread = false;       ///< X and T: further bits are XORed onto those that choose pipe and bank
    bool withinBlock = false;  ///< T: only bits of the block itself, as partially resident surfaces need it

    /// X modes: the position of a block in the surface also changes the pipes and banks of its elements.
    constexpr bool IsSpreadByPosition() const { return spread && !withinBlock; }
};

constexpr uint32_t kSwizzleModeCount = 32;

/// What mode `mode` is made of, whether or not a GPU has it.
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

/// The size of a block in elements: 2^x by 2^y by 2^z.
struct BlockBits {
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t z = 0;

    constexpr uint32_t Width() const { return 1u << x; }
    constexpr uint32_t Height() const { return 1u << y; }
    constexpr uint32_t Depth() const { return 1u << z; }
    /// The coordinate bits that tell the elements of a block apart.
    constexpr uint64_t CoordBits() const {
        return LowCoordBits(Axis::X, x) | LowCoordBits(Axis::Y, y) | LowCoordBits(Axis::Z, z);
    }
};

/// What the lowest 256 bytes of a thin block hold, with elements of 2^elementLog2 bytes.
constexpr BlockBits ThinTile(uint32_t elementLog2) {
    constexpr BlockBits kTiles[] = {{4, 4}, {4, 3}, {3, 3}, {3, 2}, {2, 2}};
    return kTiles[elementLog2];
}

/// What the lowest 256 bytes of a thick block hold.
constexpr BlockBits ThickTile(uint32_t elementLog2) {
    constexpr BlockBits kTiles[] = {{3, 2, 3}, {2, 2, 3}, {2, 2, 2}, {2, 1, 2}, {1, 1, 2}};
    return kTiles[elementLog2];
}

/// The size of a thin block of 2^blockLog2 bytes. More fragments for each pixel leave room for fewer pixels.
constexpr BlockBits ThinBlock(uint32_t blockLog2, uint32_t elementLog2, uint32_t fragmentsLog2) {
    const BlockBits tile = ThinTile(elementLog2);
    const uint32_t grown = blockLog2 - 8;
    // Doublings of the fragments halve width and height by turns, first the one that grew last.
    const uint32_t fromHeight = (fragmentsLog2 + blockLog2 % 2) / 2;
    return {.x = tile.x + grown / 2 - (fragmentsLog2 - fromHeight),
            .y = tile.y + grown - grown / 2 - fromHeight};
}

/// The size of a thick block of 2^blockLog2 bytes, at least 1 KiB. From there on, each doubling of the bytes
/// doubles one side: depth, then height, then width, and so on.
constexpr BlockBits ThickBlock(uint32_t blockLog2, uint32_t elementLog2) {
    constexpr BlockBits kBlocks1k[] = {{4, 3, 3}, {3, 3, 3}, {3, 3, 2}, {3, 2, 2}, {2, 2, 2}};
    const BlockBits block = kBlocks1k[elementLog2];
    const uint32_t doublings = (blockLog2 - 10) / 3;
    const uint32_t rest = (blockLog2 - 10) % 3;
    return {.x = block.x + doublings,
            .y = block.y + doublings + rest / 2,
            .z = block.z + doublings + (rest + 1) / 2};
}

/// The mip tail, a block that all small mip levels of a surface share.
class MipTail {
public:
    constexpr MipTail(BlockBits block, uint32_t blockLog2, uint32_t elementLog2, bool thick)
        : first_(block), tile_(thick ? ThickTile(elementLog2) : ThinTile(elementLog2)), thick_(thick) {
        // The first level takes half the block, as if the block's last doubling were undone. Each doubling
        // takes the next side: depth, height, width of thick blocks, and height, width of thin ones.
        if (thick && blockLog2 % 3 == 2) {  // 128 KiB, 1 MiB
            --first_.z;
        } else if (thick ? blockLog2 % 3 == 0 : blockLog2 % 2 == 1) {  // 4, 256 KiB; thin: 128, 512 KiB
            --first_.y;
        } else {
            --first_.x;
        }
    }

    /// Whether a mip level of this size belongs into the tail.
    constexpr bool Holds(const ElementCoord& size) const {
        return size.x <= first_.Width() && size.y <= first_.Height() && (!thick_ || size.z <= first_.Depth());
    }

    /// A level's padded size, halved for each `tailLevel` (0: the tail's first), but no less than a tile.
    constexpr BlockBits LevelSize(uint32_t tailLevel) const {
        const auto halved = [tailLevel](uint32_t first, uint32_t tile) {
            return std::max(first, tile + tailLevel) - tailLevel;
        };
        return {halved(first_.x, tile_.x), halved(first_.y, tile_.y), halved(first_.z, tile_.z)};
    }

    /// The size of the smallest levels, which take 256 bytes.
    constexpr BlockBits tile() const { return tile_; }

private:
    BlockBits first_;  ///< padded size of the first level in the tail
    BlockBits tile_;
    bool thick_;
};

/// The size of mip level `level`, where level 0 has `size`.
constexpr uint32_t MipSize(uint32_t size, uint32_t level) { return ((size - 1) >> level) + 1; }

/// The logarithm of an element's bytes: 0 for 8 bits and less, 4 for 128.
constexpr uint32_t ElementLog2(uint32_t bits) { return std::bit_width(std::max(bits / 8, 1u)) - 1; }

/// Whether elements of so many bits can lie in swizzle blocks.
constexpr bool IsTileable(uint32_t bits) { return bits >= 8 && bits <= 128 && std::has_single_bit(bits); }

/// The bits of a pixel in a fragment mask, which tells for each sample which of the pixel's fragments it has.
constexpr uint32_t FragmentMaskBits(uint32_t samples, uint32_t fragments) {
    samples = std::max(samples, 1u);
    if (fragments == 0) fragments = samples;
    const uint32_t bits = (std::has_single_bit(fragments) ? Log2(fragments) : 0) + (samples > fragments);
    return std::max(8u, (bits == 3 ? 4 : bits) * samples);
}

}  // namespace mmd
