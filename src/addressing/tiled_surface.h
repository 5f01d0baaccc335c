#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "addressing/bit_row.h"
#include "addressing/tile_mode.h"

// Addresses on engines 6, 8 and 10. Macro tiles spread micro tiles (8 x 8 pixels or compressed blocks) over
// the pipes (channels) and banks of GPU memory; some bits of an address choose the pipe, others the bank.

namespace mmd {

/// A micro tile, or a macro tile spread over pipes and banks. Sides are powers of two, counted in elements.
struct TiledBlock {
    /// The bits of an address that choose the pipe or the bank.
    struct Field {
        uint32_t shift = 0;  ///< first bit; addresses count bits, not bytes
        uint32_t log2 = 0;   ///< number of bits

        uint64_t Place(uint32_t value) const { return uint64_t{value & ((1u << log2) - 1)} << shift; }
        uint32_t Take(uint64_t address) const {
            return static_cast<uint32_t>(address >> shift) & ((1u << log2) - 1);
        }
    };

    /// For each bit of an element's address inside the block, the coordinate bits whose XOR gives it. Micro
    /// tiles that are too large for a bank are split: then the bits from sizeLog2 on are the number of the
    /// split, and each split is stored like another slice.
    BitRow row{};
    uint32_t sizeLog2 = 0;  ///< in bits
    uint32_t widthLog2 = 0;
    uint32_t heightLog2 = 0;
    uint32_t slicesLog2 = 0;
    uint32_t samplesLog2 = 0;
    Field pipe{};
    Field bank{};

    /// The coordinate bits that tell the elements of a block apart.
    uint64_t InnerBits() const;

    /// Whether no two elements of a block share an address.
    bool IsSound() const;
};

/// The address bits inside a micro tile, lowest first: those within an element, then those of its coordinates
/// and sample. `bits` per element are a power of two. Empty if the tile type has no such elements.
BitRow BuildMicroRow(uint32_t bits, TileType type, uint32_t thickness, uint32_t samplesLog2,
                     bool samplesInnermost);

/// The block of a micro-tiled surface, which is one micro tile with the address bits `row`.
TiledBlock BuildMicroBlock(const BitRow& row, uint32_t thickness, uint32_t samplesLog2);

/// Completes a macro tile whose `row` is an offset on one bank of one pipe: inserts the bits that choose pipe
/// and bank, and appends those that number a micro tile's splits. False if the offset is too short.
bool PlaceFields(TiledBlock& block, const BitRow& pipeBits, const BitRow& bankBits,
                 std::span<const uint64_t> splitBits);

/// Puts the splits of a micro tile on different banks. If there are eight banks, those of four splits are
/// XORed with 0, 5, 2 and 7.
void ShiftBanksBySplit(BitRow& bankBits, std::span<const uint64_t> splitBits);

/// Bank and pipe of the first tile. They differ for neighbours, so that these don't wait for the same memory.
struct BankSwizzle {
    uint32_t bank = 0;
    uint32_t pipe = 0;

    bool operator==(const BankSwizzle&) const = default;
};

/// How far the slices of a macro-tiled surface begin on other pipes and banks.
struct SliceShift {
    /// How many pipes after the one before each slice begins, or each group of slices that share tiles. After
    /// the last pipe, the first one of the next bank follows.
    uint32_t step = 0;
    /// Whether pipes also run over into the next bank because of the first slice's own pipe (engine 6).
    bool carries = false;

    /// The swizzle of slice group `sliceGroup`, where the surface's own is `first`.
    BankSwizzle Apply(const BankSwizzle& first, uint32_t sliceGroup, uint32_t pipesLog2) const;
};

/// Finds the addresses of a tiled surface's elements, and the reverse. Addresses count bits.
class TiledSurface {
public:
    /// `pitch` and `height` are whole blocks, in elements.
    TiledSurface(const TiledBlock& block, uint32_t pitch, uint32_t height, const SliceShift& shift = {},
                 const BankSwizzle& swizzle = {});

    uint64_t AddressOf(const ElementCoord& coord) const;

    /// Returns nothing if no element begins there.
    std::optional<ElementCoord> ElementAt(uint64_t address) const;

    /// A whole surface is addressed faster with one table for its columns (FillColumns) and two values for
    /// each row (GetRow): element x lies at byte `base + (columns[x] ^ flip)`.
    struct Row {
        uint64_t base = 0;
        uint32_t flip = 0;
    };

    /// Returns false if a row of blocks takes 4 GiB or more, which the table can't hold.
    bool FillColumns(std::span<uint32_t> columns) const;
    Row GetRow(uint32_t y, uint32_t slice, uint32_t sample) const;

private:
    uint64_t SwizzleBits(uint32_t slice) const;
    uint64_t BlockAddress(const ElementCoord& coord, uint64_t split) const;

    TiledBlock block_;
    SliceShift shift_;
    BankSwizzle swizzle_;
    uint32_t blocksPerRow_;
    uint64_t blocksPerSlice_;
};

}  // namespace mmd
