#pragma once

#include <cstdint>

#include "addressing/addressing.h"
#include "addressing/tile_mode.h"

// Layout requests and answers of engines 6, 8 and 10 (13: swizzled_surface.h). Macro tiles spread micro tiles
// of 8 x 8 elements (pixels or compressed blocks) over the memory's pipes and banks: see tile_mode.h.

namespace mmd {

/// "None", wherever an index into one of the GPU's tables is expected.
constexpr uint32_t kNoIndex = 0xFFFFFFFF;
/// The tile index of surfaces in TileMode::LinearGeneral, which have no row in the tile-mode table.
constexpr uint32_t kLinearGeneralIndex = 0xFFFFFFFE;
constexpr uint32_t kNoMacroMode = 0xFFFFFFFD;  ///< The macro-mode index on GPUs without a table for it.

/// The shape of a macro tile, counted in micro tiles. All fields 0 stand for "none given".
struct TileInfo {
    uint32_t banks = 0;           ///< banks that the surface is spread over
    uint32_t bankWidth = 0;       ///< micro tiles side by side on a bank
    uint32_t bankHeight = 0;      ///< micro tiles below each other on a bank
    uint32_t macroAspect = 0;     ///< banks side by side; the others follow below
    uint32_t tileSplitBytes = 0;  ///< what a micro tile has beyond these bytes is stored like another slice
    uint32_t pipeConfig = 0;      ///< number of the rule by which coordinates choose a pipe, from 1

