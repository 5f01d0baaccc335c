#include <algorithm>

#include "addressing/tile_mode_addressing.h"
#include "services/bytes.h"

// Metadata of surfaces on engines 6, 8 and 10, with which the GPU compresses and clears them. Each tile of 8
// x 8 pixels has an entry, on the same pipe (memory channel) as the tile. Addresses move on to the next pipe
// after each pipe interleave. An offset "on a pipe" leaves out the other pipes' interleaves.

namespace mmd {
namespace {

// The lowest bits of a tile's column and row.
constexpr uint64_t kTileX0 = CoordBit(Axis::X, 3);
constexpr uint64_t kTileX1 = CoordBit(Axis::X, 4);
constexpr uint64_t kTileY0 = CoordBit(Axis::Y, 3);
constexpr uint64_t kTileY1 = CoordBit(Axis::Y, 4);

/// The order in which engine 10 stores the entries of a group of 4 x 4 tiles.
struct TileOrder {
    uint32_t groupShift = 0;  ///< a group has 2^n entries on each pipe
    /// Coordinate bits that number a tile's entry. If there are more than `groupShift`, neighbouring groups
    /// are numbered together: in configuration 8, two groups of 4 entries share the numbers 0 to 7.
    BitRow tile{};
};

/// The order for a pipe configuration, which decides which tiles share a pipe (TileInfo::pipeConfig).
TileOrder GetTileOrder(uint32_t pipeConfig) {
    switch (pipeConfig) {
        case 1: return {3, {kTileX1 ^ kTileY0, kTileX1 ^ kTileY1, kTileX1}};
        case 5: return {2, {kTileX1 ^ kTileY1, kTileX1}};
        case 6: return {2, {kTileX1 ^ kTileY0, kTileX1}};
        case 7: return {2, {kTileX1 ^ kTileY0, kTileX1 ^ kTileY1}};
        case 8: return {2, {kTileX1 ^ kTileY0, kTileX1 ^ kTileY1, kTileX1}};
        case 9: return {1, {kTileX1}};
        case 10:
        case 12: return {1, {kTileX0}};
        case 11: return {1, {kTileX1 ^ kTileY1, kTileX1}};
        case 13: return {1, {kTileX1 ^ kTileY0, kTileX1}};
        case 14: return {1, {kTileX1 ^ kTileY0, kTileX1 ^ kTileY1}};
        case 15: return {1, {kTileX1 ^ kTileY0, kTileX1 ^ kTileY1, kTileX1}};
        case 17: return {0, {kTileX1 ^ kTileY1, kTileX1}};
        case 18: return {0, {kTileX1 ^ kTileY0, kTileX1}};
        default: return {};  // the GPU has no others; KnowsPipes refuses them
    }
}

/// Whether the small metadata blocks of engine 10 describe 64 x 64 pixels, not 32 x 32.
bool HasLargeEngineBlock(uint32_t pipeConfig) {
    constexpr uint32_t kConfigs = 1 << 8 | 1 << 11 | 1 << 13 | 1 << 14 | 1 << 15 | 1 << 17 | 1 << 18;
    return pipeConfig < 32 && (kConfigs >> pipeConfig & 1);
}

}  // namespace

/// Finds the size of the block that metadata is padded to, then pads the surface and adds up the entries.
AddressingStatus TileModeAddressing::ComputeMetadataLayout(const MetadataRequest& request,
                                                           MetadataLayout& layout) const {
    const uint32_t pipes = GetPipes(request.tileInfo);
    const uint32_t allPipesBytes = pipes * pipeInterleave_;
    const uint64_t slices = std::max(request.numSlices, 1u);
    uint32_t bits = 32;  // of an entry
    if (engine_ == 6) bits = (request.compactDepth ? 32 : 64) << request.doubleDepth;
    if (request.color) bits = 4;

    MetadataLayout result{.bitsPerTile = bits};
    if (!request.engineBlock) {
        // On each pipe, a block has 2 KiB of depth entries, or 128 bytes of colour entries. It begins as a
        // row of tiles for each pipe, and becomes as square as possible.
        uint32_t columns = request.color ? 256 : 16384 / bits;
        uint32_t rows = pipes;
        while (columns > 2 * rows && columns % 2 == 0) {
            columns /= 2;
            rows *= 2;
        }
        result.blockWidth = columns * 8;
        result.blockHeight = rows * 8;
    } else if (engine_ == 10) {
        result.blockWidth = result.blockHeight = HasLargeEngineBlock(request.tileInfo.pipeConfig) ? 64 : 32;
    } else {
        result.blockWidth = 4096 / bits;
        result.blockHeight = pipes * 8;
    }

    Extent extent{.pitch = AlignUp(request.pitch, result.blockWidth),
                  .height = AlignUp(request.height, result.blockHeight),
                  .slices = slices};
    const uint64_t rowBits = extent.pitch / 8 * bits;  // of a row of tiles
    // A slice takes whole pipe interleaves of all pipes. A row of tiles has 8 lines, a byte 8 bits: hence 64.
    if (request.color) {
        extent.height = GrowSide(extent.height, result.blockHeight, rowBits, uint64_t{allPipesBytes} * 64);
    }
    const std::optional<uint64_t> surfaceBytes = GetSurfaceBytes(extent, bits);
    if (request.pitch == 0 || request.height == 0 || !surfaceBytes || request.tileInfo.banks > 16) {
        return AddressingStatus::InvalidParameter;
    }
    result.pitch = static_cast<uint32_t>(extent.pitch);
    result.height = static_cast<uint32_t>(extent.height);
    result.sliceSize = extent.height / 8 * rowBits / 8;

    // Depth metadata takes whole pages, of 2 KiB on each pipe.
    const uint64_t pages = uint64_t{pipes} * 2048;
    result.baseAlign = allPipesBytes;
    if (request.largeAlign) {
        result.baseAlign = engine_ == 6 ? std::max<uint32_t>(allPipesBytes, pages)
                                        : allPipesBytes * std::max(GetBanks(request.tileInfo), 1u);
    }
    if (request.color) {
        result.size = result.sliceSize * slices;
    } else if (engine_ != 6 && options_.metaSizePerSlice) {
        result.sliceSize = AlignUp(result.sliceSize, pages);
        result.size = result.sliceSize * slices;
    } else {
        result.size = AlignUp(result.sliceSize * slices, pages);
        if (engine_ == 6 && request.largeAlign) result.size = AlignUp(result.size, result.baseAlign);
    }
    layout = result;
    return AddressingStatus::Success;
}

/// The offset of a tile's entry on its pipe within the slice, in bits.
uint64_t TileModeAddressing::GetMetadataOffset(const MetadataRequest& request, const MetadataLayout& layout,
                                               uint32_t x, uint32_t y) const {
    const uint32_t pipes = GetPipes(request.tileInfo);
    const uint32_t bits = layout.bitsPerTile;
    const uint64_t blockBits = uint64_t{layout.blockWidth} * layout.blockHeight / 64 * bits / pipes;
    const uint64_t block =
        uint64_t{y / layout.blockHeight} * (layout.pitch / layout.blockWidth) + x / layout.blockWidth;
    const uint32_t innerX = x % layout.blockWidth;
    const uint32_t innerY = y % layout.blockHeight;
    if (engine_ != 10) {
        const uint32_t row = innerY / 8 / pipes;
        const uint64_t offset = block * blockBits + uint64_t{row} * (layout.blockWidth / 8) * bits;
        if (!request.color) return offset + innerX / 8 * bits;
        // Colour entries take 4 bits: a byte's low half is for the block's left half, the high for the right.
        const uint32_t half = layout.blockWidth / 2;
        return offset + innerX % half / 8 * 8 + innerX / half * 4;
    }

    // Engine 10: groups of 4 x 4 tiles follow each other in a block or, if blocks are small, in the surface.
    const TileOrder order = GetTileOrder(request.tileInfo.pipeConfig);
    uint64_t group = uint64_t{innerY / 32} * (layout.blockWidth / 32) + innerX / 32;
    if (request.engineBlock) group = uint64_t{y / 32} * (layout.pitch / 32) + x / 32;
    // Groups that are numbered together begin at the same entry.
    const uint64_t firstEntry = group << order.groupShift >> order.tile.size() << order.tile.size();
    const uint64_t tile = firstEntry + EvaluateRow(order.tile, PackCoord({.x = x, .y = y}));
    return tile * bits + (request.engineBlock ? 0 : block * blockBits);
}

/// Whether there is a rule that chooses the pipe. Without one, several tiles would share an entry.
bool TileModeAddressing::KnowsPipes(const TileInfo& info) const {
    return 1u << GetPipeBits(info, /*plainPipes=*/false).size() == GetPipes(info);
}

AddressingStatus TileModeAddressing::MetadataAddressFromCoord(const MetadataRequest& request,
                                                              const ElementCoord& coord,
                                                              PixelAddress& address) const {
    MetadataLayout layout;
    if (coord.x >= request.pitch || coord.y >= request.height || coord.z >= std::max(request.numSlices, 1u)) {
        return AddressingStatus::InvalidParameter;
    }
    const AddressingStatus status = ComputeMetadataLayout(request, layout);
    if (status != AddressingStatus::Success) return status;
    if (!KnowsPipes(request.tileInfo)) return AddressingStatus::InvalidParameter;
    address = GetMetadataAddress(request, layout, coord);
    return AddressingStatus::Success;
}

/// The address of a tile's entry: its offset on its pipe, with the number of the pipe put in.
PixelAddress TileModeAddressing::GetMetadataAddress(const MetadataRequest& request,
                                                    const MetadataLayout& layout,
                                                    const ElementCoord& coord) const {
    const uint32_t pipes = GetPipes(request.tileInfo);
    const uint64_t pipe = EvaluateRow(GetPipeBits(request.tileInfo, /*plainPipes=*/false), PackCoord(coord));
    const uint64_t offset =
        coord.z * (layout.sliceSize * 8 / pipes) + GetMetadataOffset(request, layout, coord.x, coord.y);
    const uint64_t interleaveBits = uint64_t{pipeInterleave_} * 8;
    const uint64_t bits = (offset / interleaveBits * pipes + pipe) * interleaveBits + offset % interleaveBits;
    return {.byte = bits / 8, .bit = static_cast<uint32_t>(bits % 8)};
}

/// Finds the tile for the entry at `address`: tries the few on different pipes that the address leaves open.
AddressingStatus TileModeAddressing::CoordFromMetadataAddress(const MetadataRequest& request,
                                                              const PixelAddress& address,
                                                              ElementCoord& coord) const {
    MetadataLayout layout;
    const AddressingStatus status = ComputeMetadataLayout(request, layout);
    if (status != AddressingStatus::Success) return status;
    if (!KnowsPipes(request.tileInfo) || address.bit > 7 || address.byte >= layout.size) {
        return AddressingStatus::InvalidParameter;
    }

    const uint32_t pipes = GetPipes(request.tileInfo);
    const uint32_t bits = layout.bitsPerTile;
    const uint64_t interleaveBits = uint64_t{pipeInterleave_} * 8;
    // Take the pipe out of the address, then find block and row.
    const uint64_t entry = (address.byte * 8 + address.bit) / bits * bits;
    const uint64_t offset = entry / interleaveBits / pipes * interleaveBits + entry % interleaveBits;
    const uint64_t sliceBits = layout.sliceSize * 8 / pipes;
    const uint64_t blockBits = uint64_t{layout.blockWidth} * layout.blockHeight / 64 * bits / pipes;
    const uint64_t block = offset % sliceBits / blockBits;
    const uint64_t inBlock = offset % sliceBits % blockBits;
    const uint32_t blocksPerRow = layout.pitch / layout.blockWidth;
    const uint32_t blockX = static_cast<uint32_t>(block % blocksPerRow) * layout.blockWidth;
    const uint32_t blockY = static_cast<uint32_t>(block / blocksPerRow) * layout.blockHeight;

    // Whether the entry belongs to the tile at x, y. If so, that is the answer.
    const auto confirm = [&](uint32_t x, uint32_t y) {
        const ElementCoord tile{.x = x, .y = y, .z = static_cast<uint32_t>(offset / sliceBits)};
        const PixelAddress expected{.byte = entry / 8, .bit = static_cast<uint32_t>(entry % 8)};
        const bool isInside =
            x < request.pitch && y < request.height && tile.z < std::max(request.numSlices, 1u);
        if (!isInside || GetMetadataAddress(request, layout, tile) != expected) return false;
        coord = tile;
        return true;
    };
    // Engines 6 and 8: the address tells the column of tiles, and their row except for the pipe.
    if (engine_ != 10) {
        const uint32_t rowBits = layout.blockWidth / 8 * bits;
        const uint32_t inRow = static_cast<uint32_t>(inBlock % rowBits);
        const uint32_t column =
            request.color ? inRow / 8 + inRow % 8 / 4 * (layout.blockWidth / 16) : inRow / bits;
        const uint32_t row = static_cast<uint32_t>(inBlock / rowBits) * pipes;
        for (uint32_t i = 0; i < pipes; ++i) {
            if (confirm(blockX + column * 8, blockY + (row + i) * 8)) return AddressingStatus::Success;
        }
        return AddressingStatus::InvalidParameter;
    }

    // Engine 10: the address tells the group of 4 x 4 tiles, or the groups that are numbered together.
    const TileOrder order = GetTileOrder(request.tileInfo.pipeConfig);
    const uint64_t index = (request.engineBlock ? offset % sliceBits : inBlock) / bits;
    const uint64_t firstGroup = index >> order.tile.size() << order.tile.size() >> order.groupShift;
    const uint32_t groupsPerRow = (request.engineBlock ? layout.pitch : layout.blockWidth) / 32;
    const uint32_t groups = 1u << (order.tile.size() - order.groupShift);
    for (uint32_t i = 0; i < groups * 16; ++i) {
        const uint64_t group = firstGroup + i / 16;
        const uint32_t x = static_cast<uint32_t>(group % groupsPerRow) * 32 + i % 4 * 8;
        const uint32_t y = static_cast<uint32_t>(group / groupsPerRow) * 32 + i / 4 % 4 * 8;
        const bool found = request.engineBlock ? confirm(x, y) : confirm(blockX + x, blockY + y);
        if (found) return AddressingStatus::Success;
    }
    return AddressingStatus::InvalidParameter;
}

}  // namespace mmd
