#include "addressing/engine10_addressing.h"

#include <algorithm>
#include <bit>

// Layouts of graphics engine 10 on family 110. Elements lie in micro tiles of 8 x 8, which macro tiles spread
// over the pipes (channels) of the GPU's memory and their banks. Thick tiles hold several slices. Partially
// resident (prt) surfaces have tiles of 64 KiB. The GPU has a table of tile modes for certain surfaces.

namespace mmd {
namespace {

using coord_bit::X;
using coord_bit::Y;

/// Decodes the tile mode in a row of the table. Codes that aren't listed equal the values of TileMode.
TileMode DecodeTileMode(uint32_t code) {
    switch (code) {
        case 8: return TileMode::MacroExtraThick;
        case 14: return TileMode::Macro3dExtraThick;
        case 15: return TileMode::PlainThin;
        default: return static_cast<TileMode>(code);
    }
}

}  // namespace

/// Decodes the memory registers and the tile-mode table. Each of its rows is a register.
bool AddressingE10::InitFromRegisters(const SurfaceAddressingCreateInput& input) {
    maxSamples_ = 16;
    tileModeCount_ = input.tileModeRegCount != 0 ? input.tileModeRegCount : kMaxTileModes;
    if (!InitMemory(input) || !input.tileModeRegs || tileModeCount_ > kMaxTileModes) return false;
    pipes_ = input.revision < 40 ? 8 : input.revision < 70 ? 4 : 2;  // chips of the family differ in that
    for (uint32_t i = 0; i < tileModeCount_; ++i) {
        const uint32_t word = input.tileModeRegs[i];
        tileModes_[i] = {.mode = DecodeTileMode(word >> 2 & 15),
                         .type = static_cast<TileType>(word & 3),
                         .info = {.banks = 2u << (word >> 20 & 3),
                                  .bankWidth = 1u << (word >> 14 & 3),
                                  .bankHeight = 1u << (word >> 16 & 3),
                                  .macroAspect = 1u << (word >> 18 & 3),
                                  .tileSplitBytes = 64u << (word >> 11 & 7),
                                  .pipeConfig = (word >> 6 & 31) + 1}};
    }
    BuildEquations();
    return true;
}

/// The largest base alignment of any surface, which is the size of the largest macro tile.
uint64_t AddressingE10::GetMaxBaseAlignment() const {
    const uint32_t pipes = GetPipes(tileModes_[0].info);
    uint64_t largest = kPrtTileBytes;
    for (const TableEntry& entry : std::span(tileModes_).first(tileModeCount_)) {
        if (!IsMacroTiled(entry.mode) || GetTileModeTraits(entry.mode).prt) continue;
        const TileInfo& info = entry.info;
        const uint32_t bankBytes =
            std::max(info.tileSplitBytes * info.bankWidth * info.bankHeight, pipeInterleave_);
        largest = std::max(largest, uint64_t{bankBytes} * info.banks * pipes);
    }
    return largest;
}

/// Turns tile parameters into the codes that registers hold. These count `pipeConfig` from 0, not from 1.
AddressingStatus AddressingE10::TileInfoToRegisterFields(const TileInfo& info, TileInfo& codes) const {
    const AddressingStatus status = BankedAddressing::TileInfoToRegisterFields(info, codes);
    if (info.pipeConfig == 0) return AddressingStatus::InvalidParameter;
    codes.pipeConfig = info.pipeConfig - 1;
    return status;
}

AddressingStatus AddressingE10::RegisterFieldsToTileInfo(const TileInfo& codes, TileInfo& info) const {
    const AddressingStatus status = BankedAddressing::RegisterFieldsToTileInfo(codes, info);
    info.pipeConfig = codes.pipeConfig + 1;
    return status;
}

/// The number of pipes that the surface's pipe configuration uses. Without one, the GPU's.
uint32_t AddressingE10::GetPipes(const TileInfo& info) const {
    const uint32_t config = info.pipeConfig;
    if (config == 1) return 2;
    if (config >= 5 && config <= 8) return 4;
    if (config >= 9 && config <= 15) return 8;
    return config == 17 || config == 18 ? 16 : pipes_;
}

/// The rule of each pipe configuration: the coordinate bits whose XOR gives each bit of the pipe's number.
/// Bits 0 to 2 of a coordinate are inside a micro tile, which lies on one pipe.
BitRow AddressingE10::GetPipeBits(const TileInfo& info, bool) const {
    BitRow bits;
    switch (info.pipeConfig) {
        case 1: return {X(3) ^ Y(3)};
        case 5: return {X(4) ^ Y(3), X(3) ^ Y(4)};
        case 6: return {X(3) ^ Y(3) ^ X(4), X(4) ^ Y(4)};
        case 7: return {X(3) ^ Y(3) ^ X(4), X(4) ^ Y(5)};
        case 8: return {X(3) ^ Y(3) ^ X(5), X(5) ^ Y(5)};
        case 9: return {X(4) ^ Y(3) ^ X(5), X(3) ^ Y(5), X(4) ^ Y(4)};
        case 10: return {X(4) ^ Y(3) ^ X(5), X(3) ^ Y(4), X(4) ^ Y(5)};
        case 11: return {X(4) ^ Y(3) ^ X(5), X(3) ^ Y(4), X(5) ^ Y(5)};
        case 12: return {X(3) ^ Y(3) ^ X(4), X(5) ^ Y(4), X(4) ^ Y(5)};
        case 13: return {X(3) ^ Y(3) ^ X(4), X(4) ^ Y(4), X(5) ^ Y(5)};
        case 14: return {X(3) ^ Y(3) ^ X(4), X(4) ^ Y(6), X(5) ^ Y(5)};
        case 15: return {X(3) ^ Y(3) ^ X(5), X(6) ^ Y(5), X(5) ^ Y(6)};
        case 17: bits = {X(4) ^ Y(3), X(3) ^ Y(4), X(5) ^ Y(6), X(6) ^ Y(5)}; break;
        case 18: bits = {X(3) ^ Y(3) ^ X(4), X(4) ^ Y(4), X(5) ^ Y(6), X(6) ^ Y(5)}; break;
        default: return {};
    }
    // The latest chips of family 130 number the same 16 pipes differently.
    return rotatesPipeBits_ ? BitRow{bits[1], bits[2], bits[3], bits[0]} : bits;
}

/// Coordinate bits that are XORed onto the lowest bit of a bank's number. There are some in the two pipe
/// configurations in which bit 4 of x doesn't help to choose the pipe, if `bankWidth` is 1.
uint64_t AddressingE10::GetBankParity(const TileInfo& info) const {
    const bool wideStep = info.pipeConfig == 8 || info.pipeConfig == 15;
    return wideStep && info.bankWidth == 1 ? X(4) ^ X(5) : 0;
}

AddressingE10::TableTile AddressingE10::GetTableTile(uint32_t index, const SurfaceLayoutFlags&, uint32_t,
                                                     uint32_t) const {
    return {.info = tileModes_[index].info};
}

bool AddressingE10::HoldsTile(const TableEntry& entry, TileType, const TileInfo& info) const {
    return entry.info == info;
}

/// The table's row with such tiles, or kNoIndex. Prefers row `current`, even in another order (`type`).
uint32_t AddressingE10::FindTileIndex(TileMode mode, TileType type, const TileInfo& info,
                                      uint32_t current) const {
    if (mode == TileMode::LinearGeneral) return kLinearGeneralIndex;
    const auto serves = [&](const TableEntry& entry) {
        return entry.mode == mode && (!IsMacroTiled(mode) || HoldsTile(entry, type, info));
    };
    if (current < tileModeCount_ && serves(tileModes_[current])) return current;
    for (uint32_t i = 0; i < tileModeCount_; ++i) {
        if (serves(tileModes_[i]) && (IsLinear(mode) || tileModes_[i].type == type)) return i;
    }
    return kNoIndex;
}

/// Gives a mip level the width that follows from the pitch of level 0.
void AddressingE10::AdjustLayoutInput(LayoutRequest& request) const {
    if (request.mipLevel == 0 || request.basePitch == 0) return;
    request.width = std::max(request.basePitch >> std::min(request.mipLevel, 31u), 1u);
}

/// Takes the tile mode, type and parameters from row `request.tileIndex` of the table. Surfaces in the mode
/// LinearGeneral have no row, and get the smallest parameters.
AddressingStatus AddressingE10::ResolveTileIndex(LayoutRequest& request, uint32_t& macroModeIndex) const {
    if (request.tileIndex == kLinearGeneralIndex) {
        if (FamilyClass() == kFamily110) {  // on later families the request's own mode holds
            request.tileMode = TileMode::LinearGeneral;
            request.tileType = TileType::Display;
        }
        request.tileInfo = {.banks = 2,
                            .bankWidth = 1,
                            .bankHeight = 1,
                            .macroAspect = 1,
                            .tileSplitBytes = 64,
                            .pipeConfig = 1};
        return AddressingStatus::Success;
    }
    if (request.tileIndex >= tileModeCount_) return AddressingStatus::InvalidParameter;
    const uint32_t samples = request.numFrags != 0 ? request.numFrags : request.numSamples;
    const TableTile tile = GetTableTile(request.tileIndex, request.flags, request.bpp, samples);
    request.tileMode = tileModes_[request.tileIndex].mode;
    request.tileType = tileModes_[request.tileIndex].type;
    request.tileInfo = tile.info;
    macroModeIndex = tile.macroModeIndex;
    return AddressingStatus::Success;
}

/// Replaces partially resident modes by ordinary ones with a flag, as this family's table lacks them.
void AddressingE10::PrepareTileMode(LayoutRequest& request) const {
    switch (request.tileMode) {
        case TileMode::PrtThin: request.tileMode = TileMode::MacroThin; break;
        case TileMode::PrtThick:
        case TileMode::PrtMacroThick: request.tileMode = TileMode::MacroThick; break;
        case TileMode::Prt3dThick: request.tileMode = TileMode::Macro3dThick; break;
        default: return;  // also PrtMacroThin and Prt3dThin
    }
    request.flags.prt = true;
}

/// Picks a tile mode: thick for volumes with enough slices, else thin. OptimizeTileMode may improve on it.
void AddressingE10::ChooseTileMode(LayoutRequest& request) const {
    SurfaceLayoutFlags& flags = request.flags;
    flags.texture = true;  // for all surfaces: lets OptimizeTileMode choose smaller tiles to save space
    request.tileMode = TileMode::MacroThin;
    if (flags.volume) {
        request.tileType = TileType::Thin;
        if (request.numSlices >= 4) request.tileMode = TileMode::MacroThick;
        if (request.numSlices >= 8) request.tileMode = TileMode::MacroExtraThick;
    } else if (flags.depth || flags.stencil) {
        request.tileType = TileType::Depth;
    } else {
        const bool wide = request.bpp > 32 && !flags.display && !flags.displayMinPitch;
        request.tileType = wide ? TileType::Thin : TileType::Display;
    }
    if (flags.prt) {
        request.tileMode = TileMode::MacroThin;
        request.tileType = std::max(request.tileType, TileType::Thin);  // never in display order
    }
    OptimizeTileMode(request);
    PrepareTileMode(request);
}

void AddressingE10::ChoosePrtMode(LayoutRequest& request) const {
    const bool isDepth = request.flags.depth || request.flags.stencil;
    request.tileMode = TileMode::MacroThin;
    request.tileType = isDepth ? TileType::Depth : TileType::Thin;
    request.flags.prt = true;
}

/// Uses micro tiles if all slices and levels must be tiled alike. A single thin slice keeps macro tiles.
void AddressingE10::OptimizeClassTileMode(LayoutRequest& request) const {
    if (!IsMacroTiled(request.tileMode) || !request.flags.arrayTiling || request.numSamples > 1) return;
    if (Thickness(request.tileMode) > 1) {
        request.tileMode = TileMode::MicroThick;
    } else {
        request.tileMode = request.numSlices > 1 ? TileMode::MicroThin : TileMode::MacroThin;
    }
}

/// Lays the surface out, then finds the row of the tile-mode table and the equation that describe the result.
AddressingStatus AddressingE10::ComputeClassLayout(const LayoutRequest& request,
                                                   SurfaceLayoutOutput& output) const {
    output.tileIndex = request.tileIndex;
    const AddressingStatus status = BankedAddressing::ComputeClassLayout(request, output);
    if (status != AddressingStatus::Success) return status;

    // The row may no longer fit: mip levels can have another tile mode, and tile parameters were rounded.
    if (!request.flags.keepTileIndex) {
        output.tileIndex = FindTileIndex(output.tileMode, output.tileType, output.tileInfo, output.tileIndex);
    }
    FindEquation(request, output);
    return AddressingStatus::Success;
}

/// Uses the tile parameters that the caller gave, or a row of the table that serves such surfaces.
void AddressingE10::ChooseTileInfo(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                   SurfaceLayoutOutput& output) const {
    const SurfaceLayoutFlags& flags = request.flags;
    // The table has no rows in display order for these surfaces.
    const bool needsThinOrder =
        !IsLinear(mode) && (request.bpp == 128 || Thickness(mode) > 1 || flags.fragmentMask || flags.prt);
    output.tileType = flags.depth || flags.stencil ? TileType::Depth
                      : needsThinOrder             ? TileType::Thin
                                                   : request.tileType;
    output.prt = flags.prt;
    if (request.tileInfo != TileInfo{}) {
        output.tileInfo = request.tileInfo;
        // Row 0 of the table serves stencil surfaces.
        if (flags.stencil && request.tileInfo.tileSplitBytes == 0) output.tileInfo = tileModes_[0].info;
        // A row with another order of elements doesn't describe the surface.
        const bool hasEntry = output.tileIndex < tileModeCount_;
        if (hasEntry && tileModes_[output.tileIndex].type != output.tileType) output.tileIndex = kNoIndex;
        return;
    }
    const std::optional<uint32_t> entry = ChooseTableEntry(request, mode, output.tileType, samples);
    output.tileIndex = kNoIndex;
    if (!entry) return;
    output.tileIndex = mode == TileMode::LinearGeneral ? kLinearGeneralIndex : *entry;
    output.tileInfo = tileModes_[*entry].info;
    output.tileType = tileModes_[*entry].type;
}

/// The table row for a surface, or nothing. The kernel driver writes the table in this fixed order:
///   0, 1, 2  macro-tiled depth of 1, up to 4, 8 samples      13         micro-tiled
///   3        other macro-tiled depth                         14 to 17   macro-tiled: 8, 16, 32, more bits
///   3, 6     partially resident depth: 16, 32 bits           18         micro-tiled with four slices
///   5, 7     the same, multisampled                          19, 20     macro-tiled with eight, four slices
///   4, 8     micro-tiled depth, linear                       21 to 25   partially resident: 8 to 128 bits
///   9        micro-tiled for displays                        23-25, 30  the same, multisampled: 8 to 64 bits
///   10 to 12 macro-tiled for displays: 8, 16, more bits      26 to 30   partially resident, several slices
std::optional<uint32_t> AddressingE10::ChooseTableEntry(const LayoutRequest& request, TileMode mode,
                                                        TileType type, uint32_t samples) const {
    const SurfaceLayoutFlags& flags = request.flags;
    const uint32_t thickness = Thickness(mode);
    const bool isDepth = flags.depth || flags.stencil;
    const uint32_t size = std::countr_zero(std::max(request.bpp / 8, 1u));  // 0 to 4 for 1 to 16 bytes
    if (IsLinear(mode)) return kLinearEntry;
    if (IsMicroTiled(mode)) {
        if (isDepth) return 4;
        if (type == TileType::Display) return 9;
        return thickness == 1 ? 13 : 18;
    }
    if (flags.prt) {
        if (isDepth) {
            if (size != 1 && size != 2) return std::nullopt;
            if (size == 1) return samples == 1 ? 3 : 5;
            return samples == 1 ? 6 : 7;
        }
        if (samples == 1) return (thickness == 1 ? 21 : 26) + size;
        if (size > 3) return std::nullopt;
        return size == 3 ? 30 : 23 + size;
    }
    if (isDepth) {
        if (!flags.depthSampleIndex) return 3;
        if (flags.stencil || samples == 1) return 0;
        if (samples > 8) return 3;
        return samples == 8 ? 2 : 1;
    }
    if (flags.fragmentMask && thickness == 1) {
        const uint32_t maskBits = request.bpp * samples;
        if (maskBits < 8 || maskBits > 64) return std::nullopt;
        return 14 + std::countr_zero(maskBits / 8);
    }
    if (type == TileType::Display) return 10 + std::min(size, 2u);
    if (thickness == 1) return 14 + std::min(size, 3u);
    return thickness == 4 ? 20 : 19;
}

/// Aligns partially resident surfaces to whole tiles of 64 KiB.
void AddressingE10::AdjustMacroAlignments(const LayoutRequest& request, TileMode, uint32_t samples,
                                          SurfaceLayoutOutput& output) const {
    const uint32_t bytes = output.blockHeight * output.blockWidth * request.bpp * samples / 8;
    if (request.mipLevel > 0 || !request.flags.prt || bytes >= kPrtTileBytes) return;
    output.pitchAlign *= kPrtTileBytes / bytes;
    output.baseAlign *= kPrtTileBytes / bytes;
}

}  // namespace mmd
