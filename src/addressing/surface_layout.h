#pragma once

#include <cstdint>

#include "addressing/addressing.h"
#include "addressing/tile_mode.h"

namespace mmd {

/// Stands for "none" wherever a table index is expected.
constexpr uint32_t kNoIndex = 0xFFFFFFFF;
/// Tile index of linear general surfaces, which have no table entry of their own.
constexpr uint32_t kLinearGeneralIndex = 0xFFFFFFFE;
/// Macro-mode index of surfaces that need none.
constexpr uint32_t kNoMacroMode = 0xFFFFFFFD;

/// How a macro tile spreads its micro tiles over the memory. All zero stands for none given.
struct TileInfo {
    uint32_t banks = 0;
    uint32_t bankWidth = 0;   ///< micro tiles side by side in a bank
    uint32_t bankHeight = 0;  ///< micro tiles on top of each other in a bank
    uint32_t macroAspect = 0;
    uint32_t tileSplitBytes = 0;  ///< a micro tile with more bytes is split into slices of its own
    uint32_t pipeConfig = 0;      ///< how coordinates choose a pipe; counted from 1

    bool operator==(const TileInfo&) const = default;
};

struct SurfaceLayoutFlags {
    bool color = false;
    bool depth = false;
    bool stencil = false;
    bool wideMacroTiles = false;  ///< engine 8: prefers a macro aspect of 2
    bool cube = false;
    bool volume = false;
    bool fragmentMask = false;
    bool cubeAsArray = false;       ///< pads a cube's slices although the library keeps cubes plain
    bool depthSampleIndex = false;  ///< the depth surface's tile parameters go by its sample count
    bool display = false;
    bool noStencil = false;  ///< a depth surface without a stencil surface of the same pitch
    bool displayMinPitch = false;
    bool texture = false;
    bool prt = false;  ///< partially resident
    bool stereo = false;
    bool pow2Pad = false;
    bool interleavedRows = false;  ///< engine 10: linear rows start at whole pipe interleaves
    bool compatLayout = false;     ///< keeps a macro-tiled mode although it wastes space
    bool displayOrder = false;     ///< engine 8: 128-bit elements in the order of displays
    bool compressed = false;       ///< the surface has compression metadata
    bool wholePages = false;       ///< a micro-tiled surface takes whole pages
    bool depthBySize = false;      ///< the depth surface's tile parameters go by its tile's bytes
    bool noLinear = false;
    bool arrayTiling = false;    ///< all slices and levels are tiled alike
    bool keepTileIndex = false;  ///< report the tile index as chosen, without matching the parameters
    bool rotated = false;
    bool optimizeSpace = false;
    bool equation = false;  ///< report the address equation
    bool stencilMatch = false;
};

struct SurfaceLayoutInput {
    uint32_t size = sizeof(SurfaceLayoutInput);
    TileMode tileMode = TileMode::LinearGeneral;
    uint32_t format = 0;  ///< see GetElementFormat; 0 = none
    uint32_t bpp = 0;     ///< bits per element when there is no format
    uint32_t numSamples = 0;
    uint32_t numFrags = 0;  ///< 0 means as many as samples
    uint32_t width = 0;     ///< in pixels
    uint32_t height = 0;
    uint32_t numSlices = 0;
    uint32_t slice = 0;  ///< whose size is asked for
    uint32_t mipLevel = 0;
    uint32_t numMipLevels = 0;
    SurfaceLayoutFlags flags{};
    TileInfo tileInfo{};  ///< wanted parameters, if any
    TileType tileType = TileType::Display;
    uint32_t tileIndex = kNoIndex;     ///< honoured when the library was created so
    uint32_t basePitch = 0;            ///< pitch of level 0 in pixels, for mip levels
    uint32_t maxBaseAlign = 0;         ///< the largest base alignment that the caller accepts, 0 = any
    uint32_t pitchAlignOverride = 0;   ///< linear modes, 0 = none
    uint32_t heightAlignOverride = 0;  ///< linear modes, 0 = none
};

/// Where the right eye's picture of a stereo surface lies.
struct StereoInfo {
    uint32_t eyeHeight = 0;
    uint64_t rightOffset = 0;
    uint32_t rightSwizzle = 0;
};

struct SurfaceLayoutOutput {
    uint32_t size = sizeof(SurfaceLayoutOutput);
    uint32_t pitch = 0;   ///< padded, in elements
    uint32_t height = 0;  ///< padded, in elements
    uint32_t depth = 0;   ///< padded number of slices
    uint64_t surfSize = 0;
    uint64_t sliceSize = 0;
    TileMode tileMode = TileMode::LinearGeneral;
    uint32_t baseAlign = 0;
    uint32_t pitchAlign = 0;
    uint32_t heightAlign = 0;
    uint32_t depthAlign = 0;
    uint32_t bpp = 0;  ///< bits per element as laid out
    uint32_t pixelPitch = 0;
    uint32_t pixelHeight = 0;
    uint32_t pixelBits = 0;  ///< the caller's bpp
    uint32_t pitchTileMax = 0;
    uint32_t heightTileMax = 0;
    uint32_t sliceTileMax = 0;
    uint32_t numSamples = 0;
    TileInfo tileInfo{};  ///< the parameters that the layout uses
    TileType tileType = TileType::Display;
    uint32_t tileIndex = 0;
    uint32_t macroModeIndex = 0;
    bool nextLevelMicroTiled = false;
    bool compatLayout = false;  ///< the request's compatLayout took effect
    bool otherPipes = false;    ///< the surface uses other pipes than the library's
    bool prt = false;
    uint32_t equationIndex = kNoIndex;
    uint32_t blockWidth = 0;
    uint32_t blockHeight = 0;
    uint32_t blockSlices = 0;
    uint32_t stencilTileIndex = kNoIndex;
    StereoInfo* stereoInfo = nullptr;  ///< given by the caller who wants a right eye
};

/// Lays out a surface. Engines with swizzle modes answer NotSupported: they have requests of their own.
AddressingStatus ComputeSurfaceLayout(const SurfaceAddressingLib& library, const SurfaceLayoutInput& input,
                                      SurfaceLayoutOutput& output);

}  // namespace mmd
