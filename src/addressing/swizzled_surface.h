#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "addressing/bit_row.h"
#include "addressing/swizzled_mode.h"

// Surfaces of engine 13, and their layouts. Patterns scatter the elements (pixels or compressed blocks) of
// each swizzle block of 256 bytes to 1 MiB. Some address bits choose the pipe and the bank, parallel parts of
// GPU memory. A pipe-bank XOR value on these lets a surface begin on others than its neighbours.

namespace mmd {

struct SwizzledSurfaceFlags {
    bool colorTarget = false;
    bool depth = false;
    bool stencil = false;
    bool fragmentMask = false;  ///< tells for each sample of a pixel which stored value it has
    bool display = false;
    bool rotatedDisplay = false;
    bool partiallyResident = false;  ///< only some of its pages of 64 KiB have memory
    bool stereo = false;             ///< the right eye's picture follows below the left one
};

/// A surface to lay out. Sizes are in elements.
struct SwizzledSurface {
    SwizzledSurfaceFlags flags{};
    uint32_t swizzleMode = 0;  ///< see SwizzleMode
    ResourceKind kind = ResourceKind::Plane;
    uint32_t bitsPerElement = 0;
    uint32_t width = 0;
    uint32_t height = 1;
    uint32_t slices = 1;  ///< of an array, or the depth of a volume
    // 0 stands for 1 in the next two and in `slices`.
    uint32_t mipLevels = 1;
    uint32_t samples = 1;
    uint32_t fragments = 0;       ///< values stored for each pixel; 0 means as many as samples
    uint32_t requestedPitch = 0;  ///< 0 means the least; families 141 and 142, without mip levels
};

/// Whether a surface, with no count left 0, has a size that GPU memory can hold, and no more mip levels than
/// halving gives. All later calculations then stay within their types.
bool HasPossibleSize(const SwizzledSurface& surface);

constexpr uint32_t kNoEquation = 0xFFFFFFFF;  ///< Instead of an index into the table of address equations.

/// One mip level of a surface. The small levels share a block, the mip tail.
struct SwizzledMipLevel {
    /// With padding, in elements.
    uint32_t pitch = 0;
    uint32_t height = 0;
    uint32_t depth = 0;
    uint64_t levelOffset = 0;  ///< Offset of the level if each level had all of its slices together.
    /// Offset of the level within a slice that has all levels. Levels in the mip tail have the tail's offset.
    uint64_t offset = 0;
    uint32_t tailOffset = 0;    ///< of the level within the mip tail, in bytes
    ElementCoord tailOrigin{};  ///< the same in elements; families 143 and 146
};

struct SwizzledLayout {
    static constexpr uint32_t kMaxMipLevels = 32;

    uint32_t pitch = 0;  ///< with padding, in elements
    uint32_t height = 0;
    uint32_t depth = 0;
    uint32_t chainPitch = 0;  ///< of all mip levels, side by side; families 141 and 142
    uint32_t chainHeight = 0;
    uint32_t chainDepth = 0;
    bool chainGrowsDown = false;  ///< level 1 lies below level 0, not beside it
    uint64_t sliceSize = 0;       ///< bytes of all mip levels of one slice
    uint64_t surfaceSize = 0;
    uint32_t baseAlign = 0;       ///< in bytes
    BlockBits block{};            ///< size of a swizzle block
    bool startsInTail = false;    ///< even level 0 is small enough for the mip tail
    uint32_t firstTailLevel = 0;  ///< the number of levels if there is no mip tail
    uint32_t rightEyeXor = 0;     ///< stereo: to be XORed onto the pipe-bank XOR value for the right eye
    uint32_t equationIndex = kNoEquation;
    std::array<SwizzledMipLevel, kMaxMipLevels> levels{};
};

/// Where the elements of one mip level lie. Made by SwizzledAddressing::MapMipLevel.
struct SwizzledLevelMap {
    /// What the elements of a row share: element x lies at `offset` + (Column(x) ^ `pattern`). Here, `offset`
    /// leads to the row's first block, and `pattern` is a number: the XOR of all that doesn't depend on x.
    struct Row {
        uint64_t offset = 0;
        uint64_t pattern = 0;
    };

    ElementCoord size{};  ///< of the level with its padding
    /// For each bit of an offset in a block, the coordinate bits that are XORed. Empty for linear surfaces.
    BitRow pattern{};
    /// XORed onto these offsets: the level's offset in the mip tail, and the pipe-bank XOR value.
    uint64_t patternXor = 0;
    BlockBits block{};
    uint64_t offset = 0;  ///< of the level, in bytes
    /// Bytes from a block to the next one to the right, below, and on the next slice.
    uint64_t columnStride = 0;
    uint64_t rowStride = 0;
    uint64_t sliceStride = 0;

    bool Contains(const ElementCoord& element) const {
        return element.x < size.x && element.y < size.y && element.z < size.z && element.sample < size.sample;
    }

    /// The offset of an element from the surface's first byte.
    uint64_t Offset(const ElementCoord& element) const {
        const Row row = RowAt(element.y, element.z, element.sample);
        return row.offset + (Column(element.x) ^ row.pattern);
    }

    Row RowAt(uint32_t y, uint32_t z = 0, uint32_t sample = 0) const;
    uint64_t Column(uint32_t x) const;

    /// Fills in Column(x) for each x. With such a table, whole surfaces are addressed fastest.
    void FillColumns(std::span<uint64_t> columns) const;
};

struct SwizzledAddressRequest {
    SwizzledSurface surface{};
    ElementCoord element{};
    uint32_t mipLevel = 0;
    uint32_t pipeBankXor = 0;
};

/// Asks for the pipe-bank XOR value with which the n-th surface of a frame begins on its own pipe or bank.
struct PipeBankXorRequest {
    uint32_t surfaceIndex = 0;
    SwizzledSurfaceFlags flags{};
    uint32_t swizzleMode = 0;
    uint32_t format = 0;  ///< the addressing library's own code, see GetElementFormat
    uint32_t samples = 1;
    uint32_t fragments = 0;
};

/// Asks for the pipe-bank XOR value of one slice when it is used as a surface of its own.
struct SlicePipeBankXorRequest {
    uint32_t swizzleMode = 0;
    uint32_t bitsPerElement = 0;
    uint32_t fragments = 1;
    uint32_t basePipeBankXor = 0;  ///< of the whole surface
    uint32_t slice = 0;
};

/// Asks for the offset from which one slice of a mip level can be used as a surface of its own.
struct SubresourceOffsetRequest {
    SlicePipeBankXorRequest slice{};
    uint64_t sliceSize = 0;
    uint64_t blockOffset = 0;  ///< of the level's first block within the slice
    uint32_t tailOffset = 0;   ///< of the level within the mip tail
};

}  // namespace mmd
