#include "addressing/tiled_surface.h"

#include <algorithm>
#include <array>
#include <bit>

// Micro tiles have 8 x 8 elements; macro tiles spread them over memory's pipes (channels) and banks. An
// address has the block's number and, below it, XORs of coordinate bits (BitRow). Addresses count bits.

namespace mmd {
namespace {

constexpr uint32_t kTileLog2 = 3;  // micro tiles are 8 x 8 elements

using coord_bit::X;
using coord_bit::Y;
constexpr uint64_t Z(uint32_t bit) { return CoordBit(Axis::Z, bit); }

/// The coordinate bits that feed the six address bits of an element in a micro tile, lowest first.
using MicroTileOrder = std::array<uint64_t, 6>;

/// One row each for elements of 8, 16, 32, 64 and 128 bits. The last can't be rotated.
constexpr MicroTileOrder kDisplayOrder[] = {
    {X(0), X(1), X(2), Y(1), Y(0), Y(2)}, {X(0), X(1), X(2), Y(0), Y(1), Y(2)},
    {X(0), X(1), Y(0), X(2), Y(1), Y(2)}, {X(0), Y(0), X(1), X(2), Y(1), Y(2)},
    {Y(0), X(0), X(1), X(2), Y(1), Y(2)},
};
constexpr MicroTileOrder kRotatedOrder[] = {
    {Y(0), Y(1), Y(2), X(1), X(0), X(2)},
    {Y(0), Y(1), Y(2), X(0), X(1), X(2)},
    {Y(0), Y(1), X(0), Y(2), X(1), X(2)},
    {Y(0), X(0), Y(1), X(1), X(2), Y(2)},
};
/// x and y bits by turns, for all sizes.
constexpr MicroTileOrder kPlainOrder = {X(0), Y(0), X(1), Y(1), X(2), Y(2)};

/// The eight address bits of an element in a tile of four slices.
constexpr std::array<uint64_t, 8> kThickOrder[] = {
    {X(0), Y(0), X(1), Y(1), Z(0), Z(1), X(2), Y(2)},  // 8 and 16 bits
    {X(0), Y(0), X(1), Z(0), Y(1), Z(1), X(2), Y(2)},  // 32 bits
    {X(0), Y(0), Z(0), X(1), Y(1), Z(1), X(2), Y(2)},  // 64 and 128 bits
};

/// The coordinate bit for each address bit in a micro tile. Empty if the tile type has no such elements.
BitRow ElementOrder(uint32_t bits, TileType type, uint32_t thickness) {
    const uint32_t index = std::countr_zero(std::max(bits / 8, 1u));  // 0 to 4 for 8 to 128 bits
    BitRow order;
    switch (type) {
        case TileType::Thick:
            if (thickness == 1) {
                order = BitRow(kPlainOrder);
            } else {
                order = BitRow(kThickOrder[index < 2 ? 0 : index == 2 ? 1 : 2]);
            }
            break;
        case TileType::Display: order = BitRow(kDisplayOrder[index]); break;
        case TileType::Rotated:
            if (index >= std::size(kRotatedOrder)) return {};
            order = BitRow(kRotatedOrder[index]);
            break;
        case TileType::Thin:
        case TileType::Depth: order = BitRow(kPlainOrder); break;
        default: return {};
    }
    // Other types put the slices of a thick tile after each other.
    if (thickness > 1 && type != TileType::Thick) {
        order.Append(Z(0));
        order.Append(Z(1));
    }
    if (thickness == 8) order.Append(Z(2));
    return order;
}

}  // namespace

uint64_t TiledBlock::InnerBits() const {
    return LowCoordBits(Axis::X, widthLog2) | LowCoordBits(Axis::Y, heightLog2) |
           LowCoordBits(Axis::Z, slicesLog2) | LowCoordBits(Axis::Sample, samplesLog2);
}

bool TiledBlock::IsSound() const {
    const uint64_t inner = InnerBits();
    return RowRank(row, inner) == static_cast<uint32_t>(std::popcount(inner));
}

/// Puts together a micro tile's address bits: those in an element, and those of its position and samples.
BitRow BuildMicroRow(uint32_t bits, TileType type, uint32_t thickness, uint32_t samplesLog2,
                     bool samplesInnermost) {
    const BitRow order = ElementOrder(bits, type, thickness);
    if (order.size() == 0) return {};
    BitRow row;
    // No coordinate feeds the address bits within an element.
    for (uint32_t bit = 1; bit < bits; bit *= 2) row.Append(0);
    const auto appendSamples = [&] {
        for (uint32_t i = 0; i < samplesLog2; ++i) row.Append(CoordBit(Axis::Sample, i));
    };
    if (samplesInnermost) appendSamples();
    for (const uint64_t set : order) row.Append(set);
    if (!samplesInnermost) appendSamples();
    return row;
}

TiledBlock BuildMicroBlock(const BitRow& row, uint32_t thickness, uint32_t samplesLog2) {
    return {.row = row,
            .sizeLog2 = static_cast<uint32_t>(row.size()),
            .widthLog2 = kTileLog2,
            .heightLog2 = kTileLog2,
            .slicesLog2 = static_cast<uint32_t>(std::countr_zero(thickness)),
            .samplesLog2 = samplesLog2};
}

bool PlaceFields(TiledBlock& block, const BitRow& pipeBits, const BitRow& bankBits,
                 std::span<const uint64_t> splitBits) {
    if (block.row.size() < block.pipe.shift || block.row.size() + block.pipe.log2 < block.bank.shift)
        return false;
    for (uint32_t i = 0; i < block.pipe.log2; ++i) block.row.Insert(block.pipe.shift + i, pipeBits[i]);
    for (uint32_t i = 0; i < block.bank.log2; ++i) block.row.Insert(block.bank.shift + i, bankBits[i]);
    block.sizeLog2 = static_cast<uint32_t>(block.row.size());
    for (const uint64_t set : splitBits) block.row.Append(set);
    return true;
}

void ShiftBanksBySplit(BitRow& bankBits, std::span<const uint64_t> splitBits) {
    if (splitBits.empty()) return;
    for (size_t i = 0; i < std::min(bankBits.size(), splitBits.size()); ++i) bankBits[i] ^= splitBits[i];
    // The highest bit takes the lowest one of the split, too: with eight banks, 0 to 3 become 0, 5, 2 and 7.
    bankBits[bankBits.size() - 1] ^= splitBits[0];
}

BankSwizzle SliceShift::Apply(const BankSwizzle& first, uint32_t sliceGroup, uint32_t pipesLog2) const {
    // Pipes that the slices before this one have moved on by.
    const uint64_t steps = uint64_t{sliceGroup} * step;
    const uint64_t pipes = uint64_t{1} << pipesLog2;
    const uint64_t pipe = first.pipe % pipes + steps % pipes;
    const uint64_t bank = first.bank + steps / pipes + (carries ? pipe / pipes : 0);
    return {.bank = static_cast<uint32_t>(bank), .pipe = static_cast<uint32_t>(pipe % pipes)};
}

TiledSurface::TiledSurface(const TiledBlock& block, uint32_t pitch, uint32_t height, const SliceShift& shift,
                           const BankSwizzle& swizzle)
    : block_(block),
      shift_(shift),
      swizzle_(swizzle),
      blocksPerRow_(pitch >> block.widthLog2),
      blocksPerSlice_(uint64_t{blocksPerRow_} * (height >> block.heightLog2)) {}

/// The bank and pipe of the slice's first tile, in their places in an address, to be XORed onto it.
uint64_t TiledSurface::SwizzleBits(uint32_t slice) const {
    const BankSwizzle shifted = shift_.Apply(swizzle_, slice >> block_.slicesLog2, block_.pipe.log2);
    return block_.pipe.Place(shifted.pipe) | block_.bank.Place(shifted.bank);
}

/// The address of this element's block. Blocks lie in rows; each split of a slice is stored like a slice.
uint64_t TiledSurface::BlockAddress(const ElementCoord& coord, uint64_t split) const {
    const uint64_t splits = uint64_t{1} << (block_.row.size() - block_.sizeLog2);
    const uint64_t plane = (coord.z >> block_.slicesLog2) * splits + split;
    const uint64_t row = coord.y >> block_.heightLog2;
    return (plane * blocksPerSlice_ + row * blocksPerRow_ + (coord.x >> block_.widthLog2)) << block_.sizeLog2;
}

/// The row's bits from sizeLog2 on number the split, those below are the place in the block.
uint64_t TiledSurface::AddressOf(const ElementCoord& coord) const {
    const uint64_t bits = EvaluateRow(block_.row, PackCoord(coord));
    const uint64_t split = bits >> block_.sizeLog2;
    return BlockAddress(coord, split) + ((bits ^ split << block_.sizeLog2) ^ SwizzleBits(coord.z));
}

/// Inverts AddressOf: finds the block from the address, then the element in it. Nothing if none begins there.
std::optional<ElementCoord> TiledSurface::ElementAt(uint64_t address) const {
    if (blocksPerSlice_ == 0) return std::nullopt;
    const uint32_t splitsLog2 = static_cast<uint32_t>(block_.row.size()) - block_.sizeLog2;
    const uint64_t block = address >> block_.sizeLog2;
    const uint64_t plane = block / blocksPerSlice_;
    const uint64_t split = plane & ((uint64_t{1} << splitsLog2) - 1);
    const uint64_t inSlice = block % blocksPerSlice_;

    // Start from the block's first element, and solve the row's equations for the coordinate bits in it.
    ElementCoord coord{.x = static_cast<uint32_t>(inSlice % blocksPerRow_ << block_.widthLog2),
                       .y = static_cast<uint32_t>(inSlice / blocksPerRow_ << block_.heightLog2),
                       .z = static_cast<uint32_t>(plane >> splitsLog2 << block_.slicesLog2)};
    const uint64_t inBlock = address & ((uint64_t{1} << block_.sizeLog2) - 1);
    const uint64_t bits = (inBlock ^ SwizzleBits(coord.z)) | split << block_.sizeLog2;
    const std::optional<uint64_t> solved = SolveRow(block_.row, bits, block_.InnerBits(), PackCoord(coord));
    if (!solved) return std::nullopt;
    const ElementCoord inner = UnpackCoord(*solved & block_.InnerBits());
    return ElementCoord{coord.x | inner.x, coord.y | inner.y, coord.z | inner.z, inner.sample};
}

/// Fills in each column's part of an address, in bytes: without the three lowest address bits. Element x of a
/// row lies at `base + (columns[x] ^ flip)`, with the values of `GetRow`.
bool TiledSurface::FillColumns(std::span<uint32_t> columns) const {
    const std::span<const uint64_t> row(block_.row);
    const std::span<const uint64_t> splitBits = row.subspan(block_.sizeLog2);
    FillAxisTable(row.first(block_.sizeLog2).subspan(3), Axis::X, columns);
    for (uint32_t x = 0; x < columns.size(); ++x) {
        const uint64_t split = splitBits.empty() ? 0 : EvaluateRow(splitBits, PackCoord({.x = x}));
        const uint64_t address = BlockAddress({.x = x}, split) / 8 + columns[x];
        if (address > UINT32_MAX) return false;
        columns[x] = static_cast<uint32_t>(address);
    }
    return true;
}

/// Finds what the addresses of all elements in a row have in common. FillColumns has the rest. Their splits
/// can be added, as each bit of a split's number is a single coordinate bit: of x, or of the others.
TiledSurface::Row TiledSurface::GetRow(uint32_t y, uint32_t slice, uint32_t sample) const {
    const ElementCoord first{.y = y, .z = slice, .sample = sample};
    const uint64_t bits = EvaluateRow(block_.row, PackCoord(first));
    const uint64_t split = bits >> block_.sizeLog2;
    const uint64_t flip = (bits ^ split << block_.sizeLog2) ^ SwizzleBits(slice);
    return {.base = BlockAddress(first, split) / 8, .flip = static_cast<uint32_t>(flip / 8)};
}

}  // namespace mmd
