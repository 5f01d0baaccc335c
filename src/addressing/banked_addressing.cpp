#include "addressing/banked_addressing.h"

#include <algorithm>
#include <bit>

#include "addressing/element_format.h"
#include "services/bytes.h"

// Macro-tiled surfaces of engines 8 and 10. Elements lie in micro tiles of 8 x 8, which macro tiles spread
// over the pipes (channels) of the GPU's memory and their banks. Thick tiles hold several slices of a volume.

namespace mmd {
namespace {

/// Gives `first`, its double and so on the register codes 0 to `count` - 1. False and code 0 for others.
bool EncodeField(uint32_t value, uint32_t first, uint32_t count, uint32_t& code) {
    const bool valid = std::has_single_bit(value) && value >= first && value / first < 1u << count;
    code = valid ? Log2(value / first) : 0;
    return valid;
}

/// Turns a register code into the tile parameter. Returns false and the first value for unknown codes.
bool DecodeField(uint32_t code, uint32_t first, uint32_t count, uint32_t& value) {
    value = code < count ? first << code : first;
    return code < count;
}

}  // namespace

/// Whether all tile parameters have values that registers know.
bool BankedAddressing::HasValidShape(const TileInfo& info) {
    const auto isBankSize = [](uint32_t size) { return std::has_single_bit(size) && size <= kMaxBankSize; };
    return std::has_single_bit(info.banks) && info.banks >= 2 && info.banks <= 16 &&
           isBankSize(info.bankWidth) && isBankSize(info.bankHeight) && isBankSize(info.macroAspect) &&
           info.macroAspect <= info.banks && std::has_single_bit(info.tileSplitBytes) &&
           info.tileSplitBytes >= 64;
}

AddressingStatus BankedAddressing::TileInfoToRegisterFields(const TileInfo& info, TileInfo& codes) const {
    bool valid = EncodeField(info.banks, /*first=*/2, /*count=*/4, codes.banks);
    valid &= EncodeField(info.bankWidth, 1, 4, codes.bankWidth);
    valid &= EncodeField(info.bankHeight, 1, 4, codes.bankHeight);
    valid &= EncodeField(info.macroAspect, 1, 4, codes.macroAspect);
    valid &= EncodeField(info.tileSplitBytes, 64, 7, codes.tileSplitBytes);
    codes.pipeConfig = info.pipeConfig;
    return valid ? AddressingStatus::Success : AddressingStatus::InvalidParameter;
}

AddressingStatus BankedAddressing::RegisterFieldsToTileInfo(const TileInfo& codes, TileInfo& info) const {
    bool valid = DecodeField(codes.banks, /*first=*/2, /*count=*/4, info.banks);
    valid &= DecodeField(codes.bankWidth, 1, 4, info.bankWidth);
    valid &= DecodeField(codes.bankHeight, 1, 4, info.bankHeight);
    valid &= DecodeField(codes.macroAspect, 1, 4, info.macroAspect);
    valid &= DecodeField(codes.tileSplitBytes, 64, 7, info.tileSplitBytes);
    info.pipeConfig = codes.pipeConfig;
    return valid ? AddressingStatus::Success : AddressingStatus::InvalidParameter;
}

/// Decodes pipe interleave, row size and the banks of all ranks. False for codes without a meaning.
bool BankedAddressing::InitMemory(const SurfaceAddressingCreateInput& input) {
    const uint32_t interleaveCode = input.configWord >> 4 & 7;
    const uint32_t rowSizeCode = input.configWord >> 28 & 3;
    if (interleaveCode > 1 || rowSizeCode > 2 || input.bankCode > 2 || input.rankCode > 1) return false;
    pipeInterleave_ = 256 << interleaveCode;
    rowSize_ = 1024 << rowSizeCode;
    banks_ = std::min(4u << input.bankCode << input.rankCode, 16u);
    return true;
}

/// Values stored for each pixel. From later engine 8 on: its fragments, which can be fewer than its samples.
uint32_t BankedAddressing::GetStoredSamples(const LayoutRequest& request) const {
    return FamilyClass() >= kLateEngine8 && request.numFrags != 0 ? request.numFrags : request.numSamples;
}

std::optional<TileModeAddressing::MacroAlignments> BankedAddressing::GetMacroAlignments(
    const LayoutRequest& request) const {
    SurfaceLayoutOutput output{.tileInfo = request.tileInfo,
                               .tileIndex = options_.useTileIndex ? request.tileIndex : kNoIndex,
                               .macroModeIndex = kNoIndex};
    const uint32_t samples = GetStoredSamples(request);
    ChooseTileInfo(request, request.tileMode, samples, output);
    if (!ComputeMacroAlignments(request, request.tileMode, samples, output)) return std::nullopt;
    return MacroAlignments{
        .pitch = output.pitchAlign, .height = output.heightAlign, .base = output.baseAlign};
}

/// Rounds the output's tile parameters until they work, then fills in the alignments. False if none work.
bool BankedAddressing::ComputeMacroAlignments(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                              SurfaceLayoutOutput& output) const {
    TileInfo& info = output.tileInfo;
    if (!HasValidShape(info) || !CheckTileInfo(info) || !std::has_single_bit(request.bpp) ||
        !std::has_single_bit(samples)) {
        return false;
    }
    const uint32_t pipes = GetPipes(info);
    const uint32_t tileBytes =
        std::max(std::min(info.tileSplitBytes, MicroTileBytes(mode, request.bpp, samples)), 1u);
    // Bytes on a pipe before addresses move on to the next bank. A macro tile's part on a bank takes at least
    // as many. So does a row of its micro tiles on all pipes, but only with one sample.
    const uint32_t bankInterleave = pipeInterleave_ * bankInterleave_;
    info.bankHeight = std::max(info.bankHeight, bankInterleave / (tileBytes * info.bankWidth));
    if (samples == 1) {
        info.macroAspect = std::max(info.macroAspect, bankInterleave / (tileBytes * info.bankWidth * pipes));
    }
    if (!FitRowSize(request, samples, tileBytes, info)) return false;
    info.macroAspect = std::min({info.macroAspect, info.banks, kMaxBankSize});
    // Too high: grow in width instead.
    while (info.bankHeight > kMaxBankSize) {
        info.bankHeight /= 2;
        info.bankWidth *= 2;
    }
    if (info.bankWidth > kMaxBankSize) return false;

    output.blockWidth = info.macroAspect * pipes * info.bankWidth * 8;
    output.blockHeight = info.bankHeight * info.banks * 8 / info.macroAspect;
    output.pitchAlign = AlignForDisplay(request.flags, output.blockWidth);
    output.heightAlign = output.blockHeight;
    output.baseAlign = info.bankHeight * tileBytes * pipes * info.bankWidth * info.banks;
    AdjustMacroAlignments(request, mode, samples, output);
    return true;
}

/// Settles tile mode and parameters, then lays the surface out as linear, micro-tiled or macro-tiled.
AddressingStatus BankedAddressing::ComputeClassLayout(const LayoutRequest& request,
                                                      SurfaceLayoutOutput& output) const {
    if (request.numFrags > request.numSamples) return AddressingStatus::InvalidParameter;
    const uint32_t samples = GetStoredSamples(request);
    output.numSamples = samples;
    output.tileInfo = request.tileInfo;
    const TileMode mode = DegradeThickMode(request.tileMode, request.bpp);
    ChooseTileInfo(request, mode, samples, output);

    if (IsLinear(mode)) return LayOutLinear(request, mode, samples, output);
    if (!std::has_single_bit(request.bpp) || !std::has_single_bit(samples)) {
        return AddressingStatus::InvalidParameter;
    }
    if (IsMicroTiled(mode)) return LayOutMicro(request, mode, samples, output);
    // Only engine 6 has the other macro-tiled modes.
    const bool hasAspect = mode == TileMode::MacroThinAspect2 || mode == TileMode::MacroThinAspect4;
    if (!IsMacroTiled(mode) || GetTileModeTraits(mode).bankSwapped || hasAspect) {
        return AddressingStatus::InvalidParameter;
    }
    return LayOutMacro(request, mode, samples, output);
}

/// Lays out a macro-tiled surface, or a mip level of one. Small levels are micro-tiled.
AddressingStatus BankedAddressing::LayOutMacro(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                               SurfaceLayoutOutput& output) const {
    if (!ComputeMacroAlignments(request, mode, samples, output)) return AddressingStatus::InvalidParameter;
    if (request.mipLevel > 0) {
        const Extent level{.pitch = request.width, .height = request.height, .slices = request.numSlices};
        const TileMode levelMode = GetLevelTileMode(mode, request.bpp, samples, level, output);
        if (!IsMacroTiled(levelMode)) return LayOutMicro(request, levelMode, samples, output);
        if (levelMode != mode) return LayOutMacro(request, levelMode, samples, output);
    }

    Extent extent = PadDimensions(request, mode, output.pitchAlign, output.heightAlign);
    PadMacroPitch(request, mode, samples, output, extent);
    if (request.flags.stereo && output.stereoInfo) {
        extent.height = AlignUp(extent.height, GetEyeAlignment(output, mode, request.bpp, samples));
    }
    if (LevelsNeedMicroTiles(request, mode, samples, extent, output)) {
        return LayOutMicro(request, TileMode::MicroThin, samples, output);
    }
    if (options_.reportNextLevel && samples == 1) {
        output.nextLevelMicroTiled = IsNextLevelMicroTiled(request, mode, samples, extent.pitch, output);
    }
    output.tileMode = mode;
    output.depthAlign = Thickness(mode);
    return StoreExtent(extent, request.bpp, samples, output);
}

/// Chooses a mip level's tile mode. Levels with fewer slices than a tile get thinner tiles, except on
/// families 120 to 135 and in partially resident modes. Levels smaller than the macro tile in `output` get
/// micro tiles, and so do thin ones if a row of the macro tile, or its part on a bank, is smaller than the
/// memory's interleave.
TileMode BankedAddressing::GetLevelTileMode(TileMode mode, uint32_t bits, uint32_t samples,
                                            const Extent& level, const SurfaceLayoutOutput& output) const {
    if (level.slices < Thickness(mode) && thinLevels_ && !GetTileModeTraits(mode).prt) {
        mode = level.slices < 4 ? ThinMode(mode) : NextThinnerMode(mode);
    }
    const TileInfo& info = output.tileInfo;
    const uint32_t tileBytes = std::min(MicroTileBytes(mode, bits, samples), info.tileSplitBytes);
    const uint32_t bankInterleave = pipeInterleave_ * bankInterleave_;
    const uint32_t rowBytes = tileBytes * info.bankWidth * GetPipes(info) * info.macroAspect;
    const uint32_t bankBytes = tileBytes * info.bankWidth * info.bankHeight;
    const bool filled = level.pitch >= output.pitchAlign && level.height >= output.heightAlign;
    const bool fillsInterleave = bankInterleave <= std::min(rowBytes, bankBytes);
    return filled && (fillsInterleave || Thickness(mode) > 1) ? mode : MicroModeFor(mode);
}

/// Whether a surface of family 110 whose mip levels must all be tiled alike needs micro tiles. It does if a
/// macro-tiled level would have another pitch in whole macro tiles than in multiples of `pitchAlign`, which
/// displays may enlarge: a width of 48 is three macro tiles of 16, but 64 if a display needs multiples of 32.
bool BankedAddressing::LevelsNeedMicroTiles(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                            const Extent& extent, const SurfaceLayoutOutput& output) const {
    if (FamilyClass() != kFamily110 || !request.flags.arrayTiling || request.mipLevel != 0) return false;
    for (uint32_t i = 1; i < std::min(request.numMipLevels, 32u); ++i) {
        const uint64_t slices =
            request.flags.volume ? std::max(request.numSlices >> i, 1u) : request.numSlices;
        const Extent level{.pitch = std::max<uint64_t>(extent.pitch >> i, 1),
                           .height = std::max<uint64_t>(extent.height >> i, 1),
                           .slices = slices};
        if (!IsMacroTiled(GetLevelTileMode(mode, request.bpp, samples, level, output))) return false;
        if (AlignUp(level.pitch, output.blockWidth) != AlignUp(level.pitch, output.pitchAlign)) return true;
    }
    return false;
}

/// Whether the mip level after the requested one, which has half its size, is micro-tiled. Only callers use
/// this. Engine 8 answers just for levels above 0, engine 10 for sizes padded to powers of two.
bool BankedAddressing::IsNextLevelMicroTiled(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                             uint64_t pitch, const SurfaceLayoutOutput& output) const {
    if (engine_ == 8 ? request.mipLevel == 0 : !request.flags.pow2Pad) return false;
    uint64_t width = pitch / 2;
    if (engine_ == 8) {
        width = std::bit_ceil(std::max(request.width / 2, 1u));
    } else if (request.basePitch != 0 && request.mipLevel > 0) {
        width = request.basePitch >> std::min(request.mipLevel + 1, 31u);  // as AdjustLayoutInput will do
    }
    uint64_t height = request.pixelHeight / 2;
    if (IsBlockFormat(request.format)) height = (height + 3) / 4;
    const Extent next{
        .pitch = width,
        .height = std::bit_ceil(std::max<uint64_t>(height, 1)),
        .slices = request.flags.volume ? std::max(request.numSlices / 2, 1u) : request.numSlices};
    return IsMicroTiled(GetLevelTileMode(mode, request.bpp, samples, next, output));
}

/// Builds the macro tile of a surface: which coordinate bits feed each bit of an element's address.
std::optional<TiledBlock> BankedAddressing::BuildMacroBlock(const PixelSurface& surface) const {
    const TileInfo& info = surface.tileInfo;
    const uint32_t pipes = GetPipes(info);
    // `plainPipes`: the caller wants the pipes of engine 8's first chips. Engine 10 ignores that.
    BitRow pipeBits = GetPipeBits(info, surface.plainPipes);
    const uint32_t thickness = Thickness(surface.tileMode);
    const uint32_t samplesLog2 = Log2(surface.numSamples);
    const BitRow tile =
        BuildMicroRow(surface.bpp, surface.tileType, thickness, samplesLog2, surface.samplesInnermost);
    if (!HasValidShape(info) || pipeBits.size() != Log2(pipes) || tile.size() == 0) return std::nullopt;

    // Micro tiles are 2^3 elements wide and high.
    TiledBlock block{.widthLog2 = 3 + Log2(pipes * info.bankWidth * info.macroAspect),
                     .heightLog2 = 3 + Log2(info.bankHeight * info.banks / info.macroAspect),
                     .slicesLog2 = Log2(thickness),
                     .samplesLog2 = samplesLog2};
    // Thin micro tiles of more than `tileSplitBytes` are split, and their parts stored apart. The address
    // bits from `splitAt` on are the number of the part. Addresses count bits, 2^3 in a byte.
    const std::span<const uint64_t> tileBits(tile);
    const size_t splitAt =
        thickness == 1 ? std::min<size_t>(tile.size(), 3 + Log2(info.tileSplitBytes)) : tile.size();
    const std::span<const uint64_t> splitBits = tileBits.subspan(splitAt);

    // The offset on one bank of one pipe: bits in the micro tile, then of the tile's column, then of its row.
    // Bits 3 to `tileX` - 1 of x tell pipes apart, so the columns on a bank count from bit `tileX` on.
    const uint32_t tileX = 3 + Log2(pipes);
    block.row = BitRow(tileBits.first(splitAt));
    for (uint32_t i = 0; i < Log2(info.bankWidth); ++i) block.row.Append(CoordBit(Axis::X, tileX + i));
    for (uint32_t i = 0; i < Log2(info.bankHeight); ++i) block.row.Append(CoordBit(Axis::Y, 3 + i));

    // With x and y for the banks' columns and rows, the bits of a bank's number are x0^y1 and x1^y0 for four
    // banks; x0^y2, x1^y1^y2 and x2^y0 for eight; x0^y3, x1^y2^y3, x2^y1 and x3^y0 for 16.
    const uint32_t banksLog2 = Log2(info.banks);
    const auto x = [&](uint32_t i) { return CoordBit(Axis::X, tileX + Log2(info.bankWidth) + i); };
    const auto y = [&](uint32_t i) { return CoordBit(Axis::Y, 3 + Log2(info.bankHeight) + i); };
    BitRow bankBits;
    for (uint32_t i = 0; i < banksLog2; ++i) bankBits.Append(x(i) ^ y(banksLog2 - 1 - i));
    if (banksLog2 >= 3) bankBits[1] ^= y(banksLog2 - 1);
    // Engine 10 adds x4^x5 (bits of the element's x) in pipe configurations 8 and 15 if `bankWidth` is 1.
    bankBits[0] ^= GetBankParity(info);

    // In these modes, the parts of a split micro tile lie on different banks.
    const bool splitsShiftBanks =
        surface.tileMode == TileMode::MacroThin || surface.tileMode == TileMode::Macro3dThin ||
        surface.tileMode == TileMode::PrtMacroThin || surface.tileMode == TileMode::Prt3dThin;
    if (splitsShiftBanks) ShiftBanksBySplit(bankBits, splitBits);

    if (surface.tileMode == TileMode::PrtThin || surface.tileMode == TileMode::PrtThick) {
        // Partially resident tiles are all alike, so no bit from outside the tile takes part.
        for (uint32_t i = 0; i < pipeBits.size(); ++i) pipeBits[i] &= block.InnerBits();
        for (uint32_t i = 0; i < bankBits.size(); ++i) bankBits[i] &= block.InnerBits();
    }
    block.pipe = {.shift = 3 + Log2(pipeInterleave_), .log2 = Log2(pipes)};
    block.bank = {.shift = block.pipe.shift + Log2(pipes) + Log2(bankInterleave_), .log2 = banksLog2};
    // The address, lowest bits first: offset | pipe | offset | bank | rest of the offset | split.
    if (!PlaceFields(block, pipeBits, bankBits, splitBits)) return std::nullopt;
    return block;
}

}  // namespace mmd
