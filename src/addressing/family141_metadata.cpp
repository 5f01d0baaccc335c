#include <algorithm>

#include "addressing/family141_addressing.h"
#include "services/bytes.h"

// Sizes of the metadata with which families 141 and 142 compress and clear surfaces. Each block describes a
// part of the surface. All mip levels lie side by side; small ones share a block, the mip tail.

namespace mmd {
namespace {

/// How many blocks of 2^blockBits elements cover `size` elements.
uint32_t BlocksAlong(uint32_t size, uint32_t blockBits) { return ((size - 1) >> blockBits) + 1; }

/// The size of a mip level, without padding.
ElementCoord LevelExtent(const SwizzledMetaSurface& surface, uint32_t level) {
    return {.x = MipSize(surface.width, level),
            .y = MipSize(surface.height, level),
            .z = surface.kind == ResourceKind::Volume ? MipSize(surface.slices, level) : surface.slices};
}

/// The elements in 256 bytes of the surface, which one byte of compression metadata describes.
BlockBits CompressedBlock(SwizzleType type, uint32_t elementLog2, bool thick) {
    // Log2 of width, height and depth, for elements of 1 to 16 bytes.
    constexpr BlockBits kStandard[] = {{4, 2, 2}, {3, 2, 2}, {2, 2, 2}, {1, 2, 2}, {0, 2, 2}};
    if (!thick) return ThinTile(elementLog2);
    return type == SwizzleType::Standard ? kStandard[elementLog2] : ThickTile(elementLog2);
}

/// Doubles a block's shortest side, `doublings` times. If width and height are equal, the width grows first,
/// but with several mip levels the height.
BlockBits GrowBlock(BlockBits block, uint32_t doublings, bool thick, bool severalLevels) {
    for (; doublings > 0; --doublings) {
        uint32_t& side = block.x < block.y || (block.x == block.y && !severalLevels) ? block.x : block.y;
        ++(thick && side > block.z ? block.z : side);
    }
    return block;
}

/// Places the levels that share one metadata block, from `first` on. Returns false if they are too many.
bool PlaceTailLevels(const SwizzledMetaSurface& surface, bool thick, uint32_t first,
                     const ElementCoord& position, SwizzledMetaLayout& layout) {
    // Positions of the small levels, relative to the first that is at most 32 wide.
    constexpr ElementCoord kSmallPlaces[] = {{0, 0},   {32, 0}, {0, 32},  {16, 32}, {32, 32},
                                             {48, 32}, {0, 48}, {16, 48}, {32, 48}, {48, 48}};
    // Levels wider than `limit` are followed below and to the right by turns. The others have squares of that
    // size, two in a row. In a block of 1024 x 1024, where `limit` is 256, levels 0 to 5 of the tail lie so:
    //     0 0 0 0
    //     0 0 0 0
    //     1 1 2 3
    //         4 5 (and all smaller ones)
    // `limit` is a quarter of the block's height, but from 64 to 256, or in thick blocks from 32 to 128.
    const uint32_t blockHeight = layout.block.Height() << thick;
    const uint32_t limit = (blockHeight >= 1024 ? 256 : blockHeight >= 512 ? 128 : 64) >> thick;

    ElementCoord origin = position;
    ElementCoord extent{layout.block.Width(), layout.block.Height() / 2, layout.block.Depth()};
    uint32_t small = 0;  // levels placed since the width reached 32
    for (uint32_t i = first; i < surface.mipLevels; ++i) {
        if (small == std::size(kSmallPlaces)) return false;
        SwizzledMetaMipLevel& level = layout.levels[i];
        level = {.inTail = true, .origin = origin, .extent = extent};
        if (extent.x <= 32) {
            level.origin.x += kSmallPlaces[small].x;
            level.origin.y += kSmallPlaces[small].y;
            extent.x = extent.y = small == 0 ? 16 : 8;
            extent.z = std::max(extent.z / 2, 1u);
            ++small;
            continue;
        }
        if (extent.x > limit) {
            const bool right = (i - first) % 2 == 1;
            (right ? origin.x : origin.y) += right ? extent.x : extent.y;
        } else if (extent.x == limit / 2) {
            origin.x -= limit;
            origin.y += limit;
        } else {
            origin.x += limit;
        }
        extent = {extent.x / 2, extent.y / 2, std::max(extent.z / 2, 1u)};
    }
    return true;
}

/// Places the mip levels. Returns the metadata blocks they take in each direction, or nothing without room.
std::optional<ElementCoord> PlaceMipLevels(const SwizzledMetaSurface& surface, bool thick,
                                           SwizzledMetaLayout& layout) {
    const BlockBits& block = layout.block;
    const auto blocksOf = [&block](const ElementCoord& size) {
        return ElementCoord{BlocksAlong(size.x, block.x), BlocksAlong(size.y, block.y),
                            BlocksAlong(size.z, block.z)};
    };
    const auto fitsTail = [&](const ElementCoord& size) {
        return size.x <= block.Width() && size.y <= block.Height() / 2 && (!thick || size.z <= block.Depth());
    };
    const ElementCoord first = LevelExtent(surface, 0);
    ElementCoord total = blocksOf(first);
    if (surface.mipLevels == 1) {
        layout.levels[0].extent = {total.x << block.x, total.y << block.y, total.z << block.z};
        return total;
    }

    // Level 1 lies below level 0 (beside it with the chain along y), and needs half as many blocks there, but
    // two if level 3 has its place below level 2. The surface's own chain has another rule.
    const Axis chain = MipChainAxis(total, thick);
    if (!fitsTail(first)) {
        uint32_t& grown = chain == Axis::Y ? total.x : total.y;
        const uint32_t along = chain == Axis::X ? total.x : chain == Axis::Y ? total.y : total.z;
        const bool needsTwo = grown < 3 && along > (chain == Axis::Y ? 2u : 4u) && surface.mipLevels >= 4;
        grown += needsTwo ? 2 : (grown + 1) / 2;
    }
    ElementCoord position;
    for (uint32_t i = 0; i < surface.mipLevels; ++i) {
        const ElementCoord size = LevelExtent(surface, i);
        if (fitsTail(size)) {
            if (!PlaceTailLevels(surface, thick, i, position, layout)) return std::nullopt;
            break;
        }
        const ElementCoord blocks = blocksOf(size);
        const ElementCoord extent{blocks.x << block.x, blocks.y << block.y, blocks.z << block.z};
        layout.levels[i] = {.origin = position, .extent = extent};
        MoveToNextLevel(position, extent, chain, i + 1);
    }
    return total;
}

}  // namespace

bool Family141Addressing::HasThickMetadata(MetadataKind kind, const SwizzledMetaSurface& surface) const {
    return kind == MetadataKind::Compression && IsThick(surface.kind, surface.swizzleMode);
}

/// How many address bits choose the pipe of an entry, at most 5. None if metadata ignores pipes.
uint32_t Family141Addressing::MetaPipeBits(const SwizzledMetaSurface& surface) const {
    if (!surface.pipeAligned) return 0;
    const uint32_t bits = std::min(config_.pipes + config_.engines, 5u);
    const bool spread = Mode(surface.swizzleMode).spread;
    return spread ? std::min(bits, BlockLog2(surface.swizzleMode) - config_.interleave) : bits;
}

/// Finds the size of a surface's metadata: first what one block describes, then how many blocks there are.
AddressingStatus Family141Addressing::LayOutMetadata(MetadataKind kind, const SwizzledMetaSurface& surface,
                                                     SwizzledMetaLayout& layout) const {
    const SwizzleMode mode = Mode(surface.swizzleMode);
    const uint32_t backends = config_.engines + config_.backendsPerEngine;
    const uint32_t pipeBits = MetaPipeBits(surface);
    const uint32_t spanLog2 = pipeBits + (surface.backendAligned ? backends : 0);
    const uint64_t interleave = uint64_t{1} << config_.interleave;
    uint64_t alignment = interleave << spanLog2;

    // Linear surfaces have a byte for every 256 bytes.
    if (kind == MetadataKind::Compression && (mode.block == SwizzleMode::Block::Linear || surface.linear)) {
        layout.baseAlign = interleave << (surface.linear ? 0 : pipeBits);
        layout.totalSize = AlignUp((surface.dataSize >> 8) + (surface.dataSize % 256 != 0), layout.baseAlign);
        return AddressingStatus::Success;
    }

    const bool thick = HasThickMetadata(kind, surface);
    uint64_t blockSize = 0;  // bytes of metadata, for one fragment
    uint64_t totalAlignment = alignment;
    uint32_t fragments = 1;
    if (kind == MetadataKind::Compression) {
        const uint32_t size = CompressionBlockSize(surface, thick, spanLog2 != 0);
        layout.compressed = CompressedBlock(mode.type, ElementLog2(surface.bitsPerElement), thick);
        layout.block = GrowBlock(layout.compressed, Log2(size), thick, surface.mipLevels > 1);
        blockSize = size;
        fragments = surface.fragments;
        if (Log2(fragments) > config_.maxCompressedFragments) {
            alignment <<= Log2(fragments) - config_.maxCompressedFragments;
        }
        totalAlignment = alignment;
    } else {
        // Depth and mask metadata has an entry for each tile of 8 x 8 pixels, of 4 bytes or 4 bits. A block
        // has at least 4 KiB, which 2^10 or 2^13 entries fill, and has to reach over all render back ends.
        const bool isDepth = kind == MetadataKind::Depth;
        const uint32_t tiles =
            std::max(10 + (spanLog2 != 0 ? backends : 0), isDepth ? 10u : 13u);  // 2^n in a block
        const uint32_t across = surface.mipLevels == 1 ? (tiles + 1) / 2 : tiles / 2;
        layout.block = {3 + across, 3 + tiles - across};
        layout.compressed = {3, 3};
        blockSize = isDepth ? uint64_t{4} << tiles : uint64_t{1} << (tiles - 1);
        if (isDepth && !mode.spread && pipeBits >= 2) {  // half a block for each pipe
            totalAlignment = std::max(alignment, uint64_t{2} << (pipeBits + tiles));
        }
    }

    const std::optional<ElementCoord> blocks = PlaceMipLevels(surface, thick, layout);
    if (!blocks) return AddressingStatus::InvalidParameter;
    layout.pitch = blocks->x << layout.block.x;
    layout.height = blocks->y << layout.block.y;
    layout.depth = blocks->z << layout.block.z;
    layout.blocksPerSlice = uint64_t{blocks->x} * blocks->y;
    layout.sliceSize =
        layout.blocksPerSlice * blockSize * std::min(fragments, 1u << config_.maxCompressedFragments);
    layout.totalSize = AlignUp(layout.blocksPerSlice * blocks->z * blockSize * fragments, totalAlignment);
    layout.baseAlign = std::max({alignment, blockSize, uint64_t{1} << BlockLog2(surface.swizzleMode)});
    return AddressingStatus::Success;
}

/// Bytes of compression metadata in a block, for one fragment. With `spans`, it reaches over all pipes and
/// back ends: then it has 1 KiB (thick: 256 KiB) or more for each back end, but describes 2^27 elements at
/// most.
uint32_t Family141Addressing::CompressionBlockSize(const SwizzledMetaSurface& surface, bool thick,
                                                   bool spans) const {
    const uint32_t size = (thick ? 65536 : 4096) / surface.fragments;
    if (!spans) return size;
    const uint32_t backends = config_.engines + config_.backendsPerEngine;
    const uint32_t forBackends = (thick ? 262144u : 1024u) << backends;
    return std::min(std::max(size, forBackends), surface.bitsPerElement * 65536);
}

/// Refuses metadata whose entries have no known addresses, such as that of mip levels. For compression
/// metadata, callers expect UnsupportedMipCount also if it is linear or `firstAxis` is unknown.
AddressingStatus Family141Addressing::CheckMetaAddress(MetadataKind kind, const SwizzledMetaSurface& surface,
                                                       uint32_t firstAxis) const {
    const bool single = surface.mipLevels == 1;
    if (kind == MetadataKind::Compression) {
        if (!single || surface.linear || firstAxis > 1) return AddressingStatus::UnsupportedMipCount;
        // Linear surfaces have compression metadata, but no blocks by which its entries could be found.
        const bool tiled = Mode(surface.swizzleMode).block > SwizzleMode::Block::Linear;
        return tiled ? AddressingStatus::Success : AddressingStatus::InvalidParameter;
    }
    bool valid = !surface.linear;
    if (kind == MetadataKind::Depth) {
        if (!single) return AddressingStatus::UnsupportedMipCount;
        valid = valid && IsTileable(surface.bitsPerElement);
    }
    return valid ? AddressingStatus::Success : AddressingStatus::InvalidParameter;
}

}  // namespace mmd