    bool operator==(const TileInfo&) const = default;
};

/// What a surface is used for, and what the caller wants of its layout.
struct SurfaceLayoutFlags {
    bool color = false;  ///< a colour target
    bool depth = false;
    bool stencil = false;
    bool wideMacroTiles = false;    ///< engine 8: prefers a macro aspect of 2
    bool cube = false;              ///< a cube map, with its faces as slices
    bool volume = false;            ///< slices are the depth of a volume
    bool fragmentMask = false;      ///< tells which stored colour each sample has
    bool cubeAsArray = false;       ///< pads a cube's slices even with SurfaceAddressingOptions::plainCubes
    bool depthSampleIndex = false;  ///< engine 8, family 110: a depth surface's tiles follow from its samples
    bool display = false;           ///< shown by a display, whose pitch is a multiple of 32 elements
    bool noStencil = false;         ///< a depth surface that needn't share its pitch with a stencil surface
    bool displayMinPitch = false;   ///< as `display`, with the library's least pitch or more
    bool texture = false;           ///< the library may replace wasteful tile modes
    bool prt = false;               ///< partially resident
    bool stereo = false;            ///< a picture for each eye, the right one after the left
    bool pow2Pad = false;           ///< width, height and slices grow to powers of two
    bool interleavedRows = false;   ///< engine 10: linear rows start at whole pipe interleaves
    bool addressableKeys = false;   ///< `texture` keeps macro tiles, for known addresses of compression keys
    bool displayOrder = false;      ///< engine 8: 128-bit elements lie in display order in a tile
    bool compressed = false;        ///< the surface has compression metadata
    bool wholePages = false;        ///< a micro-tiled surface takes whole pages of 4 KiB
    bool depthBySize = false;       ///< families 120 to 135: a depth surface's tiles follow from their bytes
    bool noLinear = false;          ///< no linear layout, not even for a single row
    bool arrayTiling = false;       ///< all slices and mip levels have the same tile mode
    bool keepTileIndex = false;     ///< return the tile index as chosen, even if the parameters changed
    bool rotated = false;           ///< engine 10: elements in rotated order (TileType::Rotated)
    bool optimizeSpace = false;     ///< no macro tiles where micro tiles take less space
    bool equation = false;          ///< return the index of the address equation
    bool stencilMatch = false;      ///< engine 10: also find the tile index of a depth surface's stencil
};

/// A surface to lay out, or one of its mip levels.
struct SurfaceLayoutInput {
    uint32_t size = sizeof(SurfaceLayoutInput);
    TileMode tileMode = TileMode::LinearGeneral;
    uint32_t format = 0;  ///< see GetElementFormat; 0 = none
    uint32_t bpp = 0;     ///< bits per element when there is no format
    uint32_t numSamples = 0;
    uint32_t numFrags = 0;  ///< values stored for each pixel; 0 means as many as samples
    uint32_t width = 0;     ///< in pixels
    uint32_t height = 0;
    uint32_t numSlices = 0;
    uint32_t slice = 0;  ///< the slice whose size is wanted
    uint32_t mipLevel = 0;
    uint32_t numMipLevels = 0;
    SurfaceLayoutFlags flags{};
    TileInfo tileInfo{};  ///< wanted macro tile; all 0 lets the library choose
    TileType tileType = TileType::Display;
    uint32_t tileIndex = kNoIndex;     ///< row of the tile-mode table; see `useTileIndex` of the library
    uint32_t basePitch = 0;            ///< pitch of level 0 in pixels, if this is another mip level
    uint32_t maxBaseAlign = 0;         ///< largest base alignment in bytes that the caller accepts, 0 = any
    uint32_t pitchAlignOverride = 0;   ///< linear modes: pitch alignment in elements, 0 = the usual one
    uint32_t heightAlignOverride = 0;  ///< linear modes: height alignment in rows, 0 = the usual one
};

/// Where the right eye's picture of a stereo surface begins.
struct StereoInfo {
    uint32_t eyeHeight = 0;    ///< padded rows of one eye's picture
    uint64_t rightOffset = 0;  ///< in bytes
    /// To be XORed onto the right picture's address, in units of 256 bytes, if it's used on its own.
    uint32_t rightSwizzle = 0;
};

/// How a surface lies in memory. Alignments are in elements, those of the base in bytes.
struct SurfaceLayoutOutput {
    uint32_t size = sizeof(SurfaceLayoutOutput);
    uint32_t pitch = 0;                           ///< padded, in elements
    uint32_t height = 0;                          ///< padded, in elements
    uint32_t depth = 0;                           ///< slices, with padding
    uint64_t surfSize = 0;                        ///< in bytes
    uint64_t sliceSize = 0;                       ///< in bytes; the whole surface for volumes
    TileMode tileMode = TileMode::LinearGeneral;  ///< the mode that the surface got
    uint32_t baseAlign = 0;
    uint32_t pitchAlign = 0;
    uint32_t heightAlign = 0;
    uint32_t depthAlign = 0;
    uint32_t bpp = 0;            ///< bits per element as laid out
    uint32_t pixelPitch = 0;     ///< padded, in pixels
    uint32_t pixelHeight = 0;    ///< padded, in pixels
    uint32_t pixelBits = 0;      ///< the caller's bpp
    uint32_t pitchTileMax = 0;   ///< micro tiles across, less 1, as GPU registers want it
    uint32_t heightTileMax = 0;  ///< micro tiles down, less 1
    uint32_t sliceTileMax = 0;   ///< micro tiles of a slice, less 1
    uint32_t numSamples = 0;     ///< stored for each pixel
    TileInfo tileInfo{};         ///< the macro tile that the surface got
    TileType tileType = TileType::Display;
    uint32_t tileIndex = 0;             ///< row of the tile-mode table, kNoIndex or kLinearGeneralIndex
    uint32_t macroModeIndex = 0;        ///< row of the macro-mode table, kNoIndex or kNoMacroMode
    bool nextLevelMicroTiled = false;   ///< the next mip level is too small for macro tiles
    bool addressableKeys = false;       ///< the addresses of its compression metadata can be computed
    bool otherPipes = false;            ///< the surface is spread over more or fewer pipes than the GPU has
    bool prt = false;                   ///< partially resident
    uint32_t equationIndex = kNoIndex;  ///< in SurfaceAddressingLib::GetEquationTable
    uint32_t blockWidth = 0;            ///< of a macro tile, or of what the equation describes
    uint32_t blockHeight = 0;
    uint32_t blockSlices = 0;
    uint32_t stencilTileIndex = kNoIndex;  ///< see `stencilMatch`
    StereoInfo* stereoInfo = nullptr;  ///< filled in for stereo surfaces; null if the caller wants one eye
};

/// Lays out a surface. NotSupported for engine 13, which has swizzle modes instead (SwizzledAddressing).
AddressingStatus ComputeSurfaceLayout(const SurfaceAddressingLib& library, const SurfaceLayoutInput& input,
                                      SurfaceLayoutOutput& output);

}  // namespace mmd
