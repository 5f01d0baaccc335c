#include "addressing/family141_addressing.h"

#include <algorithm>

#include "addressing/element_format.h"

// Families 141 and 142 have 32 swizzle modes (swizzled_mode.h), which cut a surface into blocks and scatter
// the elements in each. Some bits of an offset choose the pipe and the bank, parallel parts of the GPU's
// memory. A pipe-bank XOR value on these bits lets a surface begin on others than its neighbours.

namespace mmd {
namespace {

constexpr uint32_t Modes(std::initializer_list<uint32_t> modes) {
    uint32_t mask = 0;
    for (const uint32_t mode : modes) mask |= 1u << mode;
    return mask;
}

}  // namespace

Family141Addressing::Family141Addressing(const SurfaceAddressingCreateInput& input)
    : SwizzledAddressing(input, 0xFFFFFFFF) {}  // all 32 modes

/// Notes early revisions, and returns the class of both families.
uint32_t Family141Addressing::ClassifyFamily(uint32_t familyId, uint32_t revision) {
    if (familyId == 141 && revision < 40) revision_ = Revision::Early141;
    if (familyId == 142 && revision >= 1 && revision <= 130) revision_ = Revision::Early142;
    return kFamily141;
}

/// Decodes the configuration register and builds the equations. Variable blocks can have 128 KiB to 1 MiB.
bool Family141Addressing::InitFromRegisters(const SurfaceAddressingCreateInput& input) {
    const std::optional<SwizzleConfig> config = SwizzleConfig::Decode(input.configWord);
    if (!config) return false;
    config_ = *config;
    varBlockLog2_ = std::clamp(input.varBlockLog2, 17u, 20u);
    BuildEquationTables();
    return true;
}

uint64_t Family141Addressing::GetMaxBaseAlignment() const {
    uint32_t most = kPartlyResidentAlignment;
    for (uint32_t mode = 0; mode < kSwizzleModeCount; ++mode) most = std::max(most, GetBlockAlignment(mode));
    return most;
}

/// Base alignment in bytes: the block on early revisions, else just up to the bits that choose the bank.
uint32_t Family141Addressing::GetBlockAlignment(uint32_t swizzleMode) const {
    if (!Mode(swizzleMode).spread) return 256;
    const uint32_t blockLog2 = BlockLog2(swizzleMode);
    if (revision_ != Revision::Other) return 1u << blockLog2;
    const XorBits bits = GetXorBits(swizzleMode);
    return 1u << std::min(blockLog2, config_.interleave + bits.pipe + bits.bank);
}

/// Whether blocks hold several slices: those of volumes in Z and S modes do.
bool Family141Addressing::IsThick(ResourceKind kind, uint32_t swizzleMode) const {
    const SwizzleMode mode = Mode(swizzleMode);
    return kind == ResourceKind::Volume && mode.block > SwizzleMode::Block::Linear &&
           (mode.type == SwizzleType::Depth || mode.type == SwizzleType::Standard);
}

/// Finds the value with which the n-th surface of a frame begins on another bank than its neighbours.
uint32_t Family141Addressing::ComputePipeBankXor(const PipeBankXorRequest& request) const {
    const auto [pipe, bank] = GetXorBits(request.swizzleMode);
    if (bank == 0) return 0;
    const uint32_t index = request.surfaceIndex & ((1u << bank) - 1);
    // Up to eight banks: surfaces are nearly half of the banks apart.
    if (bank < 4) {
        const uint32_t factor = bank == 1 ? 1 : (1u << (bank - 1)) - 1;
        return index * factor % (1u << bank) << pipe;
    }
    // Sixteen banks, the most there are, have an order for elements up to 32 bits, and one for wider ones.
    constexpr uint8_t kNarrow[] = {0, 7, 4, 3, 8, 15, 12, 11, 1, 6, 5, 2, 9, 14, 13, 10};
    constexpr uint8_t kWide[] = {0, 7, 8, 15, 4, 3, 12, 11, 1, 6, 9, 14, 5, 2, 13, 10};
    const uint32_t bits = request.flags.fragmentMask ? FragmentMaskBits(request.samples, request.fragments)
                                                     : GetElementFormat(request.format).ElementBits();
    return uint32_t{(bits <= 32 ? kNarrow : kWide)[index]} << pipe;
}

/// Finds the offset from which one slice of a mip level can be used as a surface of its own.
uint64_t Family141Addressing::ComputeSubresourceOffset(const SubresourceOffsetRequest& request) const {
    // `blockOffset` leads to the level's first block, `tailOffset` from there to the level. In the block, the
    // slice begins at `tailOffset ^ inBlock`: at 0x900 for 0x800 and 0x100. But a surface made of it XORs its
    // own offsets with `inBlock`, too. To have its offset 0 at 0x900, it must begin 0x100 earlier, at 0x800.
    const uint64_t inBlock = uint64_t{ComputeSlicePipeBankXor(request.slice)} << config_.interleave;
    return request.slice.slice * request.sliceSize + (request.tailOffset ^ inBlock) + request.blockOffset -
           inBlock;
}

/// Whether the surface may have its swizzle mode. Only planes can have several fragments, depth, a display or
/// two eyes; neither fragments nor two eyes go with mip levels.
bool Family141Addressing::AcceptsSurface(const SwizzledSurface& surface) const {
    const SwizzledSurfaceFlags& flags = surface.flags;
    const SwizzleMode mode = Mode(surface.swizzleMode);
    const bool onDisplay = flags.display || flags.rotatedDisplay;
    const bool manyFragments = surface.fragments > 1;
    const bool manyLevels = surface.mipLevels > 1;
    if (mode.block == SwizzleMode::Block::Bytes256 && manyLevels) return false;
    if (mode.block == SwizzleMode::Block::Variable && flags.partiallyResident) return false;

    // Lines are linear. Volumes can't have Render modes, which store rotated pictures on these families.
    if (surface.kind != ResourceKind::Plane) {
        const bool modeFits =
            surface.kind == ResourceKind::Volume
                ? mode.block == SwizzleMode::Block::Linear || mode.type != SwizzleType::Render
                : mode.block == SwizzleMode::Block::Linear;
        return modeFits && !manyFragments && !flags.depth && !flags.stencil && !onDisplay && !flags.stereo;
    }
    if ((manyFragments || flags.stereo) && manyLevels) return false;
    if (flags.stereo && manyFragments) return false;
    // There is no rotated order for elements of 128 bits.
    if (mode.block != SwizzleMode::Block::Linear && mode.type == SwizzleType::Render &&
        surface.bitsPerElement > 64) {
        return false;
    }
    return !onDisplay || CanDisplay(surface.swizzleMode, surface.bitsPerElement);
}

/// Whether displays can read this mode. Those of later revisions read none.
bool Family141Addressing::CanDisplay(uint32_t swizzleMode, uint32_t bitsPerElement) const {
    // Sets of modes, by the bits of an element.
    uint32_t upTo64Bits = 0;
    uint32_t only32Bits = 0;
    uint32_t only64Bits = 0;
    if (revision_ == Revision::Early141) {
        upTo64Bits = Modes({0, 6, 7, 10, 11, 14, 15, 22, 23, 26, 27, 30, 31});
        only32Bits = Modes({2, 3});
    } else if (revision_ == Revision::Early142) {
        upTo64Bits = Modes({0, 5, 9, 13, 21, 25, 29});
        only64Bits = Modes({6, 10, 14, 22, 26, 30});
    }
    const uint32_t modes = (bitsPerElement <= 64 ? upTo64Bits : 0) | (bitsPerElement == 32 ? only32Bits : 0) |
                           (bitsPerElement == 64 ? only64Bits : 0);
    return modes >> swizzleMode & 1;
}

}  // namespace mmd
