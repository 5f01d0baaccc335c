#pragma once

#include <cstdint>

#include "addressing/swizzled_mode.h"
#include "addressing/swizzled_surface.h"

// A request for a swizzle mode and its answer. A mode has a size of blocks, a type (their order of elements),
// and may spread these over pipes and banks, parallel parts of GPU memory, by XORing more bits onto offsets.

namespace mmd {

// Sets of block sizes. A sum of these is the set of all of them.
constexpr uint32_t kBlock256 = 1;
constexpr uint32_t kBlock4k = 2;
constexpr uint32_t kBlock64k = 4;
constexpr uint32_t kBlockLinear = 16;

/// The set of swizzle types that holds just this one.
constexpr uint32_t TypeBit(SwizzleType type) { return 1u << static_cast<uint32_t>(type); }

constexpr uint32_t kTypeZ = TypeBit(SwizzleType::Depth);
constexpr uint32_t kTypeS = TypeBit(SwizzleType::Standard);
constexpr uint32_t kTypeD = TypeBit(SwizzleType::Display);
constexpr uint32_t kTypeR = TypeBit(SwizzleType::Render);

/// The blocks of a set that take no more than `limit` bytes. 0 means no limit.
constexpr uint32_t WithinSizeLimit(uint32_t blocks, uint32_t limit) {
    if (limit == 0) return blocks;
    return blocks &
           ~((limit < 65536 ? kBlock64k : 0) | (limit < 4096 ? kBlock4k : 0) | (limit < 256 ? kBlock256 : 0));
}

/// Whether the format packs two pixels of 16 bits together.
constexpr bool PacksPixelPairs(uint32_t format) { return format == 39 || format == 40; }

struct SwizzleModeRequest {
    SwizzledSurfaceFlags flags{};
    bool tightPadding = false;  ///< larger blocks may cost half as much space again, not twice as much
    // Only families 141 and 142 read the next three.
    bool smallestSize = false;        ///< larger blocks may not cost any space
    bool preferDisplayOrder = false;  ///< choose the type as for displays
    /// Two rules for callers that want them: compressed formats never become linear, even if all blocks are
    /// forbidden; and depth isn't spread over pipes if a pixel's fragments have 64 bits or more together.
    bool strictBlocks = false;
    ResourceKind kind = ResourceKind::Plane;
    uint32_t format = 0;           ///< the library's format code; 0 if `bitsPerElement` says enough
    uint32_t forbiddenBlocks = 0;  ///< set of block sizes
    uint32_t allowedTypes = 0;     ///< set of swizzle types; 0 means all
    bool noXor = false;            ///< only modes that aren't spread over pipes and banks
    uint32_t bitsPerElement = 0;
    uint32_t width = 0;  ///< in pixels
    uint32_t height = 0;
    uint32_t slices = 1;
    uint32_t mipLevels = 1;
    uint32_t samples = 1;
    uint32_t fragments = 0;  ///< 0 means as many as samples
    uint32_t sizeLimit = 0;  ///< of a block in bytes; 0 means none
    uint32_t alignment = 0;  ///< bytes to which the surface is aligned anyway; 0 means none
};

/// The chosen mode, and what it was chosen from.
struct SwizzleModeChoice {
    uint32_t swizzleMode = 0;
    ResourceKind kind = ResourceKind::Plane;
    uint32_t blocks = 0;          ///< set of block sizes that were possible
    uint32_t types = 0;           ///< set of types that were possible
    bool usesXor = false;         ///< the mode is spread over pipes and banks
    uint32_t requestedTypes = 0;  ///< `allowedTypes`, or all of them; families 141 and 142
};

}  // namespace mmd
