#include <algorithm>
#include <bit>

#include "addressing/tile_mode_addressing.h"
#include "services/bytes.h"

// Addresses of single elements on engines 6, 8 and 10, and swizzles that shift surfaces.
//
// Macro tiles spread micro tiles of 8 x 8 elements over the banks of each pipe (channel) of the GPU's memory.
// A bank and a pipe swizzle say where a surface's first tile lies. Joined in one number, they are a tile
// swizzle, which the GPU takes as part of the surface's base address in units of 256 bytes.

namespace mmd {
namespace {

/// Engine 6 can store the components of a micro tile's elements apart from each other: first that of all 64
/// elements, then the next. This class finds the one that `tileBase` and `componentBits` describe.
class ComponentPlane {
public:
    ComponentPlane(const PixelSurface& surface, uint32_t samples)
        : surface_(surface), elements_(uint64_t{64} * Thickness(surface.tileMode) * samples) {}

    /// Whether the surface describes a component rather than whole elements. Only surfaces whose samples lie
    /// side by side, as those of depth do, can have their components apart.
    static bool IsUsed(const PixelSurface& surface) {
        return IsMicroTiled(surface.tileMode) && surface.samplesInnermost && surface.componentBits != 0 &&
               surface.componentBits != surface.bpp;
    }

    /// Whether the component of all elements lies inside the micro tile.
    bool FitsTile() const {
        return surface_.tileBase + elements_ * surface_.componentBits <= elements_ * surface_.bpp;
    }

    /// Turns the address at which the element would lie as a whole into that of its component. In bits.
    uint64_t Enter(uint64_t bits) const {
        const uint64_t inTile = bits % TileBits();
        return bits - inTile + surface_.tileBase + inTile / surface_.bpp * surface_.componentBits;
    }

    /// Inverts Enter. Returns nothing if the address belongs to another component.
    std::optional<uint64_t> Leave(uint64_t bits) const {
        const uint64_t inTile = bits % TileBits();
        if (inTile < surface_.tileBase) return std::nullopt;
        const uint64_t element = (inTile - surface_.tileBase) / surface_.componentBits;
        if (element >= elements_) return std::nullopt;
        return bits - inTile + element * surface_.bpp;
    }

private:
    uint64_t TileBits() const { return elements_ * surface_.bpp; }

