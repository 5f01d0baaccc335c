#pragma once

#include <array>
#include <cstdint>

#include "addressing/bit_row.h"
#include "addressing/swizzled_mode.h"

// Metadata of engine 13, with which the GPU compresses and clears surfaces: four bytes (depth) or four bits
// (mask) for each 8 x 8 pixels, or a byte for each 256 bytes of the surface (compression). It comes in
// blocks, like the surface itself, and can lie on the same pipes (memory channels) as its data.

namespace mmd {

enum class MetadataKind : uint32_t { Compression, Depth, Mask };

struct SwizzledMetaSurface {
    bool pipeAligned = false;     ///< metadata lies on the pipe of its data
    bool backendAligned = false;  ///< metadata has the render back end of its data; families 141 and 142
    bool linear = false;          ///< metadata has the order of the data's addresses
    uint32_t swizzleMode = 0;
    ResourceKind kind = ResourceKind::Plane;
    uint32_t bitsPerElement = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t slices = 1;
    uint32_t mipLevels = 1;
    uint32_t firstTailLevel = 0;  ///< from the surface's layout, if it has several mip levels
    uint32_t samples = 1;
    uint32_t fragments = 0;  ///< 0 means as many as samples
    uint64_t dataSize = 0;   ///< bytes of the surface, if it or its metadata is linear; families 141 and 142
};

/// The surface with 1 for each count that was left 0, and the number of samples for fragments.
SwizzledMetaSurface Complete(SwizzledMetaSurface surface);

/// The metadata of one mip level. Small levels share a block, the mip tail.
struct SwizzledMetaMipLevel {
    bool inTail = false;
    uint64_t offset = 0;  ///< in bytes, within a slice of metadata; families 143 and 146
    uint64_t size = 0;
    ElementCoord origin{};  ///< in elements, within the area that all levels share; families 141 and 142
    ElementCoord extent{};
};

/// The size of a surface's metadata. Pitch, height and depth count elements of the surface.
struct SwizzledMetaLayout {
    uint32_t pitch = 0;
    uint32_t height = 0;
    uint32_t depth = 0;
    BlockBits block;         ///< elements that one block of metadata describes
    BlockBits compressed{};  ///< elements that one entry describes; families 141 and 142
    uint64_t blocksPerSlice = 0;
    uint64_t baseAlign = 0;  ///< in bytes, as the sizes below
    uint64_t sliceSize = 0;
    uint64_t totalSize = 0;
    std::array<SwizzledMetaMipLevel, 32> levels{};
};

struct SwizzledMetaAddressRequest {
    SwizzledMetaSurface surface{};
    ElementCoord element{};    ///< only compression metadata of families 141 and 142 needs the sample
    uint32_t pipeBankXor = 0;  ///< the surface's own value
    uint32_t firstAxis = 0;    ///< axis with which compression metadata's order begins: 0 x, 1 y (141, 142)
};

struct SwizzledMetaAddress {
    uint64_t offset = 0;
    uint32_t bit = 0;  ///< 0 or 4: mask metadata has two entries in a byte
};

}  // namespace mmd
