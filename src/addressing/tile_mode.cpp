#include "addressing/tile_mode.h"

#include <iterator>

// What the tile modes of engines 6, 8 and 10 are made of: linear rows, micro tiles of 8 x 8 elements, or
// macro tiles, which spread micro tiles over the pipes (channels) of the GPU's memory and their banks.

namespace mmd {
namespace {

using enum TileModeTraits::Kind;

/// By the number of the TileMode. `thickness`: slices in a tile; `shiftsPipes`: each slice begins on another
/// pipe; `bankSwapped`: banks are exchanged every so many columns; `prt`: partially resident.
constexpr TileModeTraits kTraits[] = {
    {.kind = Linear, .thickness = 1},                                           // LinearGeneral
    {.kind = Linear, .thickness = 1},                                           // LinearAligned
    {.kind = Micro, .thickness = 1},                                            // MicroThin
    {.kind = Micro, .thickness = 4},                                            // MicroThick
    {.kind = Macro, .thickness = 1},                                            // MacroThin
    {.kind = Macro, .thickness = 1},                                            // MacroThinAspect2
    {.kind = Macro, .thickness = 1},                                            // MacroThinAspect4
    {.kind = Macro, .thickness = 4},                                            // MacroThick
    {.kind = Macro, .thickness = 1, .bankSwapped = true},                       // MacroThinSwap
    {.kind = Macro, .thickness = 1, .bankSwapped = true},                       // MacroThinAspect2Swap
    {.kind = Macro, .thickness = 1, .bankSwapped = true},                       // MacroThinAspect4Swap
    {.kind = Macro, .thickness = 4, .bankSwapped = true},                       // MacroThickSwap
    {.kind = Macro, .thickness = 1, .shiftsPipes = true},                       // Macro3dThin
    {.kind = Macro, .thickness = 4, .shiftsPipes = true},                       // Macro3dThick
    {.kind = Macro, .thickness = 1, .shiftsPipes = true, .bankSwapped = true},  // Macro3dThinSwap
    {.kind = Macro, .thickness = 4, .shiftsPipes = true, .bankSwapped = true},  // Macro3dThickSwap
    {.kind = Macro, .thickness = 8},                                            // MacroExtraThick
    {.kind = Macro, .thickness = 8, .shiftsPipes = true},                       // Macro3dExtraThick
    {.kind = Other, .thickness = 1},                                            // PlainThin
    {.kind = Macro, .thickness = 1, .prt = true},                               // PrtThin
    {.kind = Macro, .thickness = 1, .prt = true},                               // PrtMacroThin
    {.kind = Macro, .thickness = 1, .shiftsPipes = true, .prt = true},          // Prt3dThin
    {.kind = Macro, .thickness = 4, .prt = true},                               // PrtThick
    {.kind = Macro, .thickness = 4, .prt = true},                               // PrtMacroThick
    {.kind = Macro, .thickness = 4, .shiftsPipes = true, .prt = true},          // Prt3dThick
};

}  // namespace

TileModeTraits GetTileModeTraits(TileMode mode) {
    const auto index = static_cast<uint32_t>(mode);
    return index < std::size(kTraits) ? kTraits[index] : TileModeTraits{};
}

TileMode ThinMode(TileMode mode) {
    switch (mode) {
        case TileMode::MicroThick: return TileMode::MicroThin;
        case TileMode::MacroThick:
        case TileMode::MacroExtraThick: return TileMode::MacroThin;
        case TileMode::MacroThickSwap: return TileMode::MacroThinSwap;
        case TileMode::Macro3dThick:
        case TileMode::Macro3dExtraThick: return TileMode::Macro3dThin;
        case TileMode::Macro3dThickSwap: return TileMode::Macro3dThinSwap;
        case TileMode::PrtThick: return TileMode::PrtThin;
        case TileMode::PrtMacroThick: return TileMode::PrtMacroThin;
        case TileMode::Prt3dThick: return TileMode::Prt3dThin;
        default: return mode;
    }
}

/// Tiles have 8, 4 or 1 slices: this returns the mode with the next lower number.
TileMode NextThinnerMode(TileMode mode) {
    if (mode == TileMode::MacroExtraThick) return TileMode::MacroThick;
    if (mode == TileMode::Macro3dExtraThick) return TileMode::Macro3dThick;
    return ThinMode(mode);
}

}  // namespace mmd
