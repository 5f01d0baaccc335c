#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "addressing/bit_row.h"
#include "addressing/swizzled_mode.h"

// The surfaces of graphics engine 13 as callers describe them, and what the addressing library answers.

namespace mmd {

struct SwizzledSurfaceFlags {
    bool colorTarget = false;
    bool depth = false;
    bool stencil = false;
    bool fragmentMask = false;  ///< the surface tells which fragment each sample has
    bool display = false;
    bool rotatedDisplay = false;
    bool partiallyResident = false;
    bool stereo = false;  ///< the right eye's picture follows below the left one
};

struct SwizzledSurface {
    SwizzledSurfaceFlags flags{};
    uint32_t swizzleMode = 0;
    ResourceKind kind = ResourceKind::Plane;
    uint32_t bitsPerElement = 0;
    uint32_t width = 0;  ///< in elements, as all sizes here
    uint32_t height = 1;
    uint32_t slices = 1;     ///< array slices, or the depth of a volume
    uint32_t mipLevels = 1;  ///< 0 in this and its neighbours means 1
    uint32_t samples = 1;
    uint32_t fragments = 0;       ///< stored for each pixel; 0 means as many as samples
    uint32_t requestedPitch = 0;  ///< families 141 and 142, one mip level; 0 means none
};

/// Whether a surface with no count omitted has elements, no more mip levels than halving gives, and room in
/// GPU memory. All later calculations then stay within their types.
bool HasPossibleSize(const SwizzledSurface& surface);

constexpr uint32_t kNoEquation = 0xFFFFFFFF;

/// One mip level of a surface. The small levels share one block, the mip tail.
struct SwizzledMipLevel {
    uint32_t pitch = 0;
    uint32_t height = 0;
    uint32_t depth = 0;
    uint64_t levelOffset = 0;   ///< when each level stores all its slices together
    uint64_t offset = 0;        ///< of the level or of the mip tail when each slice stores all its levels
    uint32_t tailOffset = 0;    ///< inside the mip tail
    ElementCoord tailOrigin{};  ///< inside the mip tail; families 143 and 146
};

struct SwizzledLayout {
    static constexpr uint32_t kMaxMipLevels = 32;

    uint32_t pitch = 0;
    uint32_t height = 0;
    uint32_t depth = 0;
    uint32_t chainPitch = 0;  ///< of all mip levels together; families 141 and 142
    uint32_t chainHeight = 0;
    uint32_t chainDepth = 0;
    bool chainGrowsDown = false;
    uint64_t sliceSize = 0;  ///< bytes of all mip levels of one slice
    uint64_t surfaceSize = 0;
    uint32_t baseAlign = 0;
    BlockBits block{};
    bool startsInTail = false;
    uint32_t firstTailLevel = 0;  ///< the number of levels when there is no mip tail
    uint32_t rightEyeXor = 0;     ///< stereo: to XOR onto the pipe-bank value of the right eye's picture
    uint32_t equationIndex = kNoEquation;
    std::array<SwizzledMipLevel, kMaxMipLevels> levels{};
};

/// Where the elements of one mip level lie.
struct SwizzledLevelMap {
    /// Element x of a row lies at `offset` + (Column(x) ^ `pattern`).
    struct Row {
        uint64_t offset = 0;
        uint64_t pattern = 0;
    };

    ElementCoord size{};      ///< of the level with its padding
    BitRow pattern{};         ///< inside the block; empty for linear surfaces
    uint64_t patternXor = 0;  ///< place in the mip tail, pipe and bank
    BlockBits block{};
    uint64_t offset = 0;
    uint64_t columnStride = 0;  ///< bytes from a block to the next in each direction
    uint64_t rowStride = 0;
    uint64_t sliceStride = 0;

    bool Contains(const ElementCoord& element) const {
        return element.x < size.x && element.y < size.y && element.z < size.z && element.sample < size.sample;
    }

    uint64_t Offset(const ElementCoord& element) const {
        const Row row = RowAt(element.y, element.z, element.sample);
        return row.offset + (Column(element.x) ^ row.pattern);
    }

    Row RowAt(uint32_t y, uint32_t z = 0, uint32_t sample = 0) const;
    uint64_t Column(uint32_t x) const;

    /// Whole surfaces are addressed fastest with all columns in a table.
    void FillColumns(std::span<uint64_t> columns) const;
};

struct SwizzledAddressRequest {
    SwizzledSurface surface{};
    ElementCoord element{};
    uint32_t mipLevel = 0;
    uint32_t pipeBankXor = 0;
};

/// Asks for the value that lets the surfaces of a frame start on different pipes and banks.
struct PipeBankXorRequest {
    uint32_t surfaceIndex = 0;
    SwizzledSurfaceFlags flags{};
    uint32_t swizzleMode = 0;
    uint32_t format = 0;  ///< the library's format code
    uint32_t samples = 1;
    uint32_t fragments = 0;
};

/// Asks for the value of one slice when it is used as a surface of its own.
struct SlicePipeBankXorRequest {
    uint32_t swizzleMode = 0;
    uint32_t bitsPerElement = 0;
    uint32_t fragments = 1;
    uint32_t basePipeBankXor = 0;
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
