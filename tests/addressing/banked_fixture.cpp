#include "addressing/banked_fixture.h"

#include <algorithm>
#include <iterator>

namespace mmd {
namespace {

SurfaceAddressingOptions RandomOptions(Dice& dice) {
    return {.plainCubes = dice.Once(2),
            .reportNextLevel = dice.Once(2),
            .metaSizePerSlice = dice.Once(2),
            .keepThickModes = dice.Once(4)};
}

/// The kind of a table's entries, up to the index `last`. `modeCode` is the register's code of a tile mode.
struct EntryKind {
    uint32_t last = 0;
    uint32_t modeCode = 0;
    TileType type = TileType::Display;
};

constexpr TileType kDisplay = TileType::Display;
constexpr TileType kThin = TileType::Thin;
constexpr TileType kDepth = TileType::Depth;
constexpr TileType kRotated = TileType::Rotated;
constexpr TileType kThick = TileType::Thick;

}  // namespace

uint32_t PickPipeConfig(Dice& dice) {
    constexpr uint32_t kPipeConfigs[] = {1, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 17, 18};
    return kPipeConfigs[dice.Below(std::size(kPipeConfigs))];
}

EnginePtr RandomEngine6(Dice& dice) {
    constexpr uint32_t kFamilies[] = {70, 71, 72, 75, 81, 82, 85};
    return MakeEngine({.engine = 6,
                       .familyId = kFamilies[dice.Below(std::size(kFamilies))],
                       .options = RandomOptions(dice),
                       // Codes of pipes, banks, interleave, row size, group size and split size, each at its
                       // first bit.
                       .configWord = dice.Below(4) << 1 | dice.Below(2) << 4 | dice.Below(2) << 6 |
                                     dice.Below(8) << 8 | dice.Below(4) << 11 | dice.Below(4) << 14});
}

EnginePtr RandomEngine8(Dice& dice) {
    constexpr uint32_t kFamilies[] = {90, 91, 95, 100, 105, 92};
    return MakeEngine({.engine = 8,
                       .familyId = kFamilies[dice.Below(std::size(kFamilies))],
                       .revision = dice.Below(100),
                       .options = RandomOptions(dice),
                       // Codes of pipes, pipe interleave, bank interleave, two rules that assign pipes, row
                       // size, and the pipes of plain tiles.
                       .configWord = dice.Below(4) | dice.Below(2) << 4 | dice.Below(4) << 8 |
                                     dice.Below(2) << 12 | dice.Below(2) << 16 | dice.Below(3) << 28 |
                                     dice.Below(2) << 30,
                       .bankCode = dice.Below(3),
                       .rankCode = dice.Below(2)});
}

// The driver fills the GPU's table of tile modes in a fixed order of kinds. Within these, the parameters are
// random. Codes of tile modes: 1 is linear, 2 and 3 are micro-tiled (thin, thick), 4, 7 and 8 macro-tiled
// (thin, thick with four, and with eight slices), 12 to 14 the same with slices that begin on different
// pipes, and 5 and 9 partially resident (thin, thick).

EnginePtr RandomFamily110(Dice& dice) {
    constexpr EntryKind kKinds[] = {{3, 4, kDepth},   {4, 2, kDepth},    {7, 4, kDepth}, {8, 1, kDisplay},
                                    {9, 2, kDisplay}, {12, 4, kDisplay}, {13, 2, kThin}, {17, 4, kThin},
                                    {18, 3, kThin},   {19, 8, kThin},    {20, 7, kThin}, {25, 4, kThin},
                                    {31, 7, kThin}};
    const uint32_t pipeConfig = PickPipeConfig(dice);
    uint32_t tileModes[32] = {};
    const EntryKind* kind = kKinds;
    for (uint32_t i = 0; i < std::size(tileModes); ++i) {
        if (i > kind->last) ++kind;
        const uint32_t banksCode = dice.Below(4);  // 2 to 16 banks; the macro aspect can't be larger
        // Type, mode, pipe configuration, tile split, bank width and height, macro aspect and banks.
        tileModes[i] = static_cast<uint32_t>(kind->type) | kind->modeCode << 2 | (pipeConfig - 1) << 6 |
                       dice.Below(7) << 11 | dice.Below(4) << 14 | dice.Below(4) << 16 |
                       dice.Below(std::min(banksCode + 2, 4u)) << 18 | banksCode << 20;
    }
    return MakeEngine({.engine = 10,
                       .familyId = 110,
                       .revision = dice.Below(100),
                       .options = RandomOptions(dice),
                       .configWord = dice.Below(2) << 4 | dice.Below(3) << 28,  // interleave, row size
                       .bankCode = dice.Below(3),
                       .tileModeRegs = tileModes});
}

EnginePtr RandomFamilies120To135(Dice& dice) {
    constexpr EntryKind kKinds[] = {
        {4, 4, kDepth},    {5, 2, kDepth},    {7, 5, kDepth},  {8, 1, kDisplay}, {9, 2, kDisplay},
        {10, 4, kDisplay}, {12, 5, kDisplay}, {13, 2, kThin},  {14, 4, kThin},   {15, 12, kThin},
        {17, 5, kThin},    {18, 3, kThin},    {19, 3, kThick}, {20, 7, kThick},  {21, 13, kThick},
        {23, 9, kThick},   {24, 7, kThin},    {25, 8, kThick}, {26, 14, kThick}, {27, 2, kRotated},
        {28, 4, kRotated}, {31, 5, kRotated}};
    constexpr uint32_t kFamilies[] = {120, 125, 130, 135};
    const uint32_t pipeConfig = PickPipeConfig(dice);
    uint32_t tileModes[32] = {};
    const EntryKind* kind = kKinds;
    for (uint32_t i = 0; i < std::size(tileModes); ++i) {
        if (i > kind->last) ++kind;
        const uint32_t depthSplit = i < 5 ? i : dice.Below(7);  // entries 0 to 4 differ in just this
        // Mode, pipe configuration, tile split of depth, type, and tile split of others.
        tileModes[i] = kind->modeCode << 2 | (pipeConfig - 1) << 6 | depthSplit << 11 |
                       static_cast<uint32_t>(kind->type) << 22 | dice.Below(4) << 25;
    }
    uint32_t macroModes[16] = {};
    for (uint32_t& word : macroModes) {
        const uint32_t banksCode = dice.Below(4);  // 2 to 16 banks; the macro aspect can't be larger
        // Bank width and height, macro aspect and banks.
        word = dice.Below(4) | dice.Below(4) << 2 | dice.Below(std::min(banksCode + 2, 4u)) << 4 |
               banksCode << 6;
    }
    return MakeEngine({.engine = 10,
                       .familyId = kFamilies[dice.Below(std::size(kFamilies))],
                       .revision = dice.Below(130),
                       .options = RandomOptions(dice),
                       .configWord = dice.Below(2) << 4 | dice.Below(3) << 28,  // interleave, row size
                       .bankCode = dice.Below(3),
                       .tileModeRegs = tileModes,
                       .macroModeRegs = macroModes});
}

}  // namespace mmd
