#include <algorithm>

#include "addressing/family143_addressing.h"
#include "addressing/pattern_tables.h"
#include "services/bytes.h"

// Metadata with which families 143 and 146 compress and clear surfaces. It can lie on the pipes (memory
// channels) of its data. Tables say which coordinate bits are XORed for each bit of an entry's offset.

namespace mmd {

/// The size of a block of compression metadata, as 2^n bytes. It has 4 KiB or more. If metadata lies on the
/// pipes of its data, it also has a pipe interleave on each pipe. Some surfaces need more.
uint32_t Family143Addressing::CompressionBlockLog2(const SwizzledMetaSurface& surface) const {
    if (!surface.pipeAligned) return 12;
    const SwizzleType type = Mode(surface.swizzleMode).type;
    const uint32_t elementLog2 = ElementLog2(surface.bitsPerElement);
    const uint32_t usual = std::max(config_.interleave + config_.pipes, 12u);
    if (IsThick(surface.kind, surface.swizzleMode)) {
        // For elements of 1 to 16 bytes in display order and 32 pipes. Half the pipes need a quarter of that.
        constexpr uint32_t kWith32Pipes[] = {13, 14, 14, 14, 15};
        const uint32_t forDisplay = kWith32Pipes[elementLog2] - 2 * (5 - config_.pipes);
        return type == SwizzleType::Display ? std::max(usual, forDisplay) : usual;
    }
    // In these orders, a block of metadata is no larger than one of the surface.
    if (type == SwizzleType::Standard || type == SwizzleType::Display)
        return std::min(usual, BlockLog2(surface.swizzleMode));
    // Depth whose pixels have 64 bytes or more, with all fragments, needs 16 KiB for 32 pipes.
    const bool isLargeDepth =
        type == SwizzleType::Depth && config_.pipes == 5 && elementLog2 + Log2(surface.fragments) >= 6;
    return isLargeDepth ? std::max(usual, 14u) : usual;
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
        case MetadataKind::Mask: break;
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
        // The order depends on the pipes even here, as these decide which elements share 256 bytes of data.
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
