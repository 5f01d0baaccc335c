#include <bit>

#include "addressing/element_format.h"
#include "addressing/family143_addressing.h"

// How families 143 and 146 choose a swizzle mode: the size of blocks, to which surfaces are padded, and their
// order of elements (Z depth, S standard, D display, R render target). Some modes are also spread over pipes,
// the parallel channels of GPU memory, by XORing further coordinate bits onto an element's offset.
//
// Modes 1 to 3 have blocks of 256 bytes, 4 to 7 of 4 KiB, 8 to 11 of 64 KiB, in the order Z, S, D, R. Spread
// ones: 16 to 19 within 64 KiB, for partially resident surfaces, 20 to 23 with 4 KiB, 24 to 27 with 64 KiB.

namespace mmd {
namespace {

bool HasManySamples(const SwizzleModeRequest& request) {
    return request.samples > 1 || request.fragments > 1;
}

/// The set of block sizes that suit a surface.
uint32_t PossibleBlocks(const SwizzleModeRequest& request) {
    const SwizzledSurfaceFlags& flags = request.flags;
    const bool depthOrStencil = flags.depth || flags.stencil;
    if (request.kind == ResourceKind::Line) return depthOrStencil ? kBlock64k : kBlockLinear;

    uint32_t blocks = kBlock256 | kBlock4k | kBlock64k;
    if (request.kind == ResourceKind::Volume) {
        blocks = flags.partiallyResident ? kBlock64k : kBlock4k | kBlock64k;
    } else if (depthOrStencil || flags.fragmentMask || flags.partiallyResident || HasManySamples(request)) {
        blocks = kBlock64k;
    } else if (PacksPixelPairs(request.format) || IsBlockFormat(request.format)) {
        blocks = kBlock4k | kBlock64k;  // callers expect no blocks of 256 bytes
    }
    return blocks & ~request.forbiddenBlocks;
}

/// The set of types that suit a surface, and the best of them.
struct Types {
    uint32_t allowed = 0;
    SwizzleType preferred = SwizzleType::Standard;
};

/// Finds the types that a surface may have in blocks of size `block`, by its use. Callers expect these rules.
Types PossibleTypes(const SwizzleModeRequest& request, uint32_t block) {
    using enum SwizzleType;
    const SwizzledSurfaceFlags& flags = request.flags;
    const bool spreads = !flags.partiallyResident && !request.noXor;  // over pipes
    if (flags.depth || flags.stencil || flags.fragmentMask) return {kTypeZ, Depth};
    if (IsBlockFormat(request.format)) return {kTypeD, Display};
    if (PacksPixelPairs(request.format)) return {kTypeS, Standard};

    // Lines and planes prefer display order, colour targets in blocks of 64 KiB render order.
    if (request.kind != ResourceKind::Volume) {
        if (HasManySamples(request)) return {kTypeR, Render};
        if (!spreads) return {kTypeS | kTypeD, Display};
        return {kTypeS | kTypeD | kTypeR, flags.colorTarget && block == kBlock64k ? Render : Display};
    }
    // Volumes: only spread blocks of 64 KiB have other orders than the standard one.
    if (!spreads || block != kBlock64k) return {kTypeS, Standard};
    // A volume with at least as many slices as columns and rows.
    const bool deepChain =
        request.mipLevels > 1 && request.slices >= request.width && request.slices >= request.height;
    constexpr uint32_t kAll = kTypeZ | kTypeS | kTypeD | kTypeR;
    if (deepChain) return {kTypeS | kTypeD, Standard};
    if (!flags.colorTarget) return {kAll, Standard};
    return request.bitsPerElement <= 64 ? Types{kAll, Depth} : Types{kTypeS, Standard};
}

/// The number of the mode with this block size and type, from the list at the head of this file.
uint32_t ModeOf(uint32_t block, SwizzleType type, bool noXor, bool partiallyResident) {
    const uint32_t offset = static_cast<uint32_t>(type);
    switch (block) {
        case kBlock256: return type == SwizzleType::Display ? 2 : 1;
        case kBlock4k: return (type == SwizzleType::Display ? 6 : 5) + (noXor ? 0 : 16);
        default:
            if (type == SwizzleType::Depth || type == SwizzleType::Render) return 24 + offset;
            return (noXor ? 8 : partiallyResident ? 16 : 24) + offset;
    }
}

}  // namespace

/// Picks a block size of the set `blocks`: the largest that doesn't pad much more than the next smaller one.
uint32_t Family143Addressing::ChooseBlock(const SwizzleModeRequest& request, uint32_t blocks) const {
    if (std::has_single_bit(blocks)) return blocks;
    // Space that a larger block may take, in halves of the smaller one's: 4 is twice as much, 2 no more.
    const uint32_t halves = request.alignment != 0 ? 2 : request.tightPadding ? 3 : 4;
    uint32_t chosen = 0;
    uint64_t chosenSize = 0;
    // Modes 1, 21 and 25 stand for their block sizes.
    const auto consider = [&](uint32_t block, uint32_t swizzleMode) {
        if (!(blocks & block)) return;
        const uint64_t size = PaddedElements(request, swizzleMode);
        if (chosen != 0 && size * 2 > chosenSize * halves) return;
        chosen = block;
        chosenSize = size;
    };
    if ((blocks & kBlock256) && FitsSmallestBlock(request)) return kBlock256;
    consider(kBlock256, 1);
    consider(kBlock4k, 21);
    consider(kBlock64k, 25);
    return chosen;
}

/// Picks the swizzle mode: first its block size, then its type.
AddressingStatus Family143Addressing::PickSwizzleMode(const SwizzleModeRequest& request,
                                                      SwizzleModeChoice& choice) const {
    choice.blocks = WithinSizeLimit(PossibleBlocks(request), request.sizeLimit);
    if ((choice.blocks & ~kBlockLinear) == 0) {
        choice.blocks = kBlockLinear;
        return AddressingStatus::Success;
    }

    const uint32_t block = ChooseBlock(request, choice.blocks);
    auto [types, preferred] = PossibleTypes(request, block);
    if ((types & request.allowedTypes) != 0) types &= request.allowedTypes;
    choice.types = types;
    // If the preferred type isn't allowed, the first that is replaces it: Z, S, D or R.
    SwizzleType type =
        types & TypeBit(preferred) ? preferred : static_cast<SwizzleType>(std::countr_zero(types));
    // Of the modes for volumes, only number 26 has display order.
    const bool isMode26 = block == kBlock64k && !request.noXor && !request.flags.partiallyResident;
    if (request.kind == ResourceKind::Volume && type == SwizzleType::Display && !isMode26)
        type = SwizzleType::Standard;
    choice.swizzleMode = ModeOf(block, type, request.noXor, request.flags.partiallyResident);
    choice.usesXor =
        type == SwizzleType::Depth || type == SwizzleType::Render || (block != kBlock256 && !request.noXor);
    return AddressingStatus::Success;
}

}  // namespace mmd
