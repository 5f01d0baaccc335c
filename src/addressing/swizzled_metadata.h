#pragma once

#include <array>
#include <cstdint>

#include "addressing/bit_row.h"
#include "addressing/swizzled_mode.h"

// Beside a surface the GPU keeps metadata that lets it compress. Depth metadata has four bytes and mask
// metadata four bits for each 8 x 8 pixels, compression metadata a byte for each 256 bytes of the surface.

namespace mmd {

enum class MetadataKind : uint32_t { Compression, Depth, Mask };

/// A surface as its metadata sees it.
struct SwizzledMetaSurface {
    bool pipeAligned = false;     ///< metadata lies on the pipe of the data that it describes
    bool backendAligned = false;  ///< and on its render back end; families 141 and 142
    bool linear = false;          ///< metadata follows the data's addresses in plain order
    uint32_t swizzleMode = 0;
    ResourceKind kind = ResourceKind::Plane;
    uint32_t bitsPerElement = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t slices = 1;
    uint32_t mipLevels = 1;
    uint32_t firstTailLevel = 0;  ///< from the surface's layout, when it has several levels
    uint32_t samples = 1;
    uint32_t fragments = 0;  ///< 0 means as many as samples
    uint64_t dataSize = 0;   ///< of linear surfaces or metadata, in bytes; families 141 and 142
};

/// The surface with every omitted count filled in.
SwizzledMetaSurface Complete(SwizzledMetaSurface surface);

struct SwizzledMetaMipLevel {
    bool inTail = false;
    uint64_t offset = 0;  ///< within a slice of metadata; families 143 and 146
    uint64_t size = 0;
    ElementCoord origin{};  ///< within the metadata area, in elements of the surface; families 141 and 142
    ElementCoord extent{};
};

struct SwizzledMetaLayout {
    uint32_t pitch = 0;  ///< in elements of the surface, as all sizes here but those in bytes
    uint32_t height = 0;
    uint32_t depth = 0;
    BlockBits block;         ///< what one block of metadata describes
    BlockBits compressed{};  ///< what one byte of compression metadata describes; families 141 and 142
    uint64_t blocksPerSlice = 0;
    uint64_t baseAlign = 0;
    uint64_t sliceSize = 0;
    uint64_t totalSize = 0;
    std::array<SwizzledMetaMipLevel, 32> levels{};
};

struct SwizzledMetaAddressRequest {
    SwizzledMetaSurface surface{};
    ElementCoord element{};  ///< the sample is read for compression metadata of families 141 and 142
    uint32_t pipeBankXor = 0;
    uint32_t selector = 0;  ///< 1: the metadata lies y first; families 141 and 142, compression
};

struct SwizzledMetaAddress {
    uint64_t offset = 0;
    uint32_t bit = 0;  ///< inside the byte
};

}  // namespace mmd
