#include "addressing/engine10_macro_addressing.h"

#include <algorithm>
#include <bit>

#include "services/bytes.h"

// Layouts of graphics engine 10 on families 120 to 135. Elements lie in micro tiles of 8 x 8, which macro
// tiles spread over the pipes (channels) of the GPU's memory and their banks. Thick tiles hold several slices
// of a volume; partially resident (prt) surfaces have tiles of 64 KiB, and memory for some of them. The GPU
// has a table of tile modes, whose rows serve certain surfaces, and one with the shapes of macro tiles.

namespace mmd {
namespace {

// Rows of the tile-mode table: micro-tiled depth, and thick tiles of partially resident surfaces.
constexpr uint32_t kMicroDepthEntry = 5;
constexpr uint32_t kPrtThickEntry = 22;
/// The first row of the macro-mode table for partially resident surfaces.
constexpr uint32_t kPrtMacroModes = 8;

/// Decodes the tile mode in a row of the table. Codes that aren't listed equal the values of TileMode.
TileMode DecodeMacroTileMode(uint32_t code) {
    switch (code) {
        case 5: return TileMode::PrtThin;
        case 6: return TileMode::PrtMacroThin;
        case 8: return TileMode::MacroExtraThick;
        case 9: return TileMode::PrtThick;
        case 10: return TileMode::PrtMacroThick;
        case 11: return TileMode::Prt3dThin;
        case 14: return TileMode::Macro3dExtraThick;
        case 15: return TileMode::Prt3dThick;
        default: return static_cast<TileMode>(code);
    }
}

/// Whether volumes in this format have thin tiles: compressed blocks (49 to 55), 28 (64 bits), 37 and 38
/// (single bits), 39 and 40 (pixel pairs), 41 and 42 (32 bits), and the unused 56.
bool NeedsThinTiles(uint32_t format) {
    return format == 28 || (format >= 37 && format <= 42) || (format >= 49 && format <= 56);
}

}  // namespace

/// Returns the family's class. The chip's revision tells how many pipes it has, and in what it differs.
uint32_t AddressingE10Macro::ClassifyFamily(uint32_t familyId, uint32_t revision) {
    const auto isIn = [revision](uint32_t first, uint32_t last) {
        return revision >= first && revision <= last;
    };
    pipes_ = 2;
    switch (familyId) {
        case 120:
            thickAsThin_ = isIn(20, 39);
            if (isIn(20, 39)) pipes_ = 4;
            if (isIn(40, 59)) pipes_ = 16;
            return kFamily120;
        case 125:
            if (isIn(1, 64)) pipes_ = 4;
            return kFamily120;
        case 130:
            if (isIn(20, 39) || isIn(80, 89)) pipes_ = 8;
            if (isIn(90, 109)) pipes_ = 4;
            if (isIn(60, 79) || revision >= 110) pipes_ = 16;
            alignsCompressed_ = isIn(60, 79);
            rotatesPipeBits_ = revision >= 110;
            return kFamily130;
        default: return kFamily130;
    }
}

/// Decodes the memory registers and both tables, each row of which is a register.
bool AddressingE10Macro::InitFromRegisters(const SurfaceAddressingCreateInput& input) {
    maxSamples_ = 16;
    thinLevels_ = false;  // small mip levels of volumes keep thick tiles
    tileModeCount_ = input.tileModeRegCount != 0 ? input.tileModeRegCount : kMaxTileModes;
    macroModeCount_ = input.macroModeRegCount != 0 ? input.macroModeRegCount : kMaxMacroModes;
    if (!InitMemory(input) || !input.tileModeRegs || !input.macroModeRegs || tileModeCount_ > kMaxTileModes ||
        macroModeCount_ > kMaxMacroModes) {
        return false;
    }
    for (uint32_t i = 0; i < tileModeCount_; ++i) {
        const uint32_t word = input.tileModeRegs[i];
        TableEntry& entry = tileModes_[i];
        entry.mode = DecodeMacroTileMode(word >> 2 & 15);
        entry.type = static_cast<TileType>(word >> 22 & 7);
        entry.info.pipeConfig = (word >> 6 & 31) + 1;
        if (!IsMacroTiled(entry.mode)) {
            entry.info = {.banks = 2,
                          .bankWidth = 1,
                          .bankHeight = 1,
                          .macroAspect = 1,
                          .tileSplitBytes = 64,
                          .pipeConfig = entry.info.pipeConfig};
        } else {
            // Micro tiles are split at this size. Depth rows have it in bytes. Others have a number of
            // samples, which GetTileSplit multiplies by the bytes of one sample's tile.
            entry.info.tileSplitBytes =
                entry.type == TileType::Depth ? 64u << (word >> 11 & 7) : 1u << (word >> 25 & 3);
        }
    }
    // The row's number tells for which size of micro tiles it is: 64 bytes, 128 and so on, in both halves.
    for (uint32_t i = 0; i < macroModeCount_; ++i) {
        const uint32_t word = input.macroModeRegs[i];
        macroModes_[i] = {.banks = 2u << (word >> 6 & 3),
                          .bankWidth = 1u << (word & 3),
                          .bankHeight = 1u << (word >> 2 & 3),
                          .macroAspect = 1u << (word >> 4 & 3),
                          .tileSplitBytes = 64u << i % 8};
    }
    // The driver may have filled row 18 for thick micro tiles in the order of thin ones.
    const TableEntry& thickEntry = tileModes_[18];
    offersThickAsThin_ =
        thickAsThin_ || (thickEntry.mode == TileMode::MicroThick && thickEntry.type == TileType::Thin);
    pipes_ = GetPipes(tileModes_[0].info);
    BuildEquations();
    return true;
}

/// The largest base alignment of any surface, which is the size of the largest macro tile.
uint64_t AddressingE10Macro::GetMaxBaseAlignment() const {
    uint64_t largest = kPrtTileBytes;
    for (const TileInfo& info : std::span(macroModes_).first(macroModeCount_)) {
        const uint32_t bankBytes =
            std::max(info.bankWidth * info.bankHeight * info.tileSplitBytes, pipeInterleave_);
        largest = std::max(largest, uint64_t{bankBytes} * info.banks * pipes_);
    }
    return largest;
}

/// Bytes at which this row splits micro tiles. Except for depth, rows say how many samples stay together.
uint32_t AddressingE10Macro::GetTileSplit(const TableEntry& entry, uint32_t bits) const {
    const uint32_t split = entry.type == TileType::Depth
                               ? entry.info.tileSplitBytes
                               : std::max(256u, MicroTileBytes(entry.mode, bits) * entry.info.tileSplitBytes);
    return std::min(split, rowSize_);
}

/// The tile parameters that a surface gets from row `index` of the tile-mode table, and from the row of the
/// macro-mode table for the bytes that its micro tiles have. `bits` of fragment masks count all samples.
AddressingE10::TableTile AddressingE10Macro::GetTableTile(uint32_t index, const SurfaceLayoutFlags& flags,
                                                          uint32_t bits, uint32_t samples) const {
    const TableEntry& entry = tileModes_[index];
    if (!IsMacroTiled(entry.mode)) return {.info = entry.info};
    const uint32_t split = GetTileSplit(entry, bits);
    const uint32_t tileBytes = MicroTileBytes(entry.mode, bits) * (flags.fragmentMask ? 1 : samples);
    uint32_t macroMode = std::bit_width(std::max(std::min(split, tileBytes), 64u) / 64) - 1;
    if (flags.prt || GetTileModeTraits(entry.mode).prt) macroMode += kPrtMacroModes;

    TableTile tile{.info = macroModes_[macroMode], .macroModeIndex = macroMode};
    tile.info.tileSplitBytes = split;
    tile.info.pipeConfig = entry.info.pipeConfig;
    return tile;
}

bool AddressingE10Macro::HoldsTile(const TableEntry& entry, TileType type, const TileInfo& info) const {
    return entry.info.pipeConfig == info.pipeConfig && entry.type == type &&
           (type != TileType::Depth || std::min(entry.info.tileSplitBytes, rowSize_) == info.tileSplitBytes);
}

/// Reduces partially resident modes to two, a thin and a thick one. Volumes of some formats get thin tiles.
void AddressingE10Macro::PrepareTileMode(LayoutRequest& request) const {
    TileMode& mode = request.tileMode;
    if (mode == TileMode::PrtMacroThin || mode == TileMode::Prt3dThin) mode = TileMode::PrtThin;
    if (mode == TileMode::PrtMacroThick || mode == TileMode::Prt3dThick) mode = TileMode::PrtThick;
    if (!thickAsThin_ && Thickness(mode) > 1 && NeedsThinTiles(request.format)) {
        mode = ThinMode(mode);
        request.tileType = TileType::Thin;
    }
}

/// Picks a tile mode: thick for volumes with enough slices, else thin. OptimizeTileMode may improve on it.
void AddressingE10Macro::ChooseTileMode(LayoutRequest& request) const {
    SurfaceLayoutFlags& flags = request.flags;
    request.tileMode = TileMode::MacroThin;
    if (flags.rotated) {
        request.tileType = TileType::Rotated;
    } else if (flags.volume) {
        const bool thinOrder = thickAsThin_ || (offersThickAsThin_ && flags.color);
        request.tileType = request.numSlices < 4 || thinOrder ? TileType::Thin : TileType::Thick;
        if (request.numSlices >= 4) request.tileMode = TileMode::MacroThick;
        if (request.numSlices >= 8) request.tileMode = TileMode::MacroExtraThick;
    } else if (flags.depth || flags.stencil) {
        request.tileType = TileType::Depth;
    } else {
        const bool wide = request.bpp > 32 && !flags.display && !flags.displayMinPitch;
        request.tileType = wide ? TileType::Thin : TileType::Display;
    }
    if (flags.prt && Thickness(request.tileMode) > 1) {
        request.tileMode = TileMode::PrtThick;
        request.tileType = thickAsThin_ ? TileType::Thin : TileType::Thick;
    } else if (flags.prt) {
        request.tileMode = TileMode::PrtThin;
    }
    // Uncompressed surfaces needn't keep macro tiles. `texture`, whatever the surface is used for, lets
    // OptimizeTileMode choose smaller tiles where these save space.
    if (!flags.addressableKeys && !flags.compressed) {
        request.maxBaseAlign = kPrtTileBytes;
        flags.texture = true;
    }
    OptimizeTileMode(request);
    PrepareTileMode(request);
}

void AddressingE10Macro::ChoosePrtMode(LayoutRequest& request) const {
    if (Thickness(request.tileMode) > 1) {
        request.tileMode = TileMode::PrtThick;
        request.tileType = thickAsThin_ ? TileType::Thin : TileType::Thick;
    } else {
        request.tileMode = TileMode::PrtThin;
        if (request.tileType == TileType::Thick) request.tileType = TileType::Thin;
    }
}

/// Picks partially resident modes if all slices and levels have to be tiled alike, as these don't shift
/// slices to other banks. Tiles stay thick if they fit into 64 KiB.
void AddressingE10Macro::OptimizeClassTileMode(LayoutRequest& request) const {
    if (!IsMacroTiled(request.tileMode) || !request.flags.arrayTiling || request.numSamples > 1) return;
    const bool alignsFreely = request.maxBaseAlign == 0 || request.maxBaseAlign >= kPrtTileBytes;
    if (!GetTileModeTraits(request.tileMode).prt && request.numSlices > 1 && alignsFreely) {
        const uint32_t thickness = Thickness(request.tileMode);
        const TileInfo info = GetTableTile(kPrtThickEntry, request.flags, request.bpp, /*samples=*/1).info;
        const uint64_t macroBytes = uint64_t{request.bpp} * 8 * thickness * GetPipes(info) * info.banks *
                                    info.bankWidth * info.bankHeight;
        const bool staysThick = thickness > 1 && macroBytes <= kPrtTileBytes;
        request.tileMode = staysThick ? TileMode::PrtThick : TileMode::PrtThin;
    }
    if (request.maxBaseAlign != 0) request.padForCompression = false;
}

/// Lays the surface out. Depth whose stencil surface needs matching tiles gets up to three attempts: as
/// requested, without known addresses of the compression keys, and with micro tiles.
AddressingStatus AddressingE10Macro::ComputeClassLayout(const LayoutRequest& request,
                                                        SurfaceLayoutOutput& output) const {
    const SurfaceLayoutOutput blank = output;
    AddressingStatus status = TryLayout(request, output);
    if (!request.flags.stencilMatch || !request.flags.depth) return status;

    // The stencil surface needs a row of the table whose tiles lie in the same places.
    const auto findStencilEntry = [&] {
        if (status == AddressingStatus::Success) output.stencilTileIndex = FindStencilEntry(request, output);
    };
    const auto lacksStencilEntry = [&] {
        return status == AddressingStatus::Success && output.tileIndex < kMicroDepthEntry &&
               output.stencilTileIndex == kNoIndex;
    };
    LayoutRequest other = request;
    if (options_.useTileIndex && request.tileIndex != kNoIndex) other.tileInfo = {};
    other.tileIndex = kNoIndex;
    const auto tryOther = [&] {
        output = blank;
        status = TryLayout(other, output);
        findStencilEntry();
    };
    findStencilEntry();
    if (lacksStencilEntry() && output.addressableKeys) {
        other.flags.addressableKeys = false;
        tryOther();
    }
    if (lacksStencilEntry() && request.numSamples == 1) {
        other.tileMode = TileMode::MicroThin;
        tryOther();
    }
    return status;
}

/// Lays the surface out as family 110 does, then finds the row of the macro-mode table for it.
AddressingStatus AddressingE10Macro::TryLayout(const LayoutRequest& request,
                                               SurfaceLayoutOutput& output) const {
    if (request.tileIndex == kNoIndex) output.macroModeIndex = kNoIndex;
    const AddressingStatus status = AddressingE10::ComputeClassLayout(request, output);
    if (status != AddressingStatus::Success) return status;

    const bool hasEntry = output.tileIndex < tileModeCount_;
    const bool macroTiled = IsMacroTiled(output.tileMode);
    if (!macroTiled) {
        output.macroModeIndex = kNoIndex;
    } else if (output.macroModeIndex == kNoIndex && hasEntry && !request.flags.keepTileIndex) {
        output.macroModeIndex =
            GetTableTile(output.tileIndex, request.flags, request.bpp, output.numSamples).macroModeIndex;
    }
    // Only GPUs without a macro-mode table report kNoMacroMode.
    if (output.macroModeIndex == kNoMacroMode) output.macroModeIndex = kNoIndex;

    // A mip level may have got another mode than asked for. Then its keys only have known addresses if a row
    // of memory holds what its micro tiles store together.
    const bool hasOtherMode = request.mipLevel > 0 && output.tileMode != request.tileMode;
    if (hasOtherMode && output.addressableKeys && FamilyClass() == kFamily130) {
        const uint32_t splitSamples = hasEntry ? tileModes_[output.tileIndex].info.tileSplitBytes : 0;
        const uint32_t splitBytes =
            std::max(MicroTileBytes(output.tileMode, request.bpp) * splitSamples, 256u);
        output.addressableKeys = macroTiled && (output.tileType == TileType::Depth || splitBytes <= rowSize_);
    }
    return AddressingStatus::Success;
}

/// The table row for this depth surface's stencil surface, with macro tiles of the same shape, or kNoIndex.
uint32_t AddressingE10Macro::FindStencilEntry(const LayoutRequest& request,
                                              const SurfaceLayoutOutput& depth) const {
    if (depth.tileIndex == kMicroDepthEntry) return kMicroDepthEntry;
    if (depth.tileIndex > kMicroDepthEntry || depth.macroModeIndex >= macroModeCount_) return kNoIndex;
    TileInfo wanted = macroModes_[depth.macroModeIndex];
    for (uint32_t i = 0; i < kMicroDepthEntry; ++i) {
        if (!IsMacroTiled(tileModes_[i].mode)) continue;
        const TableTile tile = GetTableTile(i, request.flags, /*bits=*/8, request.numSamples);
        wanted.tileSplitBytes = tile.info.tileSplitBytes;
        wanted.pipeConfig = tile.info.pipeConfig;
        const bool splitFits = !depth.addressableKeys || tile.info.tileSplitBytes >= request.numSamples * 64;
        if (tile.info == wanted && splitFits) return i;
    }
    return kNoIndex;
}

/// Chooses the order of elements in a micro tile. Not every order exists for wide elements and thick tiles.
TileType AddressingE10Macro::ChooseTileType(const LayoutRequest& request, TileMode mode) const {
    const SurfaceLayoutFlags& flags = request.flags;
    if (flags.depth || flags.stencil) return TileType::Depth;
    if (IsLinear(mode)) return request.tileType;
    if (Thickness(mode) == 1) {
        const bool needsThinOrder = request.bpp == 128 || flags.fragmentMask ||
                                    mode == TileMode::Macro3dThin || mode == TileMode::Prt3dThin;
        return needsThinOrder ? TileType::Thin : request.tileType;
    }
    const bool asksForThinOrder =
        offersThickAsThin_ && request.tileType == TileType::Thin && !GetTileModeTraits(mode).prt;
    return thickAsThin_ || asksForThinOrder ? TileType::Thin : TileType::Thick;
}

/// Uses the tile parameters that the caller gave, or a row of the tile-mode table that serves such surfaces.
///
/// Compression keys can have known addresses (`addressableKeys`) if the caller asks for that, on families 130
/// and 135. A row of memory must hold what a micro tile stores together; for colour, only tiles from the
/// table are checked for that. The table's row must use all pipes.
void AddressingE10Macro::ChooseTileInfo(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                        SurfaceLayoutOutput& output) const {
    const bool isDepth = request.flags.depth || request.flags.stencil;
    bool addressableKeys = request.flags.addressableKeys && FamilyClass() == kFamily130;
    if (isDepth && rowSize_ < MicroTileBytes(mode, request.bpp) * samples) addressableKeys = false;
    output.tileType = ChooseTileType(request, mode);
    output.addressableKeys = addressableKeys;
    output.otherPipes = false;
    if (request.tileInfo != TileInfo{}) {
        output.tileInfo = request.tileInfo;
        output.otherPipes = GetPipes(request.tileInfo) != pipes_;
        return;
    }

    output.tileIndex = kNoIndex;
    output.macroModeIndex = kNoIndex;
    if (IsLinear(mode)) {
        output.tileIndex = mode == TileMode::LinearGeneral ? kLinearGeneralIndex : kLinearEntry;
        output.tileInfo = tileModes_[kLinearEntry].info;
        return;
    }
    std::optional<uint32_t> entry = ChooseEntry(request, mode, output.tileType, samples, addressableKeys);
    if (!entry) return;
    TableTile tile = GetTableTile(*entry, request.flags, request.bpp, samples);
    const bool residentTiles = mode == TileMode::PrtThin || mode == TileMode::PrtThick;
    const uint32_t nextEntry = *entry + 1;
    const bool hasSecondRow = nextEntry < tileModeCount_ && tileModes_[nextEntry].mode == mode;
    if (residentTiles && hasSecondRow && GetPipes(tile.info) >= 8) {
        // The next row spreads its macro tiles over fewer pipes, so that they take 64 KiB.
        const uint64_t macroBytes = uint64_t{MicroTileBytes(mode, request.bpp)} * samples *
                                    GetPipes(tile.info) * tile.info.banks * tile.info.bankWidth *
                                    tile.info.bankHeight;
        if (macroBytes != kPrtTileBytes) {
            entry = nextEntry;
            tile = GetTableTile(nextEntry, request.flags, request.bpp, samples);
            output.otherPipes = true;  // may widen the pitch (AdjustMacroAlignments)
            output.addressableKeys = false;
        }
    }
    output.tileIndex = *entry;
    output.tileInfo = tile.info;
    output.macroModeIndex = tile.macroModeIndex;
    if (IsMacroTiled(mode) && output.tileType != TileType::Depth) {
        const uint32_t splitBytes =
            tileModes_[*entry].info.tileSplitBytes * MicroTileBytes(mode, request.bpp);
        output.addressableKeys &= rowSize_ >= std::max(splitBytes, 256u);
    }
}

/// The table row for a surface, or nothing. The kernel driver writes the table in this fixed order.
std::optional<uint32_t> AddressingE10Macro::ChooseEntry(const LayoutRequest& request, TileMode mode,
                                                        TileType type, uint32_t samples,
                                                        bool addressableKeys) const {
    const SurfaceLayoutFlags& flags = request.flags;
    // Rows 18 and 24: thick tiles whose elements have the order of thin ones, which not all drivers offer.
    const bool thickType = type == TileType::Thick || thickAsThin_;
    switch (mode) {
        case TileMode::MicroThick: return thickType ? 19 : 18;
        case TileMode::MacroThick: return thickType ? 20 : 24;
        case TileMode::Macro3dThick: return 21;
        case TileMode::MacroExtraThick: return 25;
        case TileMode::Macro3dExtraThick: return 26;
        case TileMode::PrtThick: return kPrtThickEntry;
        default: break;
    }
    struct Choice {
        TileType type = TileType::Display;
        TileMode mode = TileMode::MicroThin;
        uint32_t entry = 0;
    };
    constexpr Choice kChoices[] = {
        {TileType::Depth, TileMode::MicroThin, kMicroDepthEntry},
        {TileType::Depth, TileMode::PrtThin, 6},
        {TileType::Display, TileMode::MicroThin, 9},
        {TileType::Display, TileMode::MacroThin, 10},
        {TileType::Display, TileMode::PrtThin, 11},
        {TileType::Thin, TileMode::MicroThin, 13},
        {TileType::Thin, TileMode::MacroThin, 14},
        {TileType::Thin, TileMode::Macro3dThin, 15},
        {TileType::Thin, TileMode::PrtThin, 16},
        {TileType::Rotated, TileMode::MicroThin, 27},
        {TileType::Rotated, TileMode::MacroThin, 28},
        {TileType::Rotated, TileMode::PrtThin, 29},
        {TileType::Rotated, TileMode::PrtMacroThin, 30},
    };
    for (const Choice& choice : kChoices) {
        if (choice.type == type && choice.mode == mode) return choice.entry;
    }
    // Macro-tiled depth has rows 0 to 4, by the bytes of a micro tile or by the samples.
    if (!flags.depth && !flags.stencil) return std::nullopt;
    if (addressableKeys || flags.compressed || flags.depthBySize || flags.arrayTiling) {
        const uint32_t tileBytes = MicroTileBytes(mode, request.bpp) * samples;
        return tileBytes >= 64 && tileBytes <= 512 ? std::countr_zero(tileBytes / 64) : 4;
    }
    if (samples > 8) return std::nullopt;
    return samples == 1 ? 0 : samples == 8 ? 2 : 1;
}

/// On some chips of family 130, aligns the pitch of compressed surfaces to 256 elements if they use another
/// number of pipes than the GPU has, and no longer reports that (`otherPipes`).
void AddressingE10Macro::AdjustMacroAlignments(const LayoutRequest& request, TileMode mode, uint32_t,
                                               SurfaceLayoutOutput& output) const {
    const bool isCompressed = request.padForCompression && request.mipLevel == 0;
    const bool hasOtherPipes = mode == TileMode::PrtThin && output.otherPipes && !request.flags.prt;
    if (!alignsCompressed_ || !isCompressed || !hasOtherPipes) return;
    output.pitchAlign = static_cast<uint32_t>(AlignUp(output.pitchAlign, 256));
    output.otherPipes = false;
}

/// Pads a multisampled surface's pitch until each split's compression metadata fills all pipes evenly.
void AddressingE10Macro::PadMacroPitch(const LayoutRequest& request, TileMode, uint32_t samples,
                                       SurfaceLayoutOutput& output, Extent& extent) const {
    if (FamilyClass() != kFamily130 || !request.flags.compressed || samples == 1 || request.mipLevel > 0)
        return;
    const uint32_t splitSamples = output.tileInfo.tileSplitBytes / (request.bpp * 8);
    if (splitSamples == 0 || splitSamples >= samples) return;  // tiles aren't split
    // A byte of metadata describes 256 bytes of the surface.
    const uint64_t evenBytes = uint64_t{pipeInterleave_} * GetPipes(output.tileInfo) * 256;
    const uint64_t splitBytes = extent.pitch * extent.height * splitSamples * request.bpp / 8;
    if (splitBytes % evenBytes == 0) return;
    const uint64_t evenElements = evenBytes / std::max(request.bpp / 8, 1u) / splitSamples;
    const uint64_t macroElements = uint64_t{output.pitchAlign} * output.heightAlign;
    if (evenElements % macroElements != 0) return;
    // Widen the surface to whole groups of macro-tile columns. A group has enough tiles, in all rows
    // together: for a multiple of eight tiles, two columns do if there are four rows.
    uint64_t columns = evenElements / macroElements;
    for (uint64_t rows = extent.height / output.heightAlign; rows > 1 && rows % 2 == 0 && columns % 2 == 0;
         rows /= 2) {
        columns /= 2;
    }
    output.pitchAlign *= static_cast<uint32_t>(columns);
    extent.pitch = AlignUp(extent.pitch, output.pitchAlign);
}

/// Lays out a fragment mask, which tells for each sample of a pixel which stored colour (fragment) it has.
AddressingStatus AddressingE10Macro::ComputeFragmentMaskLayout(const FragmentMaskInput& input,
                                                               FragmentMaskLayout& layout) const {
    // Its macro tile is chosen by the bits of all samples together: each has the number of a stored colour
    // and, if there are fewer colours than samples, one bit more. Rows 14 and 15 are for such surfaces.
    const uint32_t samples = std::max(input.numSamples, 1u);
    const uint32_t frags = input.numFrags != 0 ? input.numFrags : samples;
    uint32_t bits = (std::has_single_bit(frags) ? std::countr_zero(frags) : 0) + (samples > frags ? 1 : 0);
    if (bits == 3) bits = 4;  // 3 bits take the room of 4
    FragmentMaskInput masked = input;
    masked.tileIndex = input.tileMode == TileMode::MacroThin ? 14 : 15;
    const TableTile tile =
        GetTableTile(masked.tileIndex, {.fragmentMask = true}, std::max(bits * samples, 8u), samples);
    masked.tileInfo = tile.info;

    const AddressingStatus status = AddressingE10::ComputeFragmentMaskLayout(masked, layout);
    if (status != AddressingStatus::Success) return status;
    layout.macroModeIndex = tile.macroModeIndex;
    return AddressingStatus::Success;
}

/// Finds the compression metadata's size: a byte for 256 bytes of surface, padded to whole pipe interleaves.
AddressingStatus AddressingE10Macro::ComputeCompressionSize(const CompressionSizeInput& input,
                                                            CompressionSize& size) const {
    if (FamilyClass() != kFamily130 || !IsMacroTiled(input.tileMode)) return AddressingStatus::NotSupported;
    const uint32_t allPipesBytes = pipeInterleave_ * GetPipes(input.tileInfo);
    size = {.bytes = input.surfSize / 256, .baseAlign = allPipesBytes * input.alignFactor};
    size.clearBytes = size.bytes;
    const uint32_t tileBytes = input.bpp * input.numSamples * 8;
    // If micro tiles are split, a clear writes the metadata of one split. It must fill all pipes evenly.
    if (input.numSamples > 1 && input.tileInfo.tileSplitBytes < tileBytes) {
        size.clearBytes = size.bytes * input.tileInfo.tileSplitBytes / tileBytes;
        if (size.clearBytes % allPipesBytes != 0) size.clearBytes = 0;
    }
    size.wholeInterleave = size.bytes % allPipesBytes == 0;
    size.wasAligned = size.baseAlign != 0 && size.bytes % size.baseAlign == 0;
    if (!size.wasAligned) {
        const uint64_t padded = AlignUp(size.bytes, allPipesBytes);
        if (size.clearBytes == size.bytes) size.clearBytes = padded;
        size.bytes = padded;
    }
    return AddressingStatus::Success;
}

AddressingStatus AddressingE10Macro::ComputeColorKeyAddress(const CompressionKeyInput& input,
                                                            PixelAddress& key) const {
    return ComputeKeyAddress(input, /*keyBits=*/4, key);
}

AddressingStatus AddressingE10Macro::ComputeDepthKeyAddress(const CompressionKeyInput& input,
                                                            PixelAddress& key) const {
    return ComputeKeyAddress(input, /*keyBits=*/32, key);
}

/// Finds the compression key, of `keyBits`, for a byte of a surface. A micro tile's key lies on the pipe of
/// the tile itself. There, the keys of the first tiles of all banks come first, then those of the second.
AddressingStatus AddressingE10Macro::ComputeKeyAddress(const CompressionKeyInput& input, uint32_t keyBits,
                                                       PixelAddress& key) const {
    if (FamilyClass() != kFamily130 || !input.addressableKeys) return AddressingStatus::NotSupported;
    if (input.bpp == 0 || input.bpp > 128 || !std::has_single_bit(input.tileInfo.banks))
        return AddressingStatus::InvalidParameter;
    const uint32_t interleaveLog2 = std::countr_zero(pipeInterleave_);
    const uint32_t pipes = GetPipes(input.tileInfo);
    const uint32_t banks = input.tileInfo.banks;
    // Take the pipe's and the bank's bits out of the address, to count the tile's bytes on its bank.
    const uint64_t interleaves = input.surfaceAddress >> interleaveLog2;
    const uint64_t pipe = interleaves % pipes;
    const uint64_t bank = interleaves / pipes % banks;
    const uint64_t inBank =
        (interleaves / pipes / banks << interleaveLog2) | input.surfaceAddress % pipeInterleave_;

    // Keys are counted in half bytes, of which a pipe interleave has twice as many.
    const uint64_t tile = inBank / (input.bpp * 8);
    const uint64_t keys = (tile * banks + bank) * (keyBits / 4);
    const uint64_t offset =
        (keys / (pipeInterleave_ * 2) * pipes + pipe) * (pipeInterleave_ * 2) + keys % (pipeInterleave_ * 2);
    key = {.byte = offset / 2, .bit = static_cast<uint32_t>(offset % 2 * 4)};
    return AddressingStatus::Success;
}

}  // namespace mmd
