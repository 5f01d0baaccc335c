#pragma once

#include <cstdint>

// Tile modes are the memory layouts of engines 6, 8 and 10. Linear surfaces are stored row by row,
// micro-tiled ones in micro tiles of 8 x 8 elements (pixels, or compressed blocks). Macro-tiled ones spread
// these over all pipes and banks, the parallel parts of GPU memory; a macro tile has some on each of them.

namespace mmd {

/// Thin tiles hold one slice, thick 4, extra thick 8. Slices of macro tiles begin on different banks, in 3d
/// modes on other pipes. In Prt (partially resident) modes, only some tiles of 64 KiB need memory. Engine 6
/// alone has Aspect modes (narrower, higher macro tiles) and Swap modes (banks swap every so many columns).
enum class TileMode : uint32_t {
    LinearGeneral = 0,
    LinearAligned = 1,
    MicroThin = 2,
    MicroThick = 3,
    MacroThin = 4,
    MacroThinAspect2 = 5,
    MacroThinAspect4 = 6,
    MacroThick = 7,
    MacroThinSwap = 8,
    MacroThinAspect2Swap = 9,
    MacroThinAspect4Swap = 10,
    MacroThickSwap = 11,
    Macro3dThin = 12,
    Macro3dThick = 13,
    Macro3dThinSwap = 14,
    Macro3dThickSwap = 15,
    MacroExtraThick = 16,
    Macro3dExtraThick = 17,
    PlainThin = 18,     ///< engine 8: tiles of 64 bytes, one after the other
    PrtThin = 19,       ///< all macro tiles use pipes and banks alike, wherever they lie
    PrtMacroThin = 20,  ///< a macro tile's position also changes its pipes and banks
    Prt3dThin = 21,
    PrtThick = 22,       ///< as PrtThin
    PrtMacroThick = 23,  ///< as PrtMacroThin
    Prt3dThick = 24,
    AutoTileMode = 25,  ///< in requests: the library chooses
};

/// The order of the elements inside a micro tile, named after the surfaces that use it.
enum class TileType : uint32_t { Display = 0, Thin = 1, Depth = 2, Rotated = 3, Thick = 4 };

struct TileModeTraits {
    enum class Kind : uint8_t { Other, Linear, Micro, Macro };

    Kind kind = Kind::Other;
    uint8_t thickness = 0;     ///< slices in a tile; 0 for numbers that are no tile mode
    bool shiftsPipes = false;  ///< 3d modes: each slice begins on another pipe
    bool prt = false;          ///< partially resident
    bool bankSwapped = false;  ///< exchanges banks every so many columns
};

/// All fields are 0 for numbers that are no tile mode.
TileModeTraits GetTileModeTraits(TileMode mode);

inline uint32_t Thickness(TileMode mode) { return GetTileModeTraits(mode).thickness; }
inline bool IsLinear(TileMode mode) { return GetTileModeTraits(mode).kind == TileModeTraits::Kind::Linear; }
inline bool IsMicroTiled(TileMode mode) {
    return GetTileModeTraits(mode).kind == TileModeTraits::Kind::Micro;
}
inline bool IsMacroTiled(TileMode mode) {
    return GetTileModeTraits(mode).kind == TileModeTraits::Kind::Macro;
}

/// Bytes of a micro tile: 64 elements of `bits` on each slice, with all samples.
inline uint32_t MicroTileBytes(TileMode mode, uint32_t bits, uint32_t samples = 1) {
    return Thickness(mode) * bits * samples * 8;
}

/// Size of the tiles of partially resident surfaces.
inline constexpr uint32_t kPrtTileBytes = 65536;

/// The same mode with one slice in a tile.
TileMode ThinMode(TileMode mode);

/// The same mode with the next lower number of slices in a tile: 4 instead of 8, or 1 instead of 4.
TileMode NextThinnerMode(TileMode mode);

/// The micro-tiled mode that replaces `mode` where macro tiles don't fit.
inline TileMode MicroModeFor(TileMode mode) {
    return Thickness(mode) == 1 ? TileMode::MicroThin : TileMode::MicroThick;
}

}  // namespace mmd
