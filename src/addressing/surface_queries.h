#pragma once

#include <cstdint>

#include "addressing/surface_layout.h"

// Where elements lie in surfaces of engines 6, 8 and 10, and how large their metadata is (small buffers with
// which the GPU compresses or clears a surface). tile_mode.h explains micro and macro tiles, pipes and banks.

namespace mmd {

/// A laid-out surface whose elements are addressed. Most fields come from SurfaceLayoutOutput.
struct PixelSurface {
    uint32_t bpp = 0;     ///< bits per element
    uint32_t pitch = 0;   ///< padded, in elements
    uint32_t height = 0;  ///< padded, in elements
    uint32_t numSlices = 1;
    uint32_t numSamples = 1;
    uint32_t numFrags = 0;  ///< values stored for each pixel; 0 means as many as samples
    TileMode tileMode = TileMode::LinearGeneral;
    TileType tileType = TileType::Display;
    bool samplesInnermost = false;  ///< an element's samples lie side by side; always so in depth tiles
    uint32_t tileBase = 0;          ///< engine 6: bit of a micro tile at which the component's part begins
    uint32_t componentBits = 0;     ///< engine 6: bits of the component, if it is stored apart from others
    bool plainPipes = false;        ///< engine 8: choose pipes as its first chips do
    TileInfo tileInfo{};
    /// Bank and pipe of the first tile. With the option `combinedSwizzle`, the first field holds both.
    uint32_t bankSwizzle = 0;
    uint32_t pipeSwizzle = 0;
};

struct PixelAddress {
    uint64_t byte = 0;
    uint32_t bit = 0;  ///< 0 to 7, for elements smaller than a byte

    bool operator==(const PixelAddress&) const = default;
};

/// A depth or colour surface whose metadata is asked for. It has an entry for each 8 x 8 pixels.
struct MetadataRequest {
    uint32_t pitch = 0;  ///< of the surface, in pixels
    uint32_t height = 0;
    uint32_t numSlices = 1;
    bool color = false;         ///< entries have 4 bits, else those of the engine's depth metadata
    bool engineBlock = false;   ///< pad to the engine's small metadata block, not to whole pages
    bool largeAlign = false;    ///< align the base to all banks, not just to all pipes
    bool compactDepth = false;  ///< engine 6: entries of 32 instead of 64 bits
    bool doubleDepth = false;   ///< engine 6: entries of twice the bits
    TileInfo tileInfo{};        ///< of the surface
};

/// Size of a surface's metadata. It has blocks that describe `blockWidth` x `blockHeight` pixels each.
struct MetadataLayout {
    uint32_t pitch = 0;   ///< in pixels, whole blocks
    uint32_t height = 0;  ///< in pixels, whole blocks
    uint32_t blockWidth = 0;
    uint32_t blockHeight = 0;
    uint32_t bitsPerTile = 0;  ///< of an entry, which describes 8 x 8 pixels
    uint32_t baseAlign = 0;    ///< in bytes, as the sizes below
    uint64_t sliceSize = 0;
    uint64_t size = 0;
};

/// A multisampled surface. Its fragment mask tells which of a pixel's `numFrags` colours each sample has.
struct FragmentMaskInput {
    TileMode tileMode = TileMode::MacroThin;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t numSlices = 1;
    uint32_t numSamples = 0;
    uint32_t numFrags = 0;          ///< 0 means as many as samples
    bool resolved = false;          ///< as textures read it: all samples of a pixel in one element
    TileInfo tileInfo{};            ///< of the colour surface
    uint32_t tileIndex = kNoIndex;  ///< family 110: preferred row of the GPU's table of tile modes
};

/// The elements of a fragment mask.
struct FragmentMaskFormat {
    uint32_t bits = 0;     ///< of an element; 0 if such surfaces have no mask
    uint32_t samples = 1;  ///< number of elements for each pixel

    bool operator==(const FragmentMaskFormat&) const = default;
};

/// How a fragment mask lies in memory. The fields are those of SurfaceLayoutOutput.
struct FragmentMaskLayout {
    uint32_t pitch = 0;
    uint32_t height = 0;
    uint32_t depth = 0;
    uint64_t size = 0;
    uint64_t sliceSize = 0;
    uint32_t baseAlign = 0;
    uint32_t pitchAlign = 0;
    uint32_t heightAlign = 0;
    FragmentMaskFormat format{};
    TileMode tileMode = TileMode::MacroThin;
    TileInfo tileInfo{};
    uint32_t tileIndex = kNoIndex;
    /// Row of the GPU's table of macro tiles; kNoIndex if it has none.
    uint32_t macroModeIndex = kNoMacroMode;
};

}  // namespace mmd