    const PixelSurface& surface_;
    uint64_t elements_;  // of a micro tile, with all slices and samples
};

}  // namespace

/// How many samples of each pixel are stored. From later engine 8 on: its fragments.
uint32_t TileModeAddressing::GetSamples(const PixelSurface& surface) const {
    const bool storesFragments = FamilyClass() >= kLateEngine8 && surface.numFrags != 0;
    return std::max(storesFragments ? surface.numFrags : surface.numSamples, 1u);
}

/// The micro or macro tile that the surface consists of, or nothing if its parameters don't fit together.
std::optional<TiledBlock> TileModeAddressing::GetBlock(const PixelSurface& requested) const {
    PixelSurface surface = requested;
    surface.numSamples = GetSamples(requested);
    surface.samplesInnermost |= surface.tileType == TileType::Depth;
    const uint32_t thickness = Thickness(surface.tileMode);
    const bool isTiled = !IsLinear(surface.tileMode) && thickness != 0;
    const bool hasKnownBits = surface.bpp <= 128 && std::has_single_bit(surface.bpp);
    const bool hasKnownSamples = surface.numSamples <= maxSamples_ && std::has_single_bit(surface.numSamples);
    if (!isTiled || !hasKnownBits || !hasKnownSamples) return std::nullopt;
    std::optional<TiledBlock> block;
    if (IsMicroTiled(surface.tileMode)) {
        const uint32_t samplesLog2 = std::countr_zero(surface.numSamples);
        const BitRow row =
            BuildMicroRow(surface.bpp, surface.tileType, thickness, samplesLog2, surface.samplesInnermost);
        if (row.size() > 0) block = BuildMicroBlock(row, thickness, samplesLog2);
    } else {
        block = BuildMacroBlock(surface);
    }
    // Odd parameters can give two elements the same address.
    return block && block->IsSound() ? block : std::nullopt;
}

/// Prepares a tiled surface for finding addresses. Returns nothing unless it consists of whole tiles.
std::optional<TiledSurface> TileModeAddressing::OpenTiledSurface(const PixelSurface& surface) const {
    const std::optional<TiledBlock> block = GetBlock(surface);
    const auto isWhole = [](uint32_t size, uint32_t log2) {
        return size != 0 && size >> log2 << log2 == size;
    };
    if (!block || !isWhole(surface.pitch, block->widthLog2) || !isWhole(surface.height, block->heightLog2)) {
        return std::nullopt;
    }
    // Only macro tiles are spread over pipes and banks, so only they have swizzles.
    if (!IsMacroTiled(surface.tileMode)) return TiledSurface(*block, surface.pitch, surface.height);
    return TiledSurface(
        *block, surface.pitch, surface.height, GetSliceShift(surface.tileMode, surface.tileInfo),
        options_.combinedSwizzle ? SplitSwizzle(surface.bankSwizzle, surface.tileInfo)
                                 : BankSwizzle{.bank = surface.bankSwizzle, .pipe = surface.pipeSwizzle});
}

/// Finds the address of an element. Until the end, addresses count bits.
AddressingStatus TileModeAddressing::AddressFromCoord(const PixelSurface& surface, const ElementCoord& coord,
                                                      PixelAddress& address) const {
    const uint32_t samples = GetSamples(surface);
    const uint32_t slices = std::max(surface.numSlices, 1u);
    const Extent extent{.pitch = surface.pitch, .height = surface.height, .slices = slices};
    const bool isInside =
        coord.x < surface.pitch && coord.y < surface.height && coord.z < slices && coord.sample < samples;
    const bool isPossible = samples <= maxSamples_ && surface.bpp != 0 &&
                            GetSurfaceBytes(extent, uint64_t{surface.bpp} * samples);
    if (!isInside || !isPossible) return AddressingStatus::InvalidParameter;
    uint64_t bits = 0;
    if (IsLinear(surface.tileMode)) {
        const uint64_t row = (uint64_t{coord.sample} * slices + coord.z) * surface.height + coord.y;
        bits = (row * surface.pitch + coord.x) * surface.bpp;
    } else {
        const std::optional<TiledSurface> tiled = OpenTiledSurface(surface);
        if (!tiled) return AddressingStatus::InvalidParameter;
        bits = tiled->AddressOf(coord);
        if (engine_ == 6 && ComponentPlane::IsUsed(surface)) {
            const ComponentPlane plane(surface, samples);
            if (!plane.FitsTile()) return AddressingStatus::InvalidParameter;
            bits = plane.Enter(bits);
        }
    }
    address = {.byte = bits / 8, .bit = static_cast<uint32_t>(bits % 8)};
    return AddressingStatus::Success;
}

/// Finds the element to which the bit at `address` belongs. Fails for padding that belongs to none.
AddressingStatus TileModeAddressing::CoordFromAddress(const PixelSurface& surface,
                                                      const PixelAddress& address,
                                                      ElementCoord& coord) const {
    const uint32_t samples = GetSamples(surface);
    const uint32_t slices = std::max(surface.numSlices, 1u);
    // Thick tiles may reach beyond the last slice.
    const Extent extent{.pitch = surface.pitch,
                        .height = surface.height,
                        .slices = AlignUp(slices, std::max(Thickness(surface.tileMode), 1u))};
    const std::optional<uint64_t> size = GetSurfaceBytes(extent, uint64_t{surface.bpp} * samples);
    if (address.bit > 7 || samples > maxSamples_ || !size || address.byte >= *size) {
        return AddressingStatus::InvalidParameter;
    }
    uint64_t bits = address.byte * 8 + address.bit;
    std::optional<ElementCoord> found;
    if (IsLinear(surface.tileMode)) {
        const uint64_t element = bits / surface.bpp;
        const uint64_t row = element / surface.pitch;
        const uint64_t plane = row / surface.height;
        found = {.x = static_cast<uint32_t>(element % surface.pitch),
                 .y = static_cast<uint32_t>(row % surface.height),
                 .z = static_cast<uint32_t>(plane % slices),
                 .sample = static_cast<uint32_t>(plane / slices)};
    } else if (const std::optional<TiledSurface> tiled = OpenTiledSurface(surface)) {
        std::optional<uint64_t> start = bits;
        if (engine_ == 6 && ComponentPlane::IsUsed(surface))
            start = ComponentPlane(surface, samples).Leave(bits);
        if (start) found = tiled->ElementAt(*start / surface.bpp * surface.bpp);
    }
    if (!found || found->z >= slices || found->sample >= samples) return AddressingStatus::InvalidParameter;
    coord = *found;
    return AddressingStatus::Success;
}

/// How much further each slice of a surface begins than the one before: by nearly half of the pipes in 3d
/// modes, else by nearly half of the banks. Partially resident surfaces don't shift slices.
SliceShift TileModeAddressing::GetSliceShift(TileMode mode, const TileInfo& info) const {
    const uint32_t pipes = GetPipes(info);
    const TileModeTraits traits = GetTileModeTraits(mode);
    SliceShift shift{.carries = engine_ == 6};
    if (!IsMacroTiled(mode) || traits.prt) return shift;
    const uint32_t pipeStep = pipes < 4 ? 1 : pipes / 2 - 1;
    shift.step = traits.shiftsPipes ? pipeStep : (GetBanks(info) / 2 - 1) * pipes;
    return shift;
}

/// Splits a tile swizzle. In an address, pipe bits follow the pipe interleave, and bank bits lie further up.
BankSwizzle TileModeAddressing::SplitSwizzle(uint32_t tileSwizzle, const TileInfo& info) const {
    const uint32_t pipes = GetPipes(info);
    const uint32_t fields = tileSwizzle / (pipeInterleave_ / 256);
    const uint32_t banks = std::max(GetBanks(info), 1u);
    return {.bank = fields / pipes / bankInterleave_ % banks, .pipe = fields % pipes};
}

uint32_t TileModeAddressing::JoinSwizzle(const BankSwizzle& swizzle, const TileInfo& info,
                                         uint64_t baseAddress) const {
    const uint32_t fields = swizzle.bank * bankInterleave_ * GetPipes(info) + swizzle.pipe;
    return fields * (pipeInterleave_ / 256) ^ static_cast<uint32_t>(baseAddress / 256);
}

/// Finds the tile swizzle of a slice, which begins on another pipe or bank than the surface (GetSliceShift).
AddressingStatus TileModeAddressing::ComputeSliceSwizzle(TileMode mode, const TileInfo& info,
                                                         uint32_t baseSwizzle, uint32_t slice,
                                                         uint64_t baseAddress, uint32_t& tileSwizzle) const {
    if (GetBanks(info) == 0) return AddressingStatus::InvalidParameter;
    tileSwizzle = 0;
    if (!IsMacroTiled(mode)) return AddressingStatus::Success;
    BankSwizzle shifted = GetSliceShift(mode, info)
                              .Apply(SplitSwizzle(baseSwizzle, info), slice / Thickness(mode),
                                     std::countr_zero(GetPipes(info)));
    shifted.bank %= GetBanks(info);
    tileSwizzle = JoinSwizzle(shifted, info, baseAddress);
    return AddressingStatus::Success;
}

/// Lets each surface begin three banks after the one before, or one bank with `everyBank`. As 3 is odd, each
/// bank has its turn before one comes again. In modes that shift pipes, the next pipe follows, too.
uint32_t TileModeAddressing::ComputeSurfaceSwizzle(TileMode mode, const TileInfo& info, uint32_t surfaceIndex,
                                                   bool everyBank) const {
    if (GetBanks(info) == 0) return 0;
    const BankSwizzle swizzle{
        .bank = (everyBank ? surfaceIndex : surfaceIndex * 3) % GetBanks(info),
        .pipe = GetTileModeTraits(mode).shiftsPipes ? surfaceIndex % GetPipes(info) : 0};
    return JoinSwizzle(swizzle, info);
}

/// At which multiples of rows a right eye's picture may start, so that one swizzle fits all its tiles.
uint32_t TileModeAddressing::GetEyeAlignment(const SurfaceLayoutOutput& layout, TileMode mode, uint32_t bits,
                                             uint32_t samples) const {
    const std::optional<TiledBlock> block = GetBlock({.bpp = bits,
                                                      .pitch = layout.pitchAlign,
                                                      .numSamples = samples,
                                                      .tileMode = mode,
                                                      .tileType = layout.tileType,
                                                      .tileInfo = layout.tileInfo});
    if (!block) return 1;
    // The right eye's picture adds its first row to y, while its swizzle is XORed. Both give the same pipes
    // and banks if that row is a multiple of their highest y bit: it may flip this bit, and carries above it.
    uint32_t rowBits = 1;
    for (const TiledBlock::Field& field : {block->pipe, block->bank}) {
        for (uint32_t i = 0; i < field.log2; ++i) {
            rowBits |= UnpackCoord(block->row[field.shift + i]).y;
        }
    }
    return std::bit_floor(rowBits);
}

/// The bank and pipe of the first element below the left eye's picture.
uint32_t TileModeAddressing::ComputeRightEyeSwizzle(const PixelSurface& surface) const {
    if (!IsMacroTiled(surface.tileMode)) return 0;
    const std::optional<TiledBlock> block = GetBlock(surface);
    if (!block) return 0;
    const uint64_t firstRow = EvaluateRow(block->row, PackCoord({.y = surface.height}));
    return JoinSwizzle({.bank = block->bank.Take(firstRow), .pipe = block->pipe.Take(firstRow)},
                       surface.tileInfo);
}

}  // namespace mmd
