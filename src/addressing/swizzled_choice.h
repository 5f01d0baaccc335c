#pragma once

#include <cstdint>

#include "addressing/swizzled_mode.h"
#include "addressing/swizzled_surface.h"

namespace mmd {

// Sets of block sizes.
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

/// The blocks of a set that are no larger than a limit in bytes, where 0 means none.
constexpr uint32_t WithinSizeLimit(uint32_t blocks, uint32_t limit) {
    if (limit == 0) return blocks;
    return blocks &
           ~((limit < 65536 ? kBlock64k : 0) | (limit < 4096 ? kBlock4k : 0) | (limit < 256 ? kBlock256 : 0));
}

/// Formats 39 and 40 pack pixels in pairs.
constexpr bool IsPackedPair(uint32_t format) { return format == 39 || format == 40; }

/// A surface that still needs a swizzle mode.
struct SwizzleModeRequest {
    SwizzledSurfaceFlags flags{};
    bool tightPadding = false;  ///< a larger block may cost half as much again, not twice as much
    // The next three matter to families 141 and 142.
    bool smallestSize = false;        ///< a larger block may cost nothing
    bool preferDisplayOrder = false;  ///< as if the surface went to a display
    bool strictBlocks = false;  ///< never linear when compressed; depth with many fragments isn't spread
    ResourceKind kind = ResourceKind::Plane;
    uint32_t format = 0;           ///< the library's format code; 0 when `bitsPerElement` tells all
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
    uint32_t alignment = 0;  ///< in bytes, that the surface gets anyway
};

struct SwizzleModeChoice {
    uint32_t swizzleMode = 0;
    ResourceKind kind = ResourceKind::Plane;
    uint32_t blocks = 0;  ///< sets that the choice was made from
    uint32_t types = 0;
    bool usesXor = false;
    uint32_t requestedTypes = 0;  ///< families 141 and 142
};

}  // namespace mmd
