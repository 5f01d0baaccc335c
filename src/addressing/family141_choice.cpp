#include <algorithm>
#include <bit>
#include <limits>

#include "addressing/element_format.h"
#include "addressing/family141_addressing.h"
#include "services/bytes.h"

// How families 141 and 142 choose a swizzle mode: the size of blocks, to which surfaces are padded, and their
// order of elements (Z depth, S standard, D display, R rotated). X and T modes also spread elements over
// pipes and banks, parallel parts of GPU memory; T modes within each block, for partially resident surfaces.
//
// Modes are numbers: 1 to 3 have blocks of 256 bytes, 4 to 7 of 4 KiB, 8 to 11 of 64 KiB, each in the order
// Z, S, D, R. 16 to 19 are T modes of 64 KiB, 20 to 23 X modes of 4 KiB, 24 to 27 X modes of 64 KiB.

namespace mmd {
namespace {

constexpr uint32_t kTiledBlocks = kBlock256 | kBlock4k | kBlock64k;

bool IsOnDisplay(const SwizzleModeRequest& request) {
    return request.flags.display || request.flags.rotatedDisplay;
}

/// Whether it is a volume with mip levels that has at least as many slices as columns and rows.
bool IsDeepMipVolume(const SwizzleModeRequest& request) {
    return request.mipLevels > 1 && request.slices >= request.width && request.slices >= request.height;
}

}  // namespace

/// What a surface's mode may be made of: sets of block sizes and types, and the type to prefer.
struct Family141Addressing::Options {
    uint32_t blocks = 0;
    uint32_t types = 0;
    SwizzleType preferred = SwizzleType::Standard;
    bool withinBlock = false;  ///< choose a T mode
    bool spread = false;       ///< choose an X mode
};

/// Finds which modes suit a surface, by its use and its format. Callers expect all of these rules.
AddressingStatus Family141Addressing::FindOptions(const SwizzleModeRequest& request, Options& options) const {
    using enum SwizzleType;
    const SwizzledSurfaceFlags& flags = request.flags;
    const bool manySamples = request.samples > 1 || request.fragments > 1;
    const uint32_t bits = request.bitsPerElement;
    options.withinBlock = (flags.partiallyResident || flags.stereo) && !request.noXor;
    options.spread = !flags.partiallyResident && !request.noXor;

    if (flags.depth || flags.stencil || flags.fragmentMask) {
        options.blocks = kBlock4k | kBlock64k;
        options.types = kTypeZ;
        options.preferred = Depth;
        const bool deepPixels =  // 64 bits or more, which callers may not want to be spread (`strictBlocks`)
            (bits == 16 && request.fragments >= 4) || (bits == 32 && request.fragments >= 2);
        if (request.strictBlocks && flags.depth && deepPixels) options.withinBlock = options.spread = false;
    } else if (IsBlockFormat(request.format)) {
        options.blocks = kBlock4k | kBlock64k;
        // If the caller forbids both sizes, the surface becomes linear; with `strictBlocks`, choosing fails.
        const bool bothForbidden = (request.forbiddenBlocks & options.blocks) == options.blocks;
        if (bothForbidden && !request.strictBlocks) options.blocks |= kBlockLinear;
        options.types = kTypeS | kTypeD;
        options.preferred = Display;
    } else if (PacksPixelPairs(request.format)) {
        options.blocks = kBlock4k | kBlock64k | kBlockLinear;
        options.types = kTypeS | kTypeD | kTypeR;
    } else if (request.kind == ResourceKind::Volume) {
        options.blocks = kBlock4k | kBlock64k | kBlockLinear;
        if (flags.partiallyResident || IsDeepMipVolume(request)) {
            options.types = kTypeZ | kTypeS;
            options.preferred = Depth;
        } else {
            options.types = kTypeZ | kTypeS | kTypeD;
            options.preferred = flags.colorTarget ? Display : Depth;
            if (!flags.colorTarget && bits == 128) options.types = kTypeZ | kTypeD;
        }
    } else {
        options.types = kTypeS | kTypeD | kTypeR;
        options.preferred = flags.display || request.preferDisplayOrder || bits == 128 ? Display : Standard;
        options.blocks = kBlock4k | kBlock64k;
        if (request.mipLevels > 1) {
            options.blocks |= kBlockLinear;
        } else if (!manySamples) {
            options.blocks |= kBlock256 | kBlockLinear;
            if (IsOnDisplay(request)) return FindDisplayOptions(request, options);
        }
    }
    return AddressingStatus::Success;
}

/// Finds the modes for surfaces on a display. Returns NotSupported except for the early revisions.
AddressingStatus Family141Addressing::FindDisplayOptions(const SwizzleModeRequest& request,
                                                         Options& options) const {
    using enum SwizzleType;
    const uint32_t bits = request.bitsPerElement;
    options.withinBlock = false;
    options.preferred = request.flags.rotatedDisplay ? Render : Display;  // Render: rotated order
    if (revision_ == Revision::Early141) {
        options.types = kTypeD | kTypeR;
        if (bits != 32) options.blocks &= ~kBlock256;
    } else if (revision_ == Revision::Early142) {
        options.blocks &= ~kBlock256;
        options.types = bits == 64 ? kTypeD : kTypeS | kTypeD;
        options.preferred = bits == 64 ? Display : Standard;
    } else {
        return AddressingStatus::NotSupported;
    }
    if (bits > 64) options.blocks = 0;  // displays read no such elements
    return AddressingStatus::Success;
}

/// Removes block sizes from the set `blocks` that would pad the surface too much.
uint32_t Family141Addressing::DropWastefulBlocks(const SwizzleModeRequest& request, uint32_t blocks) const {
    const uint32_t alignment = std::bit_ceil(std::clamp(request.alignment, 1u, 1u << 31));
    if (!IsOnDisplay(request) && (blocks & kBlock256) && alignment <= 256 && FitsSmallestBlock(request)) {
        return blocks & (kBlock256 | kBlockLinear);
    }
    // Padded sizes in elements, for each block size. Those that `blocks` lacks count as endlessly large.
    // Modes 1, 21 and 25 stand for the three sizes.
    const uint64_t step = std::max(alignment / (request.bitsPerElement / 8), 1u);
    const auto size = [&](uint32_t block, uint32_t swizzleMode) {
        if (!(blocks & block)) return std::numeric_limits<uint64_t>::max();
        const uint64_t elements =
            PaddedElements(request, swizzleMode, /*minBlockWidth=*/IsOnDisplay(request) ? 32 : 1);
        return AlignUp(elements, step);
    };
    const uint64_t size256 = size(kBlock256, 1);
    const uint64_t size4k = size(kBlock4k, 21);
    const uint64_t size64k = size(kBlock64k, 25);

    // What larger blocks may cost: no space, half as much again, or up to twice the size without padding.
    if (request.smallestSize) {
        const bool smaller4k = (blocks & kBlock4k) && size4k < size64k;
        const bool smaller256 = (blocks & kBlock256) && size256 < size64k;
        if (smaller4k || smaller256) blocks &= ~kBlock64k;
        if ((blocks & kBlock256) && size256 < size4k) blocks &= ~kBlock4k;
    } else if (request.tightPadding) {
        const uint64_t smallest = blocks & kBlock256 ? size256 : blocks & kBlock4k ? size4k : size64k;
        const uint64_t limit = smallest + smallest / 2;
        if (size64k > limit) blocks &= ~kBlock64k;
        if (size4k > limit) blocks &= ~kBlock4k;
    } else {
        const uint64_t used = uint64_t{request.width} * request.height * request.slices;
        if (size64k >= 2 * used && (blocks & ~kBlock64k) != 0) blocks &= ~kBlock64k;
    }
    return blocks;
}

/// Settles the type, then removes block sizes that don't fit. The largest that is left gives the mode.
AddressingStatus Family141Addressing::PickSwizzleMode(const SwizzleModeRequest& request,
                                                      SwizzleModeChoice& choice) const {
    if (request.bitsPerElement < 8) return AddressingStatus::InvalidParameter;
    choice.requestedTypes = request.allowedTypes ? request.allowedTypes : 15;
    if (request.kind == ResourceKind::Line) {
        choice.blocks = kBlockLinear;
        return AddressingStatus::Success;
    }

    Options options;
    const AddressingStatus status = FindOptions(request, options);
    if (status != AddressingStatus::Success) return status;
    const uint32_t types = options.types & choice.requestedTypes;
    if (types == 0) return AddressingStatus::InvalidParameter;
    SwizzleType type = options.preferred;
    if (!(types & TypeBit(type))) {
        // If the preferred type isn't allowed, display order replaces it, or else the first that is.
        type = types & kTypeD ? SwizzleType::Display : static_cast<SwizzleType>(std::countr_zero(types));
    }

    uint32_t blocks = options.blocks & ~request.forbiddenBlocks;
    // A block has room for all fragments of a pipe interleave.
    if (request.fragments > 1 && (request.fragments << config_.interleave) > 4096) blocks &= ~kBlock4k;
    if (request.flags.partiallyResident) blocks &= kBlock64k;
    blocks = WithinSizeLimit(blocks, request.sizeLimit);
    if (blocks & kTiledBlocks) blocks = DropWastefulBlocks(request, blocks);

    choice.blocks = blocks;
    choice.types = types;
    choice.usesXor = options.spread && (blocks & (kBlock4k | kBlock64k)) != 0;
    const uint32_t offset = static_cast<uint32_t>(type);
    if (blocks & kBlock64k) {
        choice.swizzleMode = 8 + offset + (options.withinBlock ? 8 : choice.usesXor ? 16 : 0);
    } else if (blocks & kBlock4k) {
        choice.swizzleMode = 4 + offset + (choice.usesXor ? 16 : 0);
    } else if (blocks & kBlock256) {
        choice.swizzleMode = type == SwizzleType::Standard ? 1 : type == SwizzleType::Display ? 2 : 3;
    } else if (blocks == 0) {
        return AddressingStatus::InvalidParameter;
    }
    return AddressingStatus::Success;
}

}  // namespace mmd
