#include "addressing/engine6_addressing.h"

#include <algorithm>
#include <bit>

#include "services/bytes.h"

// Layouts of graphics engine 6, for tile modes 0 to 15. Elements lie in micro tiles of 8 x 8. A macro tile
// has one of these for each bank of each pipe (channel) of the GPU's memory. Thick tiles hold four slices.

namespace mmd {
namespace {

using coord_bit::X;
using coord_bit::Y;

/// By how much the mode's macro tiles are narrower and higher than usual.
uint32_t GetMacroAspect(TileMode mode) {
    switch (mode) {
        case TileMode::MacroThinAspect2:
        case TileMode::MacroThinAspect2Swap: return 2;
        case TileMode::MacroThinAspect4:
        case TileMode::MacroThinAspect4Swap: return 4;
        default: return 1;
    }
}

/// The same mode without exchanged banks.
TileMode DropBankSwap(TileMode mode) {
    switch (mode) {
        case TileMode::MacroThinSwap: return TileMode::MacroThin;
        case TileMode::MacroThinAspect2Swap: return TileMode::MacroThinAspect2;
        case TileMode::MacroThinAspect4Swap: return TileMode::MacroThinAspect4;
        case TileMode::MacroThickSwap: return TileMode::MacroThick;
        case TileMode::Macro3dThinSwap: return TileMode::Macro3dThin;
        case TileMode::Macro3dThickSwap: return TileMode::Macro3dThick;
        default: return mode;
    }
}

/// The same mode with slices that begin on other banks, not on other pipes.
TileMode DropPipeShift(TileMode mode) {
    switch (mode) {
        case TileMode::Macro3dThin: return TileMode::MacroThin;
        case TileMode::Macro3dThick: return TileMode::MacroThick;
        case TileMode::Macro3dThinSwap: return TileMode::MacroThinSwap;
        case TileMode::Macro3dThickSwap: return TileMode::MacroThickSwap;
        default: return mode;
    }
}

}  // namespace

/// Returns the family's class. The oldest families pad the slices of cube maps only if callers ask for it.
uint32_t AddressingE6::ClassifyFamily(uint32_t familyId, uint32_t) {
    switch (familyId) {
        case 70:
        case 71:
        case 72:
        case 75: options_.plainCubes = true; return kFamily70;
        case 81:
        case 82:
        case 85: return kFamily81;
        default: return kUnknownFamily;
    }
}

/// Decodes the configuration register. Returns false for unknown codes.
bool AddressingE6::InitFromRegisters(const SurfaceAddressingCreateInput& input) {
    // A field of the register, by its first bit and length.
    const auto field = [&input](uint32_t first, uint32_t count) {
        return input.configWord >> first & ((1u << count) - 1);
    };
    const uint32_t pipeCode = field(1, 3), bankCode = field(4, 2), interleaveCode = field(6, 2);
    const uint32_t rowCode = field(8, 2), groupCode = field(11, 3), splitCode = field(14, 2);
    if (pipeCode > 3 || bankCode > 1 || interleaveCode > 1 || groupCode > 3) return false;
    pipes_ = 1 << pipeCode;
    banks_ = 4 << bankCode;
    pipeInterleave_ = 256 << interleaveCode;
    rowSize_ = 1024 << rowCode;
    widerBankRule_ = field(10, 1) != 0;
    groupSize_ = 128 << groupCode;
    splitSize_ = 1024 << splitCode;
    return true;
}

AddressingE6::MacroTile AddressingE6::GetMacroTile(TileMode mode) const {
    const uint32_t aspect = GetMacroAspect(mode);
    return {.width = banks_ * 8 / aspect, .height = pipes_ * 8 * aspect};
}

/// How a surface of macro tiles is aligned. Nothing for modes that this engine doesn't have.
std::optional<TileModeAddressing::MacroAlignments> AddressingE6::GetMacroAlignments(
    const LayoutRequest& request) const {
    if (static_cast<uint32_t>(request.tileMode) > 15) return std::nullopt;
    return ComputeMacroAlignments(request, request.tileMode);
}

/// How a surface of macro tiles in this mode is aligned. `pitch` and `height` are whole macro tiles.
TileModeAddressing::MacroAlignments AddressingE6::ComputeMacroAlignments(const LayoutRequest& request,
                                                                         TileMode mode) const {
    const uint32_t thickness = Thickness(mode);
    const uint32_t bits = request.bpp;
    const uint32_t samples = request.numSamples;
    const MacroTile tile = GetMacroTile(mode);
    // How many macro tiles side by side fill a pipe interleave: several if micro tiles are small.
    const uint32_t tilesPerInterleave = std::max(pipeInterleave_ / bits / (thickness * 8) / samples, 1u);
    const uint32_t tileBytes = MicroTileBytes(mode, bits, samples);
    const uint32_t macroBytes = bits * tile.height * tile.width / 8;

    MacroAlignments align{.pitch = AlignForDisplay(request.flags, tile.width * tilesPerInterleave),
                          .height = tile.height};
    const uint64_t rowBytes = uint64_t{bits} * align.pitch * tile.height / 8;
    // The base is aligned to the macro tiles that the pitch is aligned to, with all samples or four slices.
    // Splits of micro tiles are stored apart, so each has its share only.
    uint64_t base = thickness == 1 ? rowBytes * samples : std::max<uint64_t>(pipeInterleave_, rowBytes * 4);
    base /= std::max(tileBytes / splitSize_, 1u);
    // On the oldest chips, two macro tiles share a memory page, so an odd number of them gets one more.
    if (FamilyClass() == kFamily70 && base / macroBytes % 2 == 1) base += macroBytes;
    align.base = static_cast<uint32_t>(std::min<uint64_t>(base, UINT32_MAX));
    return align;
}

/// Replaces modes that don't work with the surface's samples, with depth, or with the GPU's memory: aspects 2
/// and 4 need a `splitSize_` of at least 2 and 4 pipe interleaves.
TileMode AddressingE6::AdjustTileMode(const LayoutRequest& request, TileMode mode) const {
    switch (mode) {
        case TileMode::MicroThin:
            if (request.numSamples > 1) mode = TileMode::MacroThin;
            break;
        case TileMode::MacroThinAspect2:
            if (pipeInterleave_ * 2 > splitSize_) mode = TileMode::MacroThin;
            break;
        case TileMode::MacroThinAspect2Swap:
            if (pipeInterleave_ * 2 > splitSize_) mode = TileMode::MacroThinSwap;
            break;
        case TileMode::MacroThinAspect4:
            if (pipeInterleave_ * 4 > splitSize_) mode = TileMode::MacroThinAspect2;
            break;
        case TileMode::MacroThinAspect4Swap:
            if (pipeInterleave_ * 4 > splitSize_) mode = TileMode::MacroThinAspect2Swap;
            break;
        default:
            if (request.flags.depth) mode = ThinMode(mode);
            break;
    }
    return pipes_ == 1 ? DropPipeShift(mode) : mode;
}

/// The tile mode that a surface or mip level gets. Small levels are micro-tiled.
TileMode AddressingE6::GetLevelTileMode(const LayoutRequest& request) const {
    TileMode mode = AdjustTileMode(request, request.tileMode);
    if (request.mipLevel == 0) return mode;
    mode = DropBankSwap(mode);
    if (IsMacroTiled(mode)) {
        // Macro tiles need a level that fills one, or several side by side if their micro tiles are small.
        const MacroTile tile = GetMacroTile(mode);
        const uint32_t tileBytes = MicroTileBytes(mode, request.bpp, request.numSamples);
        const uint32_t tilesPerInterleave = std::max(pipeInterleave_ / std::max(tileBytes, 1u), 1u);
        if (request.width < tile.width * tilesPerInterleave || request.height < tile.height) {
            mode = MicroModeFor(mode);
        }
    }
    if (request.numSlices < 4) mode = ThinMode(mode);
    return AdjustTileMode(request, mode);
}

/// Settles the tile mode, then lays the surface out as linear, micro-tiled or macro-tiled.
AddressingStatus AddressingE6::ComputeClassLayout(const LayoutRequest& request,
                                                  SurfaceLayoutOutput& output) const {
    const bool isWhole = std::has_single_bit(request.bpp) && std::has_single_bit(request.numSamples);
    output.tileInfo = request.tileInfo;
    output.tileType = request.tileType;
    if (static_cast<uint32_t>(request.tileMode) > 15 || (!IsLinear(request.tileMode) && !isWhole)) {
        return AddressingStatus::InvalidParameter;
    }
    const TileMode mode =
        request.flags.fragmentMask ? DropBankSwap(request.tileMode) : GetLevelTileMode(request);
    if (IsLinear(mode)) return LayOutLinear(request, mode, request.numSamples, output);
    if (IsMicroTiled(mode)) return LayOutMicro(request, mode, request.numSamples, output);

    if (request.mipLevel > 0 && Thickness(request.tileMode) > 1 && Thickness(mode) == 1) {
        // A thin level of a thick volume keeps macro tiles only if it would also fill the thick ones. Callers
        // expect this rule, even if it compares the width with a height.
        const MacroAlignments thick = ComputeMacroAlignments(request, request.tileMode);
        const uint32_t tilesPerInterleave = std::max(pipeInterleave_ / 8 / request.bpp, 1u);
        if (request.width < tilesPerInterleave * GetMacroTile(request.tileMode).height ||
            request.height < thick.height) {
            return LayOutMicro(request, TileMode::MicroThin, request.numSamples, output);
        }
    }
    return LayOutMacro(request, mode, output);
}

/// Lays out a macro-tiled surface, or a mip level of one.
AddressingStatus AddressingE6::LayOutMacro(const LayoutRequest& request, TileMode mode,
                                           SurfaceLayoutOutput& output) const {
    const uint32_t thickness = Thickness(mode);
    const uint32_t samples = request.numSamples;
    const MacroAlignments align = ComputeMacroAlignments(request, mode);
    const uint32_t swapWidth = GetBankSwapWidth(mode, request.bpp, samples, request.width);
    output.tileMode = mode;
    output.baseAlign = align.base;
    output.pitchAlign = std::max(align.pitch, swapWidth);
    output.heightAlign = align.height;
    output.depthAlign = thickness;
    Extent extent = PadDimensions(request, mode, output.pitchAlign, output.heightAlign);

    // On the oldest chips, two macro tiles share a memory page, so rows get an even number of them. A single
    // column stays if its number of tiles is odd.
    const uint32_t tileBytes = request.bpp * samples * 8;
    const bool oneTilePerInterleave =
        output.pitchAlign == GetMacroTile(mode).width && tileBytes >= pipeInterleave_;
    const bool isThinColor = thickness == 1 && !request.flags.depth;
    if (FamilyClass() == kFamily70 && isThinColor && oneTilePerInterleave && request.mipLevel == 0) {
        const uint64_t columns = extent.pitch / output.pitchAlign;
        const uint64_t rows = extent.height / output.heightAlign;
        if (columns % 2 == 1 && (columns > 1 || rows % 2 == 0)) extent.pitch += output.pitchAlign;
    }
    if (request.flags.stereo && output.stereoInfo) {
        extent.height = AlignUp(extent.height, GetEyeAlignment(output, mode, request.bpp, samples));
    }
    return StoreExtent(extent, request.bpp, samples, output);
}

/// After how many columns a bank-swapped mode exchanges its banks. 0 for other modes.
uint32_t AddressingE6::GetBankSwapWidth(TileMode mode, uint32_t bits, uint32_t samples,
                                        uint32_t width) const {
    if (!GetTileModeTraits(mode).bankSwapped) return 0;
    const uint32_t samplesPerSplit = splitSize_ / (bits * 8);
    const uint32_t splits = samplesPerSplit == 0 ? 1 : std::max(samples / samplesPerSplit, 1u);
    const uint32_t stored = Thickness(mode) > 1 ? 4 : samples;  // slices or samples of a tile
    const uint32_t storedBits = std::max(stored * bits / splits, 1u);
    // Start with the columns that fill a row of memory on each bank. If these are `least` or more, take
    // `least` instead or, if larger, the columns that fill a pipe interleave on each bank.
    uint32_t swapWidth = rowSize_ * banks_ / (GetMacroAspect(mode) * storedBits);
    const uint32_t least = std::max(groupSize_ / 2 / bits, 1u) * banks_ * 8;
    if (swapWidth >= least) swapWidth = std::max(least, pipeInterleave_ * banks_ / storedBits);
    while (swapWidth > 1 && swapWidth / 2 >= width) swapWidth /= 2;
    return swapWidth;
}

/// The coordinate bits whose XOR gives each bit of the pipe's number. Bits 0 to 2 are in a micro tile.
BitRow AddressingE6::GetPipeBits(const TileInfo&, bool) const {
    switch (pipes_) {
        case 2: return {X(3) ^ Y(3)};
        case 4: return {X(4) ^ Y(3), X(3) ^ Y(4)};
        case 8: return {X(5) ^ Y(3), X(4) ^ X(5) ^ Y(4), X(3) ^ Y(5)};
        default: return {};
    }
}

/// Builds the macro tile of a surface: the coordinate bits whose XOR gives each bit of an element's address.
std::optional<TiledBlock> AddressingE6::BuildMacroBlock(const PixelSurface& surface) const {
    if (static_cast<uint32_t>(surface.tileMode) > 15) return std::nullopt;
    const uint32_t thickness = Thickness(surface.tileMode);
    const uint32_t samplesLog2 = Log2(surface.numSamples);
    const BitRow tile =
        BuildMicroRow(surface.bpp, surface.tileType, thickness, samplesLog2, surface.samplesInnermost);
    if (tile.size() == 0) return std::nullopt;

    // Thin micro tiles of more than `splitSize_` bytes are split, and their parts stored apart. The address
    // bits from `splitAt` on are the number of the part. Addresses count bits, 2^3 in a byte.
    const std::span<const uint64_t> tileBits(tile);
    const size_t splitAt = thickness == 1 ? std::min<size_t>(tile.size(), 3 + Log2(splitSize_)) : tile.size();
    const std::span<const uint64_t> splitBits = tileBits.subspan(splitAt);
    const MacroTile macro = GetMacroTile(surface.tileMode);
    TiledBlock block{.row = BitRow(tileBits.first(splitAt)),
                     .widthLog2 = Log2(macro.width),
                     .heightLog2 = Log2(macro.height),
                     .slicesLog2 = Log2(thickness),
                     .samplesLog2 = samplesLog2};
    block.pipe = {.shift = 3 + Log2(pipeInterleave_), .log2 = Log2(pipes_)};
    block.bank = {.shift = block.pipe.shift + block.pipe.log2, .log2 = Log2(banks_)};
    // Small micro tiles of neighbouring macro tiles share a pipe interleave, so the block covers them all.
    while (block.row.size() < block.pipe.shift) block.row.Append(X(block.widthLog2++));

    // The bank's number, from the rows of macro tiles above the pipes and the columns of micro tiles.
    const uint32_t firstY = 3 + Log2(pipes_);
    BitRow bankBits;
    if (banks_ == 4) {
        bankBits = {Y(firstY + 1) ^ X(3), Y(firstY) ^ X(4)};
    } else {
        bankBits = {Y(firstY + 2) ^ X(3), Y(firstY + 1) ^ Y(firstY + 2) ^ X(4), Y(firstY) ^ X(5)};
    }
    if (widerBankRule_ && pipes_ == 8) bankBits[0] ^= banks_ == 4 ? X(5) : X(6);

    const uint32_t banksLog2 = block.bank.log2;
    const uint32_t swapWidth =
        GetBankSwapWidth(surface.tileMode, surface.bpp, surface.numSamples, surface.pitch);
    if (swapWidth != 0) {
        // The banks are exchanged in the order of a Gray code: 0, 1, 3, 2 and so on.
        const auto column = [&](uint32_t i) {
            const uint32_t bit = Log2(swapWidth) + i;
            return i < banksLog2 && bit >= Log2(macro.width) && bit < kBitsPerAxis ? X(bit) : 0;
        };
        for (uint32_t i = 0; i < banksLog2; ++i) bankBits[i] ^= column(i) ^ column(i + 1);
    }
    ShiftBanksBySplit(bankBits, splitBits);
    if (!PlaceFields(block, GetPipeBits(surface.tileInfo, /*plainPipes=*/false), bankBits, splitBits))
        return std::nullopt;
    return block;
}

}  // namespace mmd
