#include "addressing/engine8_addressing.h"

#include <algorithm>
#include <bit>

#include "services/bytes.h"

// Engine 8's macro tiles spread micro tiles of 8 x 8 elements over memory pipes (channels) and banks.
// TileInfo shapes them: `bankWidth` x `bankHeight` micro tiles on a bank, `macroAspect` banks side by side.

namespace mmd {
namespace {

using coord_bit::X;
using coord_bit::Y;

bool IsColor(const SurfaceLayoutFlags& flags) { return !flags.depth && !flags.stencil; }

/// The 64 bytes of a tile in the mode PlainThin: 0 for the bits within an element of `bits`, then the
/// coordinate bit that feeds each further address bit. Empty for sizes that the mode doesn't have.
BitRow GetPlainTile(uint32_t bits) {
    switch (bits) {
        case 8: return {0, 0, 0, X(0), X(1), X(2), Y(1), Y(0), Y(2)};
        case 16: return {0, 0, 0, 0, X(0), X(1), X(2), Y(0), Y(1)};
        case 32: return {0, 0, 0, 0, 0, X(0), X(1), Y(0), X(2)};
        case 64: return {0, 0, 0, 0, 0, 0, X(0), Y(0), X(1)};
        default: return {};
    }
}

}  // namespace

uint64_t AddressingE8::GetMaxBaseAlignment() const { return uint64_t{rowSize_} * banks_ * pipes_; }

/// Returns the family's class. Later chips have up to 16 samples, and PlainThin surfaces.
uint32_t AddressingE8::ClassifyFamily(uint32_t familyId, uint32_t revision) {
    switch (familyId) {
        case 90:
        case 91:
        case 95: return kEarlyEngine8;
        case 100: return revision < 20 || revision >= 80 ? kLateEngine8 : kEarlyEngine8;
        default: return kLateEngine8;
    }
}

/// Decodes the configuration register. Returns false if codes are unknown or don't fit together.
bool AddressingE8::InitFromRegisters(const SurfaceAddressingCreateInput& input) {
    // A field of the register, by its first bit and length.
    const auto field = [&input](uint32_t first, uint32_t count) {
        return input.configWord >> first & ((1u << count) - 1);
    };
    const uint32_t pipeCode = field(0, 3), bankCode = field(8, 3);
    const uint32_t ruleCode = field(12, 2), groupCode = field(16, 3);
    if (!InitMemory(input) || pipeCode > 3 || bankCode > 3 || ruleCode > 1 || groupCode > 1) return false;
    pipes_ = 1 << pipeCode;
    bankInterleave_ = 1 << bankCode;
    pipeRule_ = 1 + ruleCode;
    pipeRule2Form_ = 16 << groupCode;
    plainThinPipes_ = 1 << field(30, 1);
    linearTextures_ = false;  // textures of a single row stay tiled
    if (FamilyClass() == kLateEngine8) maxSamples_ = 16;
    return bankInterleave_ * pipeInterleave_ <= rowSize_;
}

/// Lays out PlainThin surfaces here, all others as BankedAddressing does.
AddressingStatus AddressingE8::ComputeClassLayout(const LayoutRequest& request,
                                                  SurfaceLayoutOutput& output) const {
    if (request.tileMode != TileMode::PlainThin) {
        return BankedAddressing::ComputeClassLayout(request, output);
    }
    const bool isKnownToGpu = FamilyClass() == kLateEngine8 && plainThinPipes_ <= pipes_;
    const bool hasTile = GetPlainTile(request.bpp).size() > 0;
    const bool isSinglePlane = request.numSamples <= 1 && request.numSlices <= 1 && request.mipLevel == 0;
    if (!isKnownToGpu || !hasTile || !isSinglePlane) return AddressingStatus::InvalidParameter;
    ChooseTileInfo(request, request.tileMode, /*samples=*/1, output);
    output.tileMode = request.tileMode;
    output.baseAlign = rowSize_ * banks_ * pipes_;
    output.pitchAlign = AlignForDisplay(request.flags, /*pitchAlign=*/8);
    output.heightAlign = output.pitchAlign;  // even if only a display's pitch needs it
    output.depthAlign = 1;
    Extent extent = PadDimensions(request, request.tileMode, output.pitchAlign, output.heightAlign);
    // Widen the surface until its size is a multiple of the base alignment.
    extent.pitch =
        GrowSide(extent.pitch, output.pitchAlign, extent.height * request.bpp / 8, output.baseAlign);
    return StoreExtent(extent, request.bpp, /*samples=*/1, output);
}

/// Chooses tile type and parameters. Without macro tiles, those left open by the caller get the least value.
void AddressingE8::ChooseTileInfo(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                  SurfaceLayoutOutput& output) const {
    output.tileType = ChooseTileType(request, mode);
    if (IsMacroTiled(mode)) {
        output.tileInfo = ChooseMacroTile(request, mode, samples);
        return;
    }
    const TileInfo& given = request.tileInfo;
    output.tileInfo = {.banks = given.banks != 0 ? given.banks : 2,
                       .bankWidth = std::max(given.bankWidth, 1u),
                       .bankHeight = std::max(given.bankHeight, 1u),
                       .macroAspect = std::max(given.macroAspect, 1u),
                       .tileSplitBytes = given.tileSplitBytes != 0 ? given.tileSplitBytes : 64,
                       .pipeConfig = given.pipeConfig};
}

/// Chooses the order of elements in a micro tile. Thick tiles and elements of 128 bits lack some, but the
/// first chips of engine 8 keep the requested one all the same.
TileType AddressingE8::ChooseTileType(const LayoutRequest& request, TileMode mode) const {
    if (!IsColor(request.flags)) return TileType::Depth;
    if (IsLinear(mode) || FamilyClass() == kEarlyEngine8) return request.tileType;
    if (request.bpp == 128) return request.flags.displayOrder ? TileType::Display : TileType::Thin;
    return Thickness(mode) > 1 ? TileType::Thin : request.tileType;
}

/// Chooses the shape of the surface's macro tiles. Keeps the parameters that the caller gave (not 0).
TileInfo AddressingE8::ChooseMacroTile(const LayoutRequest& request, TileMode mode, uint32_t samples) const {
    const SurfaceLayoutFlags& flags = request.flags;
    const uint32_t thickness = Thickness(mode);
    if (flags.stencil && request.tileInfo == TileInfo{}) {
        // A stencil surface gets the macro tiles of the 32-bit depth surface that belongs to it.
        LayoutRequest depth = request;
        depth.bpp = 32;
        depth.flags = {.depth = true, .depthSampleIndex = flags.depthSampleIndex, .texture = flags.texture};
        return ChooseMacroTile(depth, mode, samples);
    }

    TileInfo info = request.tileInfo;
    if (std::max({info.banks, info.bankWidth, info.bankHeight, info.macroAspect}) > 16)
        return info;  // invalid; refused later
    // Bytes of a micro tile that are stored together: at most a row of memory, less with several samples.
    if (info.tileSplitBytes == 0) {
        info.tileSplitBytes = rowSize_;
        if (IsColor(flags) && samples > 1) {
            const uint32_t splitSamples = samples >= 8 ? 4 : samples / 2;
            info.tileSplitBytes = std::clamp(request.bpp / 8 * splitSamples * 64, 256u, rowSize_);
        } else if (!IsColor(flags) && flags.depthSampleIndex) {
            info.tileSplitBytes = samples == 1 ? 64 : samples <= 4 ? 128 : samples == 8 ? 256 : 512;
        }
        const uint32_t thickBytes = MicroTileBytes(mode, request.bpp);
        if (thickness > 1 && thickBytes > info.tileSplitBytes && thickBytes <= rowSize_) {
            info.tileSplitBytes = thickBytes;
        }
    }
    const uint32_t tileBytes = std::min(info.tileSplitBytes, MicroTileBytes(mode, request.bpp, samples));
    // Small surfaces with large micro tiles use only half of the banks.
    if (info.banks == 0) {
        info.banks = banks_;
        const bool small = request.width < 64 || request.height < banks_ * 8;
        const bool hasLargeTiles = tileBytes > 1024 && !GetTileModeTraits(mode).shiftsPipes;
        if (small && hasLargeTiles && banks_ >= 8) info.banks /= 2;
    }
    ChooseBankSize(request, mode, samples, tileBytes, info);
    if (info.macroAspect == 0) info.macroAspect = ChooseMacroAspect(request, samples, info);
    return info;
}

/// Chooses how many micro tiles of a macro tile lie on each bank, `bankWidth` x `bankHeight`, unless both are
/// given. Together they take at least 256 bytes and, if possible, no more than a row of the bank's memory.
/// Callers expect the sizes that this starts from.
void AddressingE8::ChooseBankSize(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                  uint32_t tileBytes, TileInfo& info) const {
    constexpr uint32_t kLeastBytes = 256;  // of a macro tile on one bank
    uint32_t& width = info.bankWidth;
    uint32_t& height = info.bankHeight;
    const auto bytes = [&] { return uint64_t{width} * height * tileBytes; };
    const bool fitsRow = tileBytes <= rowSize_;

    if (width != 0 && height != 0) return;
    // The caller gave one of them: start with a square, but fragment masks with a fixed height.
    if (width != 0 || height != 0) {
        uint32_t& open = width == 0 ? width : height;
        open = std::max(width, height);
        if (&open == &height && request.flags.fragmentMask) open = samples < 8 ? 4 : 1;
        while (bytes() < kLeastBytes) open *= 2;
        while (fitsRow && open > 1 && bytes() > rowSize_) open /= 2;
        return;
    }

    width = 1;
    height = 1;
    if (IsColor(request.flags)) {
        // As many tiles below each other as make 256 bytes.
        height = tileBytes <= 32 ? 8 : tileBytes <= 64 ? 4 : tileBytes <= 128 ? 2 : 1;
    } else if (samples == 1) {
        width = 2;
        height = 4;
    } else {
        const uint32_t byteTile =
            std::min(info.tileSplitBytes, Thickness(mode) * samples * 64);  // 1-byte elements
        const uint32_t tiles = pipeInterleave_ / byteTile;
        if (tiles > 1) {
            width = tiles >= 8 ? 2 : 1;
            height = tiles / width;
        }
    }
    // Grow and shrink both by turns.
    for (bool growHeight = true; bytes() < kLeastBytes; growHeight = !growHeight) {
        (growHeight ? height : width) *= 2;
    }
    for (bool shrinkWidth = true; fitsRow && bytes() > rowSize_; shrinkWidth = !shrinkWidth) {
        uint32_t& side = shrinkWidth ? width : height;
        side = std::max(side / 2, 1u);
    }
}

/// Chooses how many banks lie side by side in a macro tile. More make it wider and lower. Later rules replace
/// or raise what earlier ones have found. Where no reason is given for a rule, none is known.
uint32_t AddressingE8::ChooseMacroAspect(const LayoutRequest& request, uint32_t samples,
                                         const TileInfo& info) const {
    const SurfaceLayoutFlags& flags = request.flags;
    const uint32_t interleave = bankInterleave_ * pipeInterleave_;
    uint32_t aspect = 1;
    if (flags.texture) {
        // Wide, low macro tiles for textures, if they leave less padding below the surface.
        uint32_t width = pipes_ * info.bankWidth * 8;
        uint32_t height = info.banks * info.bankHeight * 8;
        const auto paddedArea = [&request](uint32_t macroWidth, uint32_t macroHeight) {
            return AlignUp(request.width, macroWidth) * AlignUp(request.height, macroHeight);
        };
        while (request.width % (width * 2) == 0 && request.height % height != 0 && aspect < 4) {
            aspect *= 2;
            width *= 2;
            height /= 2;
        }
        if (paddedArea(width * 2, height / 2) < paddedArea(width, height)) aspect *= 2;
    }
    // A row of banks should fill the memory's interleave.
    if (pipes_ <= 2 && aspect == 1 && samples > 1 && IsColor(flags)) {
        const uint32_t assumedTileBytes = samples == 8 ? 256 : 64;  // not the real size
        aspect = std::max(aspect, interleave / (assumedTileBytes * info.bankWidth * pipes_));
    }
    const bool prefersWide = flags.wideMacroTiles && (samples == 1 || !IsColor(flags));
    if ((prefersWide && info.bankHeight >= 4) || (IsColor(flags) && info.bankHeight == 4)) aspect = 2;
    if (flags.depth && samples == 1) {
        const uint32_t byteTile = std::min(info.tileSplitBytes, 64u);  // 64 elements of one byte
        aspect = std::max(aspect, interleave / (byteTile * info.bankWidth * pipes_));
    }
    return std::min({aspect, info.banks, kMaxBankSize});
}

/// Rule 2 only says how to choose among eight pipes.
bool AddressingE8::CheckTileInfo(const TileInfo&) const { return pipeRule_ == 1 || pipes_ == 8; }

/// Shrinks width, then height on a bank until it fits a memory row. Wide depth elements may exceed it. The
/// height stays large enough to fill the memory's interleave on the bank.
bool AddressingE8::FitRowSize(const LayoutRequest& request, uint32_t samples, uint32_t tileBytes,
                              TileInfo& info) const {
    const auto fits = [&] { return info.bankWidth * info.bankHeight * tileBytes <= rowSize_; };
    if (fits()) return true;
    while (!fits() && info.bankWidth > 1) info.bankWidth /= 2;
    const uint32_t leastHeight = bankInterleave_ * pipeInterleave_ / (info.bankWidth * tileBytes);
    if (samples == 1) info.macroAspect = std::max(info.macroAspect, leastHeight / pipes_);
    if (!IsColor(request.flags) && request.bpp >= 64) return true;
    while (!fits() && info.bankHeight > std::max(leastHeight, 1u)) info.bankHeight /= 2;
    return fits();
}

/// The coordinate bits whose XOR gives each bit of the pipe's number. Bits 0 to 2 are in a micro tile.
/// Callers can ask for the rule of the engine's first chips (PixelSurface::plainPipes).
BitRow AddressingE8::GetPipeBits(const TileInfo&, bool plainPipes) const {
    switch (pipes_) {
        case 2: return {X(3) ^ Y(3)};
        case 4: return {X(4) ^ Y(3), X(3) ^ Y(4)};
        case 8:
            if (plainPipes || pipeRule_ == 1) {
                return {X(4) ^ X(5) ^ Y(4), X(3) ^ Y(5), X(4) ^ Y(3) ^ Y(5)};
            }
            if (pipeRule2Form_ == 16) return {X(4) ^ X(5) ^ Y(3), X(3) ^ Y(5), X(4) ^ Y(4)};
            return {X(4) ^ X(5) ^ Y(3), X(3) ^ Y(4), X(5) ^ Y(5)};
        default: return {};
    }
}

/// Builds the tile that a surface consists of. PlainThin tiles aren't spread over pipes and banks.
std::optional<TiledBlock> AddressingE8::BuildMacroBlock(const PixelSurface& surface) const {
    if (surface.tileMode != TileMode::PlainThin) return BankedAddressing::BuildMacroBlock(surface);
    const BitRow tile = GetPlainTile(surface.bpp);
    if (tile.size() == 0 || surface.numSamples > 1) return std::nullopt;
    const uint32_t widthLog2 = surface.bpp == 64 ? 2 : 3;
    return TiledBlock{.row = tile,
                      .sizeLog2 = 9,  // 64 bytes, in bits
                      .widthLog2 = widthLog2,
                      .heightLog2 = 9 - std::countr_zero(surface.bpp) - widthLog2};
}

}  // namespace mmd
