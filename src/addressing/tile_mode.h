#pragma once

#include <cstdint>

namespace mmd {

/// How the engines before swizzle modes arrange a surface in memory.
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
    PlainThin = 18,
    PrtThin = 19,
    PrtMacroThin = 20,
    Prt3dThin = 21,
    PrtThick = 22,
    PrtMacroThick = 23,
    Prt3dThick = 24,
    AutoTileMode = 25,  ///< in requests: the library chooses
};

/// Order of the elements inside a micro tile.
enum class TileType : uint32_t { Display = 0, Thin = 1, Depth = 2, Rotated = 3, Thick = 4 };

struct TileModeTraits {
    enum class Kind : uint8_t { Other, Linear, Micro, Macro };

    Kind kind = Kind::Other;
    uint8_t thickness = 0;      ///< slices that share a tile
    bool shiftsSlices = false;  ///< each slice shifts its banks and pipes
    bool prt = false;           ///< partially resident
    bool bankSwapped = false;   ///< engine 6 only
};

/// All-zero for numbers that are no tile mode.
TileModeTraits GetTileModeTraits(TileMode mode);

inline uint32_t Thickness(TileMode mode) { return GetTileModeTraits(mode).thickness; }
inline bool IsLinear(TileMode mode) { return GetTileModeTraits(mode).kind == TileModeTraits::Kind::Linear; }
inline bool IsMicroTiled(TileMode mode) {
    return GetTileModeTraits(mode).kind == TileModeTraits::Kind::Micro;
}
inline bool IsMacroTiled(TileMode mode) {
    return GetTileModeTraits(mode).kind == TileModeTraits::Kind::Macro;
}

/// The counterpart whose tiles hold one slice.
TileMode ThinMode(TileMode mode);

/// The counterpart whose tiles hold half as many slices, or one if they are only 4.
TileMode HalfThickMode(TileMode mode);

/// The micro-tiled mode that takes the place of `mode`.
inline TileMode MicroModeFor(TileMode mode) {
    return Thickness(mode) == 1 ? TileMode::MicroThin : TileMode::MicroThick;
}

}  // namespace mmd
