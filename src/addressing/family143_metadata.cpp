#include <algorithm>

#include "addressing/family143_addressing.h"
#include "addressing/pattern_tables.h"
#include "services/bytes.h"

// Metadata with which families 143 and 146 compress and clear surfaces. It can lie on the pipes (memory
// channels) of its data. Tables say which coordinate bits are XORed for each bit of an entry's offset.

namespace mmd {
/// The size of a block of compression metadata, as 2^n bytes. It has 4 KiB or more, unless the surface's own
/// blocks are smaller, and reaches over all pipes if metadata follows them. For that, each bit of a pipe's
/// number doubles the block, and those that come from beyond the elements of 256 bytes do so twice.
uint32_t Family143Addressing::CompressionBlockLog2(const SwizzledMetaSurface& surface) const {
    const SwizzleMode mode = Mode(surface.swizzleMode);
    const uint32_t elementLog2 = ElementLog2(surface.bitsPerElement);
    const uint32_t blockLog2 = BlockLog2(surface.swizzleMode);
    const uint32_t pipes = config_.pipes;
    const uint32_t allPipes = config_.interleave + pipes;  // bytes of a pipe interleave on each pipe
    const uint32_t sizeLog2 = 8 - elementLog2;             // elements in 256 bytes
    const bool standard = mode.type == SwizzleType::Standard;

    if (IsThick(surface.kind, surface.swizzleMode)) {
        if (!surface.pipeAligned) return 12;
        const uint32_t inSlice = sizeLog2 / 3 + (sizeLog2 % 3 == 2);
        const uint32_t beyond = standard || pipes < inSlice ? 0 : pipes - inSlice;
        return std::max({pipes + beyond + 6, allPipes, 12u});
    }
    if (!surface.pipeAligned) return std::min(blockLog2, 12u);
    if (standard || mode.type == SwizzleType::Display) return std::min(std::max(allPipes, 12u), blockLog2);
    if (pipes < 5) return std::max(allPipes, 12u);
    // With 32 pipes, the bits that choose the pipe reach beyond the elements of 256 bytes.
    const uint32_t fragmentsLog2 = Log2(surface.fragments);
    const uint32_t reach = mode.type == SwizzleType::Depth ? sizeLog2 - fragmentsLog2 : sizeLog2;
    // Elements of 16 bytes with 8 fragments share one bit more; why isn't known.
    const uint32_t shared = reach + (elementLog2 == 4 && fragmentsLog2 == 3);
    return std::max(pipes - std::min(pipes, shared) + pipes + 6, allPipes);
}

/// Finds the size of a surface's metadata: first what one block describes, then how many the mip levels need.
AddressingStatus Family143Addressing::LayOutMetadata(MetadataKind kind, const SwizzledMetaSurface& surface,
                                                     SwizzledMetaLayout& layout) const {
    uint32_t blockLog2 = 0;   // in bytes of metadata
    uint32_t pixelsLog2 = 0;  // pixels that a block describes
    if (kind == MetadataKind::Compression) {
        if (BlockLog2(surface.swizzleMode) <= 8) return AddressingStatus::InvalidParameter;
        blockLog2 = CompressionBlockLog2(surface);
        pixelsLog2 = blockLog2 + 8 - ElementLog2(surface.bitsPerElement) -
                     std::min(Log2(surface.fragments), config_.maxCompressedFragments);
    } else {
        const bool isPlane = surface.kind == ResourceKind::Plane || kind == MetadataKind::Depth;
        if (!isPlane || surface.swizzleMode != kDepthMode || !surface.pipeAligned) {
            return AddressingStatus::InvalidParameter;
        }
        const bool isDepth = kind == MetadataKind::Depth;
        // A block has a pipe interleave on each pipe, for depth 2 KiB, and 4 KiB or more in all.
        blockLog2 = std::max({config_.interleave + config_.pipes, 12u, isDepth ? config_.pipes + 11 : 0});
        pixelsLog2 = blockLog2 + (isDepth ? 4 : 7);  // 16 or 128 pixels for each byte
    }
    if (kind == MetadataKind::Compression && IsThick(surface.kind, surface.swizzleMode)) {
        layout.block = {(pixelsLog2 + 2) / 3, (pixelsLog2 + 1) / 3, pixelsLog2 / 3};
    } else {
        layout.block = {(pixelsLog2 + 1) / 2, pixelsLog2 / 2};
    }

    const BlockBits& block = layout.block;
    const uint64_t blockSize = uint64_t{1} << blockLog2;
    layout.baseAlign = blockSize;
    layout.pitch = AlignUp(surface.width, block.Width());
    layout.height = AlignUp(surface.height, block.Height());
    layout.depth = AlignUp(surface.slices, block.Depth());

    // As in the surface itself, the mip tail comes first and level 0 last.
    uint32_t firstTailLevel = surface.mipLevels;
    if (surface.mipLevels > 1 && surface.firstTailLevel < surface.mipLevels) {
        firstTailLevel = surface.firstTailLevel;
        for (uint32_t i = firstTailLevel; i < surface.mipLevels; ++i) layout.levels[i].inTail = true;
        layout.levels[firstTailLevel].size = blockSize;
        layout.sliceSize = blockSize;
    }
    for (uint32_t i = firstTailLevel; i-- > 0;) {
        const uint64_t across = AlignUp(MipSize(surface.width, i), block.Width()) >> block.x;
        const uint64_t down = AlignUp(MipSize(surface.height, i), block.Height()) >> block.y;
        layout.levels[i] = {.offset = layout.sliceSize, .size = across * down * blockSize};
        layout.sliceSize += layout.levels[i].size;
    }
    layout.blocksPerSlice = layout.sliceSize >> blockLog2;
    layout.totalSize = (layout.depth >> block.z) * layout.sliceSize;
    return AddressingStatus::Success;
}

/// Refuses metadata without known entry addresses. For compression, only ordinary render targets have some.
AddressingStatus Family143Addressing::CheckMetaAddress(MetadataKind kind, const SwizzledMetaSurface& surface,
                                                       uint32_t firstAxis) const {
    switch (kind) {
        case MetadataKind::Compression: {
            const bool supported = surface.kind == ResourceKind::Plane &&
                                   surface.swizzleMode == kRenderMode && !surface.linear &&
                                   surface.mipLevels == 1 && surface.samples == 1 && surface.fragments == 1 &&
                                   firstAxis == 0;
            return supported ? AddressingStatus::Success : AddressingStatus::NotSupported;
        }
        case MetadataKind::Depth:
            if (surface.mipLevels > 1) return AddressingStatus::UnsupportedMipCount;
            break;
        case MetadataKind::Mask:
            break;
    }
    return surface.linear ? AddressingStatus::InvalidParameter : AddressingStatus::Success;
}

/// Finds the entry for an element, by the table for this GPU's pipes and the surface's elements.
SwizzledMetaAddress Family143Addressing::LocateMetadata(MetadataKind kind,
                                                        const SwizzledMetaAddressRequest& request,
                                                        const SwizzledMetaLayout& layout) const {
    const SwizzledMetaSurface& surface = request.surface;
    const uint32_t interleave = config_.interleave, pipes = config_.pipes;
    const uint32_t elementLog2 = ElementLog2(surface.bitsPerElement);
    BitRow row;
    if (kind == MetadataKind::Depth) {
        row = BitRow(kPatternDepthMeta[MetaPatternRow(interleave, pipes, Log2(surface.fragments))]);
    } else if (kind == MetadataKind::Mask) {
        const uint32_t maskLog2 = ElementLog2(FragmentMaskBits(surface.samples, surface.fragments));
        row = BitRow(kPatternMaskMeta[MetaPatternRow(interleave, pipes, maskLog2)]);
    } else if (surface.pipeAligned) {
        row = BitRow(kPatternCompressionMeta[PipePatternRow(interleave, pipes, elementLog2)]);
    } else {
        // GPUs with 1, 2 and more pipes have different orders even here; why isn't known.
        row = BitRow(kPatternCompressionMetaUnaligned[std::min(pipes, 2u)][elementLog2]);
    }

    // The row counts units of four bits. Above the block it is 0.
    const uint64_t blockSize = layout.baseAlign;
    const ElementCoord& at = request.element;
    const uint64_t offset = EvaluateRow(row, PackCoord({.x = at.x, .y = at.y, .z = at.z}));
    const uint64_t pipe = request.pipeBankXor & ((1u << pipes) - 1);
    const uint64_t block =
        uint64_t{at.y >> layout.block.y} * (layout.pitch >> layout.block.x) + (at.x >> layout.block.x);
    return {.offset = (offset >> 1 ^ (pipe << interleave & (blockSize - 1))) + block * blockSize +
                      at.z * layout.sliceSize,
            .bit = kind == MetadataKind::Mask ? static_cast<uint32_t>(offset & 1) * 4 : 0};
}

}  // namespace mmd
