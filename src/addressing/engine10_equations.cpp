// The address equations of engine 10: made once for the whole tile-mode table, looked up by each layout.

#include <algorithm>
#include <bit>

#include "addressing/engine10_addressing.h"

namespace mmd {
namespace {

/// For which table entries family 110 has equations of macro tiles: a bit for each element size.
constexpr uint8_t kFamily110Sizes[] = {
    0b00111, 0,       0,       0b00010, 0b00111, 0,       0b00100, 0,        // 0 to 7
    0b11111, 0b11111, 0b00001, 0b00010, 0b01100, 0b11111, 0b00001, 0b00010,  // 8 to 15
    0b00100, 0b11000, 0b11111, 0,       0,       0b00001, 0b00010, 0b00100,  // 16 to 23
    0b01000, 0b10000, 0,       0,       0,       0,       0,       0,        // 24 to 31
};

/// Family 110's entries for partially resident surfaces, whose blocks take 64 KiB.
constexpr uint32_t kFamily110Prt = 1u << 3 | 1u << 5 | 1u << 6 | 1u << 7 | 0x1Fu << 21 | 1u << 30;

/// Depth tiles of one sample have the order of thin ones.
TileType OrderOf(TileType type) { return type == TileType::Depth ? TileType::Thin : type; }

/// Names a block's address bits for callers. Nothing when an equation can't hold them, or when the micro
/// tiles are split.
std::optional<AddressEquation> ToEquation(const TiledBlock& block, uint32_t bits) {
    const uint32_t numBits = block.sizeLog2 - 3;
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
        // The leading term is the coordinate bit that changes inside the block.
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

void AddressingE10::BuildEquations() {
    for (uint32_t size = 0; size < kElementSizes; ++size) {
        const uint32_t bits = 8u << size;
        equationIndex_[size].fill(kNoIndex);
        for (uint32_t i = 0; i < tileModeCount_; ++i) {
            const auto [mode, type, info] = tileModes_[i];
            const bool differsBySlice = mode == TileMode::MacroThick || mode == TileMode::Macro3dThin ||
                                        mode == TileMode::Macro3dThick || mode == TileMode::MacroExtraThick ||
                                        mode == TileMode::Macro3dExtraThick;
            if (IsLinear(mode) || differsBySlice || (type == TileType::Depth && bits > 32)) continue;
            const TileInfo tile = GetTableTile(i, {}, bits, 1).info;
            if (IsMacroTiled(mode) && (Thickness(mode) * bits * 8 > tile.tileSplitBytes ||
                                       (FamilyClass() == 5 && !(kFamily110Sizes[i] >> size & 1)))) {
                continue;
            }
            const bool wholePrtTile = FamilyClass() == 5 && (kFamily110Prt >> i & 1);
            equationIndex_[size][i] = AddEquation(mode, type, bits, tile, wholePrtTile);
        }
    }
    entry3Equations_.fill(kNoIndex);
    for (uint32_t size = 0; FamilyClass() == 5 && size < kElementSizes; ++size) {
        const auto& [mode, type, info] = tileModes_[3];
        if (IsMacroTiled(mode)) entry3Equations_[size] = AddEquation(mode, type, 8u << size, info, false);
    }
}

/// The index of the equation for such tiles, made if there is none yet. kNoIndex when they can't have one.
uint32_t AddressingE10::AddEquation(TileMode mode, TileType type, uint32_t bits, const TileInfo& info,
                                    bool wholePrtTile) {
    EquationBlock tiles{.mode = mode, .type = OrderOf(type), .bits = bits};
    if (IsMacroTiled(mode)) {
        // Layouts round the table's parameters; the equation is for what comes out.
        LayoutRequest request{};
        request.bpp = bits;
        SurfaceLayoutOutput output{.tileInfo = info};
        if (!ComputeMacroAlignments(request, mode, 1, output)) return kNoIndex;
        tiles.info = output.tileInfo;
    }
    const std::optional<TiledBlock> block =
        GetBlock({.bpp = bits, .tileMode = mode, .tileType = tiles.type, .tileInfo = tiles.info});
    std::optional<AddressEquation> equation = block ? ToEquation(*block, bits) : std::nullopt;
    if (!equation) return kNoIndex;
    tiles.info.tileSplitBytes = 0;  // whole tiles only, so it makes no difference
    tiles.width = 1u << block->widthLog2;
    tiles.height = 1u << block->heightLog2;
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

void AddressingE10::FindEquation(const LayoutRequest& request, SurfaceLayoutOutput& output) const {
    const SurfaceLayoutFlags& flags = request.flags;
    output.equationIndex = kNoIndex;
    if ((!flags.arrayTiling && !flags.equation) || output.numSamples != 1 ||
        output.tileIndex >= tileModeCount_ || request.bpp < 8 || !std::has_single_bit(request.bpp)) {
        return;
    }
    const bool macroTiled = IsMacroTiled(output.tileMode);
    const bool slicesDiffer = FamilyClass() == 5 || !GetTileModeTraits(output.tileMode).prt;
    if (request.numSlices > 1 && macroTiled && slicesDiffer) return;

    const uint32_t size = std::countr_zero(request.bpp / 8);
    uint32_t index = equationIndex_[size][output.tileIndex];
    if (!flags.prt && output.tileIndex == 3 && entry3Equations_[size] != kNoIndex)
        index = entry3Equations_[size];
    if (index == kNoIndex) return;

    // A layout may differ from the table's tiles, as mip levels do.
    const EquationBlock& tiles = equationBlocks_[index];
    TileInfo used = output.tileInfo;
    used.tileSplitBytes = 0;
    const bool isSplit =
        macroTiled && Thickness(tiles.mode) == 1 && request.bpp * 8 > output.tileInfo.tileSplitBytes;
    if (isSplit || tiles.mode != output.tileMode || tiles.type != OrderOf(output.tileType) ||
        (macroTiled && used != tiles.info) || output.pitch % tiles.width != 0 ||
        output.height % tiles.height != 0) {
        return;
    }
    output.equationIndex = index;
    output.blockWidth = tiles.width;
    output.blockHeight = tiles.height;
    output.blockSlices = Thickness(tiles.mode);
}

}  // namespace mmd
