#include <algorithm>

#include "addressing/family141_addressing.h"
#include "services/bytes.h"

// On families 141 and 142, all mip levels of a slice lie side by side in one area of swizzle blocks, the mip
// chain; the small ones share its last, the mip tail. If level 0 has at least as many blocks across as down,
// the levels lie as below, else with x and y exchanged. In deep volumes, z takes the place of x.
//     0 0 0 0
//     1 1 2
//         3 4 5

namespace mmd {
namespace {

/// Offsets of a mip tail's levels in units of 256 bytes, for blocks of 1 MiB. Smaller blocks start later.
constexpr uint32_t kTailOffsets[] = {2048, 1024, 512, 256, 128, 64, 32, 16, 8, 6, 5, 4, 3, 2, 1, 0};
constexpr uint32_t kTailOffsetsLog2 = 20;  // the list is for 2^20 bytes

}  // namespace

/// Fills in the sizes of a valid surface and the places of its mip levels. `layout` has its block already.
AddressingStatus Family141Addressing::LayOut(const SwizzledSurface& surface, SwizzledLayout& layout) const {
    const BlockBits block = layout.block;
    const SwizzledSurfaceFlags& flags = surface.flags;
    const bool single = surface.mipLevels == 1;

    // Displays need a pitch of 32 elements. The caller may ask for a larger pitch than the least.
    uint32_t pitchAlign = block.Width();
    const bool isForDisplay = flags.display || flags.rotatedDisplay;
    const bool hasOneSample = surface.samples == 1 && surface.fragments == 1;
    if (isForDisplay && single && hasOneSample) pitchAlign = std::max(pitchAlign, 32u);
    layout.pitch = AlignUp(surface.width, pitchAlign);
    if (single && surface.requestedPitch != 0) {
        SwizzledSurface widened = surface;
        widened.width = surface.requestedPitch;
        if (surface.requestedPitch % pitchAlign != 0 || surface.requestedPitch < layout.pitch ||
            !HasPossibleSize(widened)) {
            return AddressingStatus::InvalidParameter;
        }
        layout.pitch = surface.requestedPitch;
    }
    // AlignStereoHeight uses the pattern for one fragment. With more fragments, there is no equation.
    if (flags.stereo && layout.equationIndex == kNoEquation) return AddressingStatus::Failure;

    const uint32_t minBaseAlign = flags.partiallyResident ? kPartlyResidentAlignment : 0;
    const uint32_t blockLog2 = BlockLog2(surface.swizzleMode);
    // Blocks of 256 bytes, and linear surfaces, which count as such: all levels follow below level 0.
    if (blockLog2 == 8) {
        LayOutFlat(surface, layout.pitch, layout);
        layout.baseAlign = std::max(layout.baseAlign, minBaseAlign);
        layout.chainPitch = layout.pitch;
        layout.chainDepth = layout.depth;
        for (const SwizzledMipLevel& level : layout.levels) layout.chainHeight += level.height;
        return AddressingStatus::Success;
    }

    layout.height = AlignUp(surface.height, block.Height());
    if (flags.stereo) layout.height = AlignStereoHeight(surface, layout.height, layout);
    layout.depth = AlignUp(surface.slices, block.Depth());
    layout.chainPitch = layout.pitch;
    layout.chainHeight = layout.height;
    layout.chainDepth = layout.depth;
    if (single) {
        layout.levels[0] = {.pitch = layout.pitch, .height = layout.height};
        layout.levels[0].depth = surface.kind == ResourceKind::Volume ? layout.depth : 1;
    } else if (!LayOutMipChain(surface, layout)) {
        return AddressingStatus::InvalidParameter;
    }

    const uint64_t pixelBytes = surface.bitsPerElement / 8 * surface.fragments;
    layout.sliceSize = pixelBytes * layout.chainPitch * layout.chainHeight;
    layout.surfaceSize = layout.chainDepth * layout.sliceSize;
    layout.baseAlign = std::max(GetBlockAlignment(surface.swizzleMode), minBaseAlign);
    return AddressingStatus::Success;
}

/// Places the mip levels as drawn above. Returns false if the mip tail lacks room. `offset` counts from the
/// start of a slice with all levels; `levelOffset` is as if each level had all of its slices together.
bool Family141Addressing::LayOutMipChain(const SwizzledSurface& surface, SwizzledLayout& layout) const {
    const BlockBits block = layout.block;
    const uint32_t blockLog2 = BlockLog2(surface.swizzleMode);
    const bool thick = IsThick(surface.kind, surface.swizzleMode);
    const MipTail tail(block, blockLog2, ElementLog2(surface.bitsPerElement), thick);

    // Sizes and positions in the chain count blocks.
    const ElementCoord first{layout.pitch >> block.x, layout.height >> block.y, layout.depth >> block.z};
    const Axis chain = MipChainAxis(first, thick);
    std::array<ElementCoord, SwizzledLayout::kMaxMipLevels> places{};
    ElementCoord size = first;
    uint64_t levelOffset = 0;
    for (uint32_t i = 0; i < surface.mipLevels; ++i) {
        const ElementCoord unpadded{
            .x = MipSize(surface.width, i),
            .y = MipSize(surface.height, i),
            .z = surface.kind == ResourceKind::Volume ? MipSize(surface.slices, i) : 1};
        if (layout.firstTailLevel == surface.mipLevels && tail.Holds(unpadded)) layout.firstTailLevel = i;

        // Levels before the tail take whole blocks.
        const uint32_t slices = surface.kind == ResourceKind::Volume ? std::max(surface.slices >> i, 1u) : 1;
        SwizzledMipLevel& level = layout.levels[i];
        if (i < layout.firstTailLevel) {
            level = {.pitch = size.x << block.x, .height = size.y << block.y};
            level.depth = thick ? size.z << block.z : slices;
        } else {
            const uint32_t tailLevel = i - layout.firstTailLevel;
            const uint32_t place = tailLevel + kTailOffsetsLog2 - blockLog2;
            if (place >= std::size(kTailOffsets)) return false;
            const BlockBits padded = tail.LevelSize(tailLevel);
            level = {.pitch = padded.Width(), .height = padded.Height()};
            level.depth = thick ? padded.Depth() : slices;
            level.tailOffset = kTailOffsets[place] * 256;
        }
        level.levelOffset = levelOffset;
        levelOffset += uint64_t{surface.bitsPerElement / 8} * level.pitch * level.height * level.depth;

        // All levels of the tail share the place after the last level that has blocks of its own.
        if (i + 1 == surface.mipLevels) break;
        places[i + 1] = places[i];
        if (i < layout.firstTailLevel) {
            MoveToNextLevel(places[i + 1], size, chain, i + 1);
            size = {(size.x + 1) / 2, (size.y + 1) / 2, (size.z + 1) / 2};
        }
    }

    // Levels from 1 on lie below level 0 (or beside it), in half of its blocks, rounded up. The drawing above
    // has two rows with 2 or 3 levels. From 4 levels on, it has three, as level 3 lies below level 2.
    const uint32_t lastPlace = std::min(layout.firstTailLevel, surface.mipLevels - 1);
    if (lastPlace == 0) {
        // One block holds everything; only what is reported of level 0 shrinks.
        layout.pitch = layout.levels[0].pitch;
        layout.height = layout.levels[0].height;
        if (thick) layout.depth = layout.levels[0].depth;
        layout.startsInTail = true;
        layout.chainGrowsDown = true;  // only reported to callers: no level lies below another
    } else {
        const auto growth = [lastPlace](uint32_t blocks) {
            return std::max((blocks + 1) / 2, lastPlace > 2 ? 2u : 1u);
        };
        layout.chainGrowsDown = chain != Axis::Y;
        if (layout.chainGrowsDown) {
            layout.chainHeight += growth(first.y) << block.y;
        } else {
            layout.chainPitch += growth(first.x) << block.x;
        }
    }
    for (uint32_t i = 0; i < surface.mipLevels; ++i) {
        // Blocks follow each other row by row.
        const uint64_t row = uint64_t{layout.chainHeight >> block.y} * places[i].z + places[i].y;
        layout.levels[i].offset = (row * (layout.chainPitch >> block.x) + places[i].x) << blockLog2;
    }
    return true;
}

/// Adds the level's place in the mip tail and the XOR value, which may only have the pipe's and bank's bits.
AddressingStatus Family141Addressing::PlaceInBlock(const SwizzledSurface& surface,
                                                   const SwizzledMipLevel& level, uint32_t pipeBankXor,
                                                   SwizzledLevelMap& map) const {
    const auto [pipe, bank] = GetXorBits(surface.swizzleMode);
    if (pipeBankXor >> (pipe + bank) != 0) return AddressingStatus::InvalidParameter;
    map.patternXor = level.tailOffset ^ (uint64_t{pipeBankXor} << config_.interleave);
    return AddressingStatus::Success;
}

}  // namespace mmd
