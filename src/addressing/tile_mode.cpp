#include "addressing/tile_mode.h"

#include <iterator>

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

TileMode HalfThickMode(TileMode mode) {
    if (mode == TileMode::MacroExtraThick) return TileMode::MacroThick;
    if (mode == TileMode::Macro3dExtraThick) return TileMode::Macro3dThick;
    return ThinMode(mode);
}

}  // namespace mmd
