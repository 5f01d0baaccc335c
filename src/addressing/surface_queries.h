#pragma once

#include <cstdint>

#include "addressing/surface_layout.h"

// What the engines with tile modes are asked about surfaces that have been laid out.

namespace mmd {

/// A laid-out surface, as questions about single elements describe it.
struct PixelSurface {
    uint32_t bpp = 0;
    uint32_t pitch = 0;
    uint32_t height = 0;
    uint32_t numSlices = 1;
    uint32_t numSamples = 1;
    uint32_t numFrags = 0;  ///< 0 means as many as samples
    TileMode tileMode = TileMode::LinearGeneral;
    TileType tileType = TileType::Display;
    bool samplesInnermost = false;  ///< always so in depth tiles
    uint32_t tileBase = 0;          ///< engine 6: bit in the micro tile where the component's plane starts
    uint32_t componentBits = 0;     ///< engine 6: bits of the component, when it has a plane of its own
    bool plainPipes = false;        ///< engine 8: use the pipe rule of the first chips
    TileInfo tileInfo{};
    uint32_t bankSwizzle = 0;  ///< or the joined swizzle, when the library was created so
    uint32_t pipeSwizzle = 0;
};

/// Where an element starts.
struct PixelAddress {
    uint64_t byte = 0;
    uint32_t bit = 0;  ///< 0 to 7, for elements smaller than a byte

    bool operator==(const PixelAddress&) const = default;
};

/// A depth or colour surface whose metadata is asked for: an entry for each tile of 8 x 8 pixels.
struct MetadataRequest {
    uint32_t pitch = 0;
    uint32_t height = 0;
    uint32_t numSlices = 1;
    bool color = false;         ///< 4 bits for each tile, else the engine's entry for depth
    bool engineBlock = false;   ///< pad to the engine's own small block, not to whole memory pages
    bool largeAlign = false;    ///< align to all banks too
    bool compactDepth = false;  ///< engine 6: entries of 32 instead of 64 bits
    bool doubleDepth = false;   ///< engine 6: entries of twice the bits
    TileInfo tileInfo{};
};

struct MetadataLayout {
    uint32_t pitch = 0;   ///< in pixels, whole blocks
    uint32_t height = 0;  ///< in pixels, whole blocks
    uint32_t blockWidth = 0;
    uint32_t blockHeight = 0;
    uint32_t bitsPerTile = 0;
    uint32_t baseAlign = 0;
    uint64_t sliceSize = 0;
    uint64_t size = 0;
};

/// A multisampled colour surface whose fragment mask is asked for: which fragment each sample uses.
struct FragmentMaskInput {
    TileMode tileMode = TileMode::MacroThin;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t numSlices = 1;
    uint32_t numSamples = 0;
    uint32_t numFrags = 0;  ///< 0 means as many as samples
    bool resolved = false;  ///< as textures read it, with all samples in one element
    TileInfo tileInfo{};    ///< of the colour surface
    uint32_t tileIndex = kNoIndex;
};

struct FragmentMaskFormat {
    uint32_t bits = 0;  ///< 0 when such surfaces have no mask
    uint32_t samples = 1;

    bool operator==(const FragmentMaskFormat&) const = default;
};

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
    uint32_t macroModeIndex = kNoMacroMode;
};

}  // namespace mmd
