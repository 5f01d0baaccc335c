#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "addressing/bit_row.h"
#include "addressing/tile_mode.h"

namespace mmd {

/// How a surface is cut into equal blocks - micro tiles, or macro tiles spread over pipes and banks - and how
/// a block scatters its elements. Widths and heights are powers of two, counted in elements.
struct TiledBlock {
    /// A field of the address that picks the pipe or the bank.
    struct Field {
        uint32_t shift = 0;  ///< in address bits that count bits, not bytes
        uint32_t log2 = 0;

        uint64_t Place(uint32_t value) const { return uint64_t{value & ((1u << log2) - 1)} << shift; }
        uint32_t Take(uint64_t address) const {
            return static_cast<uint32_t>(address >> shift) & ((1u << log2) - 1);
        }
    };

    /// Bit address inside the block. When micro tiles are split, the bits from sizeLog2 up number the split,
    /// and each split of a slice is stored like a slice of its own.
    BitRow row{};
    uint32_t sizeLog2 = 0;  ///< in bits
    uint32_t widthLog2 = 0;
    uint32_t heightLog2 = 0;
    uint32_t slicesLog2 = 0;
    uint32_t samplesLog2 = 0;
    Field pipe{};
    Field bank{};

    /// The coordinate bits that choose an element inside the block.
    uint64_t InnerBits() const;

    /// Whether all elements of a block have addresses of their own.
    bool IsSound() const;
};

/// The memory bits of one micro tile of 8 x 8 elements, lowest first: the element's own bits, then its place.
/// `bits` and the samples are powers of two. Empty when the tile type has no order for such elements.
BitRow BuildMicroRow(uint32_t bits, TileType type, uint32_t thickness, uint32_t samplesLog2,
                     bool samplesInnermost);

/// A micro-tiled surface's block.
TiledBlock BuildMicroBlock(const BitRow& row, uint32_t thickness, uint32_t samplesLog2);

/// Completes a macro tile whose `row` still holds the offset on one bank of one pipe: makes room for the
/// fields that choose pipe and bank, and appends the bits of micro tiles that are stored in splits. False
/// when the offset is too small for the fields to start where they should.
bool PlaceFields(TiledBlock& block, const BitRow& pipeBits, const BitRow& bankBits,
                 std::span<const uint64_t> splitBits);

/// Lets each split of a micro tile start banks / 2 + 1 banks after the one before.
void TurnBanksBySplit(BitRow& bankBits, std::span<const uint64_t> splitBits);

/// Which bank and pipe hold a surface's first tile. Shifts surfaces and slices against each other, so that
/// neighbours don't wait for the same memory.
struct BankSwizzle {
    uint32_t bank = 0;
    uint32_t pipe = 0;

    bool operator==(const BankSwizzle&) const = default;
};

/// How a macro-tiled surface shifts its slices against each other.
struct SliceShift {
    uint32_t step = 0;     ///< pipes for each group of slices that share tiles; all pipes make a bank
    bool carries = false;  ///< whether going beyond the last pipe leads on to the next bank

    BankSwizzle Apply(const BankSwizzle& first, uint32_t sliceGroup, uint32_t pipesLog2) const;
};

/// Says where each element of a tiled surface lies. Addresses count bits.
class TiledSurface {
public:
    /// Pitch and height are whole blocks.
    TiledSurface(const TiledBlock& block, uint32_t pitch, uint32_t height, const SliceShift& shift = {},
                 const BankSwizzle& swizzle = {});

    uint64_t AddressOf(const ElementCoord& coord) const;

    /// Nothing when no element lies there.
    std::optional<ElementCoord> ElementAt(uint64_t address) const;

    // A whole surface is addressed by one small table for its columns and two values for each row. The
    // address of element x in a row is row.base + (columns[x] ^ row.flip), here in bytes.

    struct Row {
        uint64_t base = 0;
        uint32_t flip = 0;
    };

    /// False when a row of blocks takes 4 GiB or more, which the table can't count.
    bool FillColumns(std::span<uint32_t> columns) const;
    Row GetRow(uint32_t y, uint32_t slice, uint32_t sample) const;

private:
    uint64_t FieldFlip(uint32_t slice) const;
    uint64_t BlockAddress(const ElementCoord& coord, uint64_t split) const;

    TiledBlock block_;
    SliceShift shift_;
    BankSwizzle swizzle_;
    uint32_t blocksPerRow_;
    uint64_t blocksPerSlice_;
};

}  // namespace mmd
