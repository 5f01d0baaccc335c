#include "addressing/family143_addressing.h"

#include <algorithm>

#include "addressing/pattern_tables.h"
#include "addressing/swizzled_equation.h"

// A swizzle mode's pattern says which coordinate bits are XORed to give each bit of an element's offset in a
// block. Names of pattern tables begin with the block's size and end with the mode's letters: Z depth, S
// standard, D display, R render target; X and T modes are spread over the pipes (channels) of GPU memory.

namespace mmd {
namespace {

// The swizzle modes that surfaces of each kind may have: bit n stands for mode n.
constexpr uint32_t kLineModes = 0x9000001;    // 0 (linear), kDepthMode and kRenderMode
constexpr uint32_t kPlaneModes = 0xF660667;   // these, and all S and D modes
constexpr uint32_t kVolumeModes = 0xF220221;  // these, S modes from 4 KiB on, and of the D modes 26

uint32_t ModesFor(ResourceKind kind) {
    switch (kind) {
        case ResourceKind::Line: return kLineModes;
        case ResourceKind::Plane: return kPlaneModes;
        case ResourceKind::Volume: return kVolumeModes;
    }
    return 0;
}

}  // namespace

Family143Addressing::Family143Addressing(const SurfaceAddressingCreateInput& input)
    : SwizzledAddressing(input, kPlaneModes) {}

uint32_t Family143Addressing::ClassifyFamily(uint32_t, uint32_t) { return kFamily143; }

/// Decodes the configuration register, builds the equations. False for interleaves that the tables lack.
bool Family143Addressing::InitFromRegisters(const SurfaceAddressingCreateInput& input) {
    const std::optional<SwizzleConfig> config = SwizzleConfig::Decode(input.configWord);
    if (!config || config->interleave >= kPatternInterleaveLog2 + kPatternInterleaves) return false;
    config_ = *config;
    BuildEquationTables();
    return true;
}

uint64_t Family143Addressing::GetMaxBaseAlignment() const { return 65536; }

/// Whether blocks hold several slices: those of volumes in S and D modes do.
bool Family143Addressing::IsThick(ResourceKind kind, uint32_t swizzleMode) const {
    const SwizzleMode mode = Mode(swizzleMode);
    return kind == ResourceKind::Volume && mode.block > SwizzleMode::Block::Linear &&
           (mode.type == SwizzleType::Standard || mode.type == SwizzleType::Display);
}

/// The row of the mode's table for such elements and this GPU's pipes. Empty if there is none.
BitRow Family143Addressing::FindPatternRow(ResourceKind kind, uint32_t swizzleMode, uint32_t elementLog2,
                                           uint32_t fragments) const {
    if (elementLog2 >= kPatternElementSizes) return {};
    // Tables of X and T modes have rows for each memory layout and element size, others just for each size.
    const auto row = [&](const auto& table) {
        const bool plain = table.size() == kPatternElementSizes;
        return BitRow(
            table[plain ? elementLog2 : PipePatternRow(config_.interleave, config_.pipes, elementLog2)]);
    };
    if (kind == ResourceKind::Volume) {
        switch (swizzleMode) {
            case 5: return row(kPattern4kS3D);
            case 9: return row(kPattern64kS3D);
            case 17: return row(kPattern64kST3D);
            case 21: return row(kPattern4kSX3D);
            case kDepthMode: return row(kPattern64kZX[0]);
            case 25: return row(kPattern64kSX3D);
            case 26: return row(kPattern64kDX3D);
            case kRenderMode: return row(kPattern64kRX[0]);
            default: return {};
        }
    }
    // Index of the table for 1, 2, 4 or 8 fragments.
    const size_t byFragments = fragments == 1 ? 0 : fragments == 2 ? 1 : fragments == 4 ? 2 : 3;
    switch (swizzleMode) {
        case 1: return row(kPattern256bS);
        case 2: return row(kPattern256bD);
        case 5: return row(kPattern4kS);
        case 6: return row(kPattern4kD);
        case 9: return row(kPattern64kS);
        case 10: return row(kPattern64kD);
        case 17: return row(kPattern64kST);
        case 18: return row(kPattern64kDT);
        case 21: return row(kPattern4kSX);
        case 22: return row(kPattern4kDX);
        case kDepthMode: return row(kPattern64kZX[byFragments]);
        case 25: return row(kPattern64kSX);
        case 26: return row(kPattern64kDX);
        case kRenderMode: return row(kPattern64kRX[byFragments]);
        default: return {};
    }
}

/// Turns the mode's pattern into an equation for callers. Returns nothing if there is no pattern.
std::optional<AddressEquation> Family143Addressing::BuildEquation(ResourceKind kind, uint32_t swizzleMode,
                                                                  uint32_t elementLog2) const {
    const BitRow row = FindPatternRow(kind, swizzleMode, elementLog2, /*fragments=*/1);
    if (row.size() == 0) return std::nullopt;
    return MakeEquation(row, elementLog2, BlockOf(kind, swizzleMode, elementLog2, /*fragments=*/1));
}

/// Finds the value that starts a frame's n-th surface on another pipe than the last. 0 except in X modes.
uint32_t Family143Addressing::ComputePipeBankXor(const PipeBankXorRequest& request) const {
    if (!Mode(request.swizzleMode).IsSpreadByPosition()) return 0;
    const uint32_t bits =
        std::min(BlockLog2(request.swizzleMode) - config_.interleave, config_.pipes + config_.engines);
    return request.surfaceIndex & ((1u << bits) - 1);
}

/// The offset from which a mip level's slice can be a surface of its own; for small ones, the mip tail's.
uint64_t Family143Addressing::ComputeSubresourceOffset(const SubresourceOffsetRequest& request) const {
    return request.slice.slice * request.sliceSize + request.blockOffset;
}

/// Whether the surface's kind allows its swizzle mode, fragments, mip levels and uses.
bool Family143Addressing::AcceptsSurface(const SwizzledSurface& surface) const {
    const SwizzledSurfaceFlags& flags = surface.flags;
    const bool manyFragments = surface.fragments > 1;
    if (!(ModesFor(surface.kind) >> surface.swizzleMode & 1)) return false;
    if (manyFragments && surface.swizzleMode != kDepthMode && surface.swizzleMode != kRenderMode)
        return false;
    switch (surface.kind) {
        case ResourceKind::Line: return !manyFragments && !flags.display && !flags.stereo;
        case ResourceKind::Plane:
            return !((manyFragments || flags.stereo) && surface.mipLevels > 1) &&
                   !(flags.stereo && manyFragments);
        case ResourceKind::Volume:
            return !manyFragments && !flags.depth && !flags.stencil && !flags.display && !flags.stereo;
    }
    return false;
}

}  // namespace mmd
