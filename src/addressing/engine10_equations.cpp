#include <algorithm>
#include <bit>

#include "addressing/engine10_addressing.h"

// The address equations of engine 10, which tell callers which coordinate bits are XORed to give each address
// bit inside a tile: one for each row of the GPU's tile-mode table and each element size.

namespace mmd {
namespace {

/// For which macro-tiled rows of the table family 110 has equations. Bit n stands for elements of 2^n bytes.
constexpr uint8_t kFamily110Sizes[] = {
    0b00111, 0,       0,       0b00010, 0b00111, 0,       0b00100, 0,        // 0 to 7
    0b11111, 0b11111, 0b00001, 0b00010, 0b01100, 0b11111, 0b00001, 0b00010,  // 8 to 15
    0b00100, 0b11000, 0b11111, 0,       0,       0b00001, 0b00010, 0b00100,  // 16 to 23
    0b01000, 0b10000, 0,       0,       0,       0,       0,       0,        // 24 to 31
};

/// The rows of family 110 for partially resident surfaces, whose tiles take 64 KiB.
constexpr uint32_t kFamily110Prt = 1u << 3 | 1u << 5 | 1u << 6 | 1u << 7 | 0x1Fu << 21 | 1u << 30;

/// The row of the tile-mode table that partially resident surfaces of family 110 share with others.
constexpr uint32_t kSharedRow = 3;

/// The tile type by which equations are found. Depth tiles of one sample have the order of thin ones.
TileType OrderOf(TileType type) { return type == TileType::Depth ? TileType::Thin : type; }

/// Turns a tile's address bits into the form that callers read, where x counts bytes. Returns nothing if a
/// bit has too many terms, or if the micro tiles are split. `bits`: of an element.
std::optional<AddressEquation> ToEquation(const TiledBlock& block, uint32_t bits) {
    const uint32_t numBits = block.sizeLog2 - 3;  // of an address in bytes
    if (block.row.size() != block.sizeLog2 || numBits > AddressEquation::kMaxBits) return std::nullopt;

    const uint32_t elementLog2 = std::countr_zero(bits / 8);
    AddressEquation equation;
    equation.numBits = numBits;
    for (uint32_t i = 0; i < elementLog2; ++i) equation.addr[i] = MakeAddressTerm(Axis::X, i);
    for (uint32_t i = elementLog2; i < numBits; ++i) {
        uint8_t* const terms[] = {&equation.addr[i], &equation.xor1[i], &equation.xor2[i]};
        size_t count = 0;
        const auto add = [&](Axis axis, uint64_t word) {
            for (uint32_t bit = 0; bit < kBitsPerAxis; ++bit) {
                if (!(word & CoordBit(axis, bit))) continue;
                if (count < std::size(terms)) {
                    *terms[count] = MakeAddressTerm(axis, axis == Axis::X ? bit + elementLog2 : bit);
                }
                ++count;
            }
        };
        // Callers know the terms in this order: the lowest bit of x, then y, the rest of x, and z. In bits
        // that choose the bank, that of x only comes first if it lies in the block.
        const uint64_t word = block.row[i + 3];
        const uint64_t columns = word & LowCoordBits(Axis::X, kBitsPerAxis);
        const bool inBankField = i + 3 >= block.bank.shift && i + 3 < block.bank.shift + block.bank.log2;
        const uint64_t leading = columns & -columns & (inBankField ? block.InnerBits() : ~uint64_t{0});
        add(Axis::X, leading);
        add(Axis::Y, word);
        add(Axis::X, columns & ~leading);
        add(Axis::Z, word);
        if (count > std::size(terms)) return std::nullopt;
    }
    return equation;
}

}  // namespace

/// Makes an equation for each row and element size, except for linear modes and tiles that vary by slice.
void AddressingE10::BuildEquations() {
    for (uint32_t size = 0; size < kElementSizes; ++size) {
        const uint32_t bits = 8u << size;
        equationIndex_[size].fill(kNoIndex);
        for (uint32_t i = 0; i < tileModeCount_; ++i) {
            const auto [mode, type, info] = tileModes_[i];
            const bool differsBySlice = mode == TileMode::MacroThick || mode == TileMode::Macro3dThin ||
                                        mode == TileMode::Macro3dThick || mode == TileMode::MacroExtraThick ||
                                        mode == TileMode::Macro3dExtraThick;
            const bool isTooDeep = type == TileType::Depth && bits > 32;
            if (IsLinear(mode) || differsBySlice || isTooDeep) continue;
            const TileInfo tile = GetTableTile(i, /*flags=*/{}, bits, /*samples=*/1).info;
            if (IsMacroTiled(mode)) {
                const bool isSplit = MicroTileBytes(mode, bits) > tile.tileSplitBytes;
                const bool isUnused = FamilyClass() == kFamily110 && !(kFamily110Sizes[i] >> size & 1);
                if (isSplit || isUnused) continue;
            }
            const bool wholePrtTile = FamilyClass() == kFamily110 && (kFamily110Prt >> i & 1);
            equationIndex_[size][i] = AddEquation(mode, type, bits, tile, wholePrtTile);
        }
    }
    // On family 110, this row serves two kinds of surfaces. It has got the equations of partially resident
    // ones above; these are for all others.
    entry3Equations_.fill(kNoIndex);
    for (uint32_t size = 0; FamilyClass() == kFamily110 && size < kElementSizes; ++size) {
        const auto& [mode, type, info] = tileModes_[kSharedRow];
        if (IsMacroTiled(mode))
            entry3Equations_[size] = AddEquation(mode, type, 8u << size, info, /*wholePrtTile=*/false);
    }
}

/// Returns the index of the equation for such tiles, which is made if there is none yet. kNoIndex if they
/// can't have one. `wholePrtTile`: partially resident, so the equation covers 64 KiB.
uint32_t AddressingE10::AddEquation(TileMode mode, TileType type, uint32_t bits, const TileInfo& info,
                                    bool wholePrtTile) {
    EquationBlock tiles{.mode = mode, .type = OrderOf(type), .bits = bits};
    if (IsMacroTiled(mode)) {
        // Layouts round the table's parameters, so the equation is made for the rounded ones.
        LayoutRequest request{};
        request.bpp = bits;
        SurfaceLayoutOutput output{.tileInfo = info};
        if (!ComputeMacroAlignments(request, mode, /*samples=*/1, output)) return kNoIndex;
        tiles.info = output.tileInfo;
    }
    const std::optional<TiledBlock> block =
        GetBlock({.bpp = bits, .tileMode = mode, .tileType = tiles.type, .tileInfo = tiles.info});
    std::optional<AddressEquation> equation = block ? ToEquation(*block, bits) : std::nullopt;
    if (!equation) return kNoIndex;
    tiles.info.tileSplitBytes = 0;  // equations are for whole micro tiles only
    tiles.width = 1u << block->widthLog2;
    tiles.height = 1u << block->heightLog2;
    // Several macro tiles side by side make up the 64 KiB.
    while (wholePrtTile && IsMacroTiled(mode) && equation->numBits < 16) {
        const uint32_t nextColumn = std::countr_zero(tiles.width * bits / 8);
        equation->addr[equation->numBits++] = MakeAddressTerm(Axis::X, nextColumn);
        tiles.width *= 2;
    }

    const auto known = std::span(equationBlocks_).first(equationCount_);
    const auto same = std::ranges::find(known, tiles);
    if (same != known.end()) return static_cast<uint32_t>(same - known.begin());
    if (equationCount_ == kMaxEquations) return kNoIndex;
    equations_[equationCount_] = *equation;
    equationBlocks_[equationCount_] = tiles;
    return equationCount_++;
}

/// Fills in the index of the layout's equation, if the caller wants one and there is one.
void AddressingE10::FindEquation(const LayoutRequest& request, SurfaceLayoutOutput& output) const {
    const SurfaceLayoutFlags& flags = request.flags;
    output.equationIndex = kNoIndex;
    // Callers that want all slices and levels tiled alike expect an equation, too.
    const bool isWanted = flags.arrayTiling || flags.equation;
    const bool hasTableRow = output.tileIndex < tileModeCount_;
    const bool hasWholeBytes = request.bpp >= 8 && std::has_single_bit(request.bpp);
    if (!isWanted || !hasTableRow || !hasWholeBytes || output.numSamples != 1) return;
    const bool macroTiled = IsMacroTiled(output.tileMode);
    // Slices begin on other pipes and banks, except in the partially resident (prt) modes of newer families.
    const bool slicesDiffer = FamilyClass() == kFamily110 || !GetTileModeTraits(output.tileMode).prt;
    if (request.numSlices > 1 && macroTiled && slicesDiffer) return;

    const uint32_t size = std::countr_zero(request.bpp / 8);
    uint32_t index = equationIndex_[size][output.tileIndex];
    // Family 110: surfaces of row 3 (kSharedRow) have another equation if they aren't partially resident.
    if (!flags.prt && output.tileIndex == kSharedRow && entry3Equations_[size] != kNoIndex)
        index = entry3Equations_[size];
    if (index == kNoIndex) return;

    // The layout may have other tiles than the table's row, as mip levels do.
    const EquationBlock& tiles = equationBlocks_[index];
    TileInfo used = output.tileInfo;
    used.tileSplitBytes = 0;
    // A thin micro tile has 64 elements, so `bpp` bits each make `bpp * 8` bytes.
    const bool isSplit =
        macroTiled && Thickness(tiles.mode) == 1 && request.bpp * 8 > output.tileInfo.tileSplitBytes;
    const bool hasSameTiles = tiles.mode == output.tileMode && tiles.type == OrderOf(output.tileType) &&
                              (!macroTiled || used == tiles.info);
    const bool hasWholeTiles = output.pitch % tiles.width == 0 && output.height % tiles.height == 0;
    if (isSplit || !hasSameTiles || !hasWholeTiles) return;
    output.equationIndex = index;
    output.blockWidth = tiles.width;
    output.blockHeight = tiles.height;
    output.blockSlices = Thickness(tiles.mode);
}

}  // namespace mmd
