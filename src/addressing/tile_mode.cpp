#include "addressing/tile_mode.h"

#include <iterator>

// What the tile modes of engines 6, 8 and 10 are made of. A mode's tiles are linear rows, micro tiles of 8 x
// 8 elements, or macro tiles, which spread micro tiles over the pipes and banks of the GPU's memory. Thick
// tiles hold 4 or 8 slices of a volume.

namespace mmd {
namespace {

using enum TileModeTraits::Kind;

/// One row for each TileMode, in its order.
constexpr TileModeTraits kTraits[] = {
    {.kind = Linear, .thickness = 1},
    {.kind = Linear, .thickness = 1},
    {.kind = Micro, .thickness = 1},
    {.kind = Micro, .thickness = 4},
    {.kind = Macro, .thickness = 1},
    {.kind = Macro, .thickness = 1},
    {.kind = Macro, .thickness = 1},
    {.kind = Macro, .thickness = 4},
    {.kind = Macro, .thickness = 1, .bankSwapped = true},
    {.kind = Macro, .thickness = 1, .bankSwapped = true},
    {.kind = Macro, .thickness = 1, .bankSwapped = true},
    {.kind = Macro, .thickness = 4, .bankSwapped = true},
    {.kind = Macro, .thickness = 1, .shiftsSlices = true},
    {.kind = Macro, .thickness = 4, .shiftsSlices = true},
    {.kind = Macro, .thickness = 1, .shiftsSlices = true, .bankSwapped = true},
    {.kind = Macro, .thickness = 4, .shiftsSlices = true, .bankSwapped = true},
    {.kind = Macro, .thickness = 8},
    {.kind = Macro, .thickness = 8, .shiftsSlices = true},
    {.kind = Other, .thickness = 1},
    {.kind = Macro, .thickness = 1, .prt = true},
    {.kind = Macro, .thickness = 1, .prt = true},
    {.kind = Macro, .thickness = 1, .shiftsSlices = true, .prt = true},
    {.kind = Macro, .thickness = 4, .prt = true},
    {.kind = Macro, .thickness = 4, .prt = true},
    {.kind = Macro, .thickness = 4, .shiftsSlices = true, .prt = true},
};

}  // namespace

TileModeTraits GetTileModeTraits(TileMode mode) {
    const auto index = static_cast<uint32_t>(mode);
    return index < std::size(kTraits) ? kTraits[index] : TileModeTraits{};
}

/// The same mode with one slice in a tile.
TileMode ThinMode(TileMode mode) {
    switch (mode) {
        case TileMode::MicroThick:
            return TileMode::MicroThin;
        case TileMode::MacroThick:
        case TileMode::MacroExtraThick:
            return TileMode::MacroThin;
        case TileMode::MacroThickSwap:
            return TileMode::MacroThinSwap;
        case TileMode::Macro3dThick:
        case TileMode::Macro3dExtraThick:
            return TileMode::Macro3dThin;
        case TileMode::Macro3dThickSwap:
            return TileMode::Macro3dThinSwap;
        case TileMode::PrtThick:
            return TileMode::PrtThin;
        case TileMode::PrtMacroThick:
            return TileMode::PrtMacroThin;
        case TileMode::Prt3dThick:
            return TileMode::Prt3dThin;
        default:
            return mode;
    }
}

/// The same mode with half as many slices in a tile: 4 instead of 8, or 1 instead of 4.
TileMode HalfThickMode(TileMode mode) {
    if (mode == TileMode::MacroExtraThick) return TileMode::MacroThick;
    if (mode == TileMode::Macro3dExtraThick) return TileMode::Macro3dThick;
    return ThinMode(mode);
}

}  // namespace mmd
