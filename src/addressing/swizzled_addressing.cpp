#include "addressing/swizzled_addressing.h"

#include <algorithm>
#include <bit>

#include "services/bytes.h"

// What all families with swizzle modes (engine 13) share. A pattern says which coordinate bits are XORed to
// give each bit of an offset in a block. Some choose the pipe and the bank, parallel parts of GPU memory.

namespace mmd {
namespace {

/// Replaces each count of the surface that was left 0 by what it stands for.
SwizzledSurface Complete(SwizzledSurface surface) {
    if (surface.kind == ResourceKind::Line) surface.height = 1;
    surface.slices = std::max(surface.slices, 1u);
    surface.mipLevels = std::max(surface.mipLevels, 1u);
    surface.samples = std::max(surface.samples, 1u);
    if (surface.fragments == 0) surface.fragments = surface.samples;
    return surface;
}

/// A mip level's padded size: whole blocks, or its own size in the mip tail, a block that small levels share.
ElementCoord AddressableSize(const SwizzledSurface& surface, const SwizzledLayout& layout,
                             uint32_t mipLevel) {
    const SwizzledMipLevel& level = layout.levels[mipLevel];
    ElementCoord size{level.pitch, level.height, level.depth, surface.fragments};
    if (mipLevel >= layout.firstTailLevel) {
        size.x = MipSize(surface.width, mipLevel);
        size.y = MipSize(surface.height, mipLevel);
        size.z = MipSize(surface.slices, mipLevel);
    }
    if (surface.kind != ResourceKind::Volume) size.z = surface.slices;
    return size;
}

}  // namespace

std::optional<SwizzleConfig> SwizzleConfig::Decode(uint32_t configWord) {
    // A field of the register, by its first bit and length. All hold base-2 logarithms, as `config` does;
    // that of the interleave counts from 256 bytes, 2^8.
    const auto field = [configWord](uint32_t shift, uint32_t bits) {
        return configWord >> shift & ((1u << bits) - 1);
    };
    const SwizzleConfig config{.pipes = field(0, 3),
                               .interleave = 8 + field(3, 3),
                               .maxCompressedFragments = field(6, 2),
                               .banks = field(12, 3),
                               .engines = field(19, 2),
                               .backendsPerEngine = field(26, 2)};
    const bool exists =
        config.pipes <= 5 && config.interleave <= 11 && config.banks <= 4 && config.backendsPerEngine <= 2;
    return exists ? std::optional(config) : std::nullopt;
}

SwizzledAddressing::SwizzledAddressing(const SurfaceAddressingCreateInput& input, uint32_t modes)
    : SurfaceAddressingLib(input), modes_(modes) {
    for (auto& kind : equationIndex_) {
        for (auto& mode : kind) mode.fill(kNoEquation);
    }
}

/// What a mode is made of. Its block is `None` if the family doesn't have the mode.
SwizzleMode SwizzledAddressing::Mode(uint32_t swizzleMode) const {
    const bool exists = swizzleMode < kSwizzleModeCount && (modes_ >> swizzleMode & 1);
    return exists ? GetSwizzleMode(swizzleMode) : SwizzleMode{};
}

/// The size of a mode's blocks, as 2^n bytes. 0 if the family doesn't have the mode.
uint32_t SwizzledAddressing::BlockLog2(uint32_t swizzleMode) const {
    switch (Mode(swizzleMode).block) {
        case SwizzleMode::Block::None: return 0;
        case SwizzleMode::Block::Linear:  // laid out like blocks of 256 bytes
        case SwizzleMode::Block::Bytes256: return 8;
        case SwizzleMode::Block::Bytes4k: return 12;
        case SwizzleMode::Block::Bytes64k: return 16;
        case SwizzleMode::Block::Variable: return varBlockLog2_;
    }
    return 0;
}

/// The size of a mode's blocks in elements of 2^elementLog2 bytes.
BlockBits SwizzledAddressing::BlockOf(ResourceKind kind, uint32_t swizzleMode, uint32_t elementLog2,
                                      uint32_t fragments) const {
    const uint32_t blockLog2 = BlockLog2(swizzleMode);
    return IsThick(kind, swizzleMode) ? ThickBlock(blockLog2, elementLog2)
                                      : ThinBlock(blockLog2, elementLog2, Log2(fragments));
}

/// Makes the address equations of all modes and element sizes. Lines and linear modes have none.
void SwizzledAddressing::BuildEquationTables() {
    equationCount_ = 0;
    for (const ResourceKind kind : {ResourceKind::Plane, ResourceKind::Volume}) {
        for (uint32_t mode = 0; mode < kSwizzleModeCount; ++mode) {
            for (uint32_t elementLog2 = 0; elementLog2 < 5; ++elementLog2) {
                const std::optional<AddressEquation> equation = BuildEquation(kind, mode, elementLog2);
                if (!equation) continue;
                equationIndex_[static_cast<uint32_t>(kind) - 1][mode][elementLog2] = equationCount_;
                equations_[equationCount_++] = *equation;
            }
        }
    }
}

uint32_t SwizzledAddressing::GetEquationIndex(ResourceKind kind, uint32_t swizzleMode,
                                              uint32_t bitsPerElement) const {
    const uint32_t elementLog2 = ElementLog2(bitsPerElement);
    const bool hasBlocks =
        kind == ResourceKind::Plane || kind == ResourceKind::Volume;  // lines have no equations
    if (!hasBlocks || swizzleMode >= kSwizzleModeCount || elementLog2 > 4) return kNoEquation;
    return equationIndex_[static_cast<uint32_t>(kind) - 1][swizzleMode][elementLog2];
}

/// The XOR value of a slice as its own surface: the whole surface's, XORed with the pattern's for this slice.
uint32_t SwizzledAddressing::ComputeSlicePipeBankXor(const SlicePipeBankXorRequest& request) const {
    const BitRow row = FindPatternRow(ResourceKind::Plane, request.swizzleMode,
                                      ElementLog2(request.bitsPerElement), std::max(request.fragments, 1u));
    const uint64_t offset = EvaluateRow(row, PackCoord({.z = request.slice}));
    return request.basePipeBankXor ^ static_cast<uint32_t>(offset >> config_.interleave);
}

/// Checks the rules that all families share, then the family's own (AcceptsSurface).
AddressingStatus SwizzledAddressing::ValidateSurfaceParams(const SwizzledSurface& described) const {
    const SwizzledSurface surface = Complete(described);
    const SwizzledSurfaceFlags& flags = surface.flags;
    const SwizzleMode mode = Mode(surface.swizzleMode);
    const bool depthOrStencil = flags.depth || flags.stencil;

    bool valid = mode.block != SwizzleMode::Block::None && surface.kind <= ResourceKind::Volume &&
                 surface.bitsPerElement <= 128 && HasPossibleSize(surface) && surface.samples <= 16 &&
                 surface.fragments <= 8 && std::has_single_bit(surface.fragments);
    if (mode.block == SwizzleMode::Block::Linear) {
        valid = valid && !(flags.partiallyResident && surface.kind != ResourceKind::Line) &&
                !depthOrStencil && surface.fragments == 1 && surface.bitsPerElement >= 8 &&
                surface.bitsPerElement % 8 == 0;
    } else {
        // Partially resident surfaces need blocks that are alike wherever they lie. Depth needs depth order,
        // which colour targets with several fragments can't have.
        const bool depthOrder = mode.type == SwizzleType::Depth;
        valid = valid && IsTileable(surface.bitsPerElement) &&
                !(flags.partiallyResident && mode.IsSpreadByPosition()) && !(depthOrStencil && !depthOrder) &&
                !(flags.colorTarget && surface.fragments > 1 && depthOrder);
    }
    if (mode.block == SwizzleMode::Block::Bytes256) {
        valid = valid && !flags.partiallyResident && surface.kind != ResourceKind::Volume;
    }
    if (surface.fragments > 1) {
        // A block has room for all fragments of a pipe interleave.
        valid = valid && BlockLog2(surface.swizzleMode) >= config_.interleave + Log2(surface.fragments);
    }
    return valid && AcceptsSurface(surface) ? AddressingStatus::Success : AddressingStatus::InvalidParameter;
}

AddressingStatus SwizzledAddressing::ComputeSurfaceInfo(const SwizzledSurface& surface,
                                                        SwizzledLayout& layout) const {
    layout = {};
    const AddressingStatus status = ValidateSurfaceParams(surface);
    if (status != AddressingStatus::Success) return status;
    const SwizzledSurface complete = Complete(surface);
    layout.block =
        BlockOf(surface.kind, surface.swizzleMode, ElementLog2(surface.bitsPerElement), complete.fragments);
    if (complete.fragments == 1) {  // no equation tells fragments apart
        layout.equationIndex = GetEquationIndex(surface.kind, surface.swizzleMode, surface.bitsPerElement);
    }
    layout.firstTailLevel = complete.mipLevels;
    return LayOut(complete, layout);
}

/// Lays out surfaces that are linear or have blocks of 256 bytes. All levels of a slice follow each other.
void SwizzledAddressing::LayOutFlat(const SwizzledSurface& surface, uint32_t pitch, SwizzledLayout& layout) {
    layout.pitch = pitch;
    layout.height = AlignUp(surface.height, layout.block.Height());
    layout.depth = surface.slices;
    layout.baseAlign = 256;
    for (uint32_t i = 0; i < surface.mipLevels; ++i) {
        SwizzledMipLevel& level = layout.levels[i];
        level.pitch = pitch;
        level.height = AlignUp(MipSize(surface.height, i), layout.block.Height());
        level.depth = surface.kind == ResourceKind::Volume ? MipSize(surface.slices, i) : 1;
        level.offset = layout.sliceSize;
        level.levelOffset = layout.sliceSize * surface.slices;
        layout.sliceSize += uint64_t{surface.bitsPerElement / 8} * pitch * level.height;
    }
    layout.surfaceSize = surface.slices * layout.sliceSize;
}

/// Rounds the height such that one XOR value fits all of the right eye's picture, which follows below.
uint32_t SwizzledAddressing::AlignStereoHeight(const SwizzledSurface& surface, uint32_t height,
                                               SwizzledLayout& layout) const {
    // The right eye's picture begins at a multiple of the highest y bit that helps to choose pipe and bank.
    // Its rows have the lower y bits of the left eye's, then, and flip the highest either all or not at all.
    const BitRow row =
        FindPatternRow(surface.kind, surface.swizzleMode, ElementLog2(surface.bitsPerElement), 1);
    const auto rowBits = [&row](size_t bit) {
        return static_cast<uint32_t>(row[bit] >> kBitsPerAxis) & 0xFFFF;
    };
    uint32_t highest = 0;
    for (size_t bit = config_.interleave; bit < row.size(); ++bit) {
        highest = std::max(highest, std::bit_floor(rowBits(bit)));
    }
    if (highest < layout.block.Height()) return height;

    height = AlignUp(height, highest);
    // The right eye's picture begins where this bit is 1, which changes its pipes and banks.
    if (height / highest % 2 == 1) {
        for (size_t bit = config_.interleave; bit < row.size(); ++bit) {
            if (rowBits(bit) & highest) layout.rightEyeXor |= 1u << (bit - config_.interleave);
        }
    }
    return height;
}

/// Finds what all elements of a mip level share: its offset, its pattern, and the distances of its blocks.
AddressingStatus SwizzledAddressing::MapMipLevel(const SwizzledSurface& described, uint32_t mipLevel,
                                                 uint32_t pipeBankXor, SwizzledLevelMap& map) const {
    SwizzledLayout layout;
    const SwizzledSurface surface = Complete(described);
    if (ComputeSurfaceInfo(described, layout) != AddressingStatus::Success || mipLevel >= surface.mipLevels) {
        return AddressingStatus::InvalidParameter;
    }

    const SwizzledMipLevel& level = layout.levels[mipLevel];
    const uint32_t pitch = layout.chainPitch ? layout.chainPitch : level.pitch;
    map = {.size = AddressableSize(surface, layout, mipLevel), .offset = level.offset};
    if (Mode(surface.swizzleMode).block == SwizzleMode::Block::Linear) {
        map.columnStride = surface.bitsPerElement / 8;
        map.rowStride = map.columnStride * pitch;
        map.sliceStride = layout.sliceSize;
    } else {
        map.pattern = FindPatternRow(surface.kind, surface.swizzleMode, ElementLog2(surface.bitsPerElement),
                                     surface.fragments);
        map.block = layout.block;
        map.columnStride = uint64_t{1} << BlockLog2(surface.swizzleMode);
        map.rowStride = map.columnStride * (pitch >> layout.block.x);
        map.sliceStride = layout.sliceSize << layout.block.z;
    }
    return PlaceInBlock(surface, level, pipeBankXor, map);
}

AddressingStatus SwizzledAddressing::ComputeSurfaceAddress(const SwizzledAddressRequest& request,
                                                           uint64_t& offset) const {
    SwizzledLevelMap map;
    const AddressingStatus status = MapMipLevel(request.surface, request.mipLevel, request.pipeBankXor, map);
    if (status != AddressingStatus::Success) return status;
    if (!map.Contains(request.element)) return AddressingStatus::InvalidParameter;
    offset = map.Offset(request.element);
    return AddressingStatus::Success;
}

}  // namespace mmd
