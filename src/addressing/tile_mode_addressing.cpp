#include "addressing/tile_mode_addressing.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "addressing/element_format.h"
#include "services/bytes.h"

// Layout steps that engines 6, 8 and 10 share. Macro tiles spread micro tiles of 8 x 8 elements (pixels or
// compressed blocks) over memory's pipes and banks. Thick tiles hold several slices of a volume.

namespace mmd {
namespace {

constexpr uint64_t kMaxDimension = uint64_t{1} << 31;  // elements; products of two stay within 64 bits
constexpr uint32_t kMostSamples = 16;                  // of any engine

/// The next power of two, but no more than kMaxDimension.
uint64_t PadToPow2(uint64_t value) { return std::min(std::bit_ceil(value), kMaxDimension); }

}  // namespace

AddressingStatus ComputeSurfaceLayout(const SurfaceAddressingLib& library, const SurfaceLayoutInput& input,
                                      SurfaceLayoutOutput& output) {
    const auto* engine = dynamic_cast<const TileModeAddressing*>(&library);
    if (!engine || engine->FamilyClass() == SurfaceAddressingLib::kUnknownFamily)
        return AddressingStatus::NotSupported;
    return engine->ComputeLayout(input, output);
}

/// Checks the request, settles its size and tile mode, has the engine lay it out, and adds sizes in pixels.
AddressingStatus TileModeAddressing::ComputeLayout(const SurfaceLayoutInput& input,
                                                   SurfaceLayoutOutput& output) const {
    if (Thickness(input.tileMode) > 1 && input.numSamples > 1) return AddressingStatus::InvalidParameter;
    if (options_.checkSizes && (input.size != sizeof(input) || output.size != sizeof(output))) {
        return AddressingStatus::SizeMismatch;
    }
    // Only level 0 may leave the mode to the library.
    const bool isKnownMode =
        input.tileMode == TileMode::AutoTileMode ? input.mipLevel == 0 : Thickness(input.tileMode) != 0;
    const bool hasKnownSamples = std::max(input.numSamples, input.numFrags) <= kMostSamples;
    if (!isKnownMode || !hasKnownSamples || input.bpp > 128) return AddressingStatus::InvalidParameter;

    LayoutRequest request{input};
    request.numSamples = std::max(input.numSamples, 1u);
    request.numSlices = std::max(input.numSlices, 1u);
    request.pixelHeight = input.height;
    AdjustLayoutInput(request);

    output = {.size = output.size,
              .pixelBits = input.bpp,
              .numSamples = request.numSamples,
              .tileType = input.tileType,
              .tileIndex = kNoIndex,
              .macroModeIndex = kNoMacroMode,
              .stereoInfo = output.stereoInfo};
    // Settle the size in elements, then the tile mode: from the GPU's table, chosen freely, or improved.
    if (!SettleSize(request)) return AddressingStatus::InvalidParameter;

    if (options_.useTileIndex && request.tileIndex != kNoIndex) {
        const AddressingStatus status = ResolveTileIndex(request, output.macroModeIndex);
        if (status != AddressingStatus::Success) return status;
    }
    request.padForCompression = request.flags.compressed;
    if (request.tileMode == TileMode::AutoTileMode) {
        ChooseTileMode(request);
    } else {
        PrepareTileMode(request);
        OptimizeTileMode(request);
    }
    const AddressingStatus status = ComputeClassLayout(request, output);
    if (status != AddressingStatus::Success) return status;

    const ElementFormat format = GetElementFormat(request.format);
    // Turn the padded size back into pixels. With `thirds`, each has three elements.
    const bool thirds = format.packing == ElementFormat::Packing::ThreeComponents;
    const uint64_t pixelPitch =
        thirds ? std::max(output.pitch / format.expandX, 1u) : uint64_t{output.pitch} * format.expandX;
    const uint64_t pixelHeight = uint64_t{output.height} * format.expandY;
    const bool rightEye = request.flags.stereo && output.stereoInfo;
    if (std::max(pixelPitch, rightEye ? pixelHeight * 2 : pixelHeight) > UINT32_MAX) {
        return AddressingStatus::InvalidParameter;
    }
    output.bpp = request.bpp;
    output.pixelPitch = static_cast<uint32_t>(pixelPitch);
    output.pixelHeight = static_cast<uint32_t>(pixelHeight);

    // The right eye's picture follows the left one, and has the same size.
    if (rightEye) {
        *output.stereoInfo = {.eyeHeight = output.height,
                              .rightOffset = output.surfSize,
                              .rightSwizzle = ComputeRightEyeSwizzle({.bpp = output.bpp,
                                                                      .pitch = output.pitch,
                                                                      .height = output.height,
                                                                      .numSamples = output.numSamples,
                                                                      .tileMode = output.tileMode,
                                                                      .tileType = output.tileType,
                                                                      .tileInfo = output.tileInfo})};
        output.height *= 2;
        output.pixelHeight *= 2;
        output.surfSize *= 2;
    }

    // The slices that only pad the surface count as part of the last one.
    output.sliceSize = output.surfSize;
    if (!request.flags.volume) {
        output.sliceSize /= output.depth;
        if (input.numSlices > 1 && input.slice == input.numSlices - 1) {
            output.sliceSize *= output.depth - std::min(input.slice, output.depth - 1);
        } else if (input.numSlices > 1 && options_.reportNextLevel) {
            output.nextLevelMicroTiled = false;  // only reported for the last slice
        }
    }
    // Registers hold numbers of micro tiles, less 1.
    output.pitchTileMax = output.pitch / 8 - 1;
    output.heightTileMax = output.height / 8 - 1;
    output.sliceTileMax = output.pitch * output.height / 64 - 1;
    return AddressingStatus::Success;
}

/// Turns the request's size from pixels into elements, and pads it to powers of two if the caller wants so or
/// it is a mip level. Returns false if it is too large, or if nothing tells the bits of an element.
bool TileModeAddressing::SettleSize(LayoutRequest& request) const {
    const ElementFormat format = GetElementFormat(request.format);
    uint64_t basePitch = request.basePitch;
    uint64_t width = request.width;
    uint64_t height = request.height;
    uint64_t slices = request.numSlices;
    // Pad level 0 of compressed formats to multiples of 4 x 4 pixels, whatever the size of their blocks.
    if (IsBlockFormat(request.format) && request.mipLevel == 0) {
        width = AlignUp(width, 4);
        height = AlignUp(height, 4);
    }
    if (request.format != 0) {
        request.bpp = format.ElementBits();
        if (format.packing == ElementFormat::Packing::ThreeComponents) {  // three elements for each pixel
            basePitch *= format.expandX;
            width *= format.expandX;
        } else {
            // Engine 8's first chips leave incomplete blocks at the edges to the padding.
            const bool truncate =
                FamilyClass() == kEarlyEngine8 && format.packing == ElementFormat::Packing::CompressedBlock;
            const auto toElements = [truncate](uint64_t pixels, uint32_t expand) {
                return (truncate ? pixels : pixels + expand - 1) / expand;
            };
            basePitch = toElements(basePitch, format.expandX);
            width = toElements(width, format.expandX);
            height = toElements(height, format.expandY);
        }
    }
    width = std::max<uint64_t>(width, 1);
    height = std::max<uint64_t>(height, 1);

    if (request.flags.pow2Pad || request.mipLevel > 0) {
        width = PadToPow2(width);
        height = PadToPow2(height);
        // A cube's slices are its six faces. In mip levels, PadDimensions decides about them.
        if (request.flags.pow2Pad || !request.flags.cube) slices = PadToPow2(slices);
    }
    if (request.bpp == 0 || std::max({basePitch, width, height, slices}) > kMaxDimension) return false;
    request.basePitch = static_cast<uint32_t>(basePitch);
    request.width = static_cast<uint32_t>(width);
    request.height = static_cast<uint32_t>(height);
    request.numSlices = static_cast<uint32_t>(slices);
    return true;
}

AddressingStatus TileModeAddressing::TileInfoToRegisterFields(const TileInfo&, TileInfo&) const {
    return AddressingStatus::NotSupported;
}

AddressingStatus TileModeAddressing::RegisterFieldsToTileInfo(const TileInfo&, TileInfo&) const {
    return AddressingStatus::NotSupported;
}

AddressingStatus TileModeAddressing::ResolveTileIndex(LayoutRequest&, uint32_t&) const {
    return AddressingStatus::NotSupported;
}

void TileModeAddressing::OptimizeTileMode(LayoutRequest& request) const {
    SaveSpace(request);
    OptimizeClassTileMode(request);
}

/// Replaces the request's macro-tiled mode where it wastes space or needs a larger base alignment than the
/// caller accepts. Mip levels and partially resident surfaces keep their mode.
void TileModeAddressing::SaveSpace(LayoutRequest& request) const {
    const SurfaceLayoutFlags& flags = request.flags;
    if (!flags.texture && !flags.optimizeSpace && request.maxBaseAlign == 0) return;
    if (request.mipLevel > 0 || flags.prt || GetTileModeTraits(request.tileMode).prt) return;

    std::optional<MacroAlignments> macro;
    if (IsMacroTiled(request.tileMode)) {
        macro = GetMacroAlignments(request);
        if (!macro) return;
    }
    const uint32_t baseAlign = macro ? macro->base : 0;  // of the requested mode, even if it changes below
    const uint64_t area = uint64_t{request.width} * request.height;
    const auto paddedArea = [&](uint32_t pitchAlign, uint32_t heightAlign) {
        return AlignUp(request.width, pitchAlign) * AlignUp(request.height, heightAlign);
    };
    // Surfaces smaller than a macro tile, or that padding would make more than half as large again.
    const auto isWasteful = [&] {
        return request.width < macro->pitch || request.height < macro->height ||
               paddedArea(macro->pitch, macro->height) * 2 > area * 3;
    };

    // Textures: a single row is linear, and macro tiles give way to thinner ones, or to micro tiles.
    if (!flags.displayMinPitch && flags.texture && request.numSamples == 1) {
        const bool isTiledRow = request.height == 1 && !IsLinear(request.tileMode);
        const bool isPlainColor = !IsBlockFormat(request.format) && !flags.depth && !flags.stencil;
        if (isTiledRow && isPlainColor && linearTextures_ && !flags.noLinear) {
            request.tileMode = TileMode::LinearAligned;
        } else if (macro && !flags.addressableKeys) {
            const TileMode thinner = DegradeThickMode(request.tileMode, request.bpp);
            if (isWasteful()) {
                request.tileMode = MicroModeFor(request.tileMode);
            } else if (thinner != request.tileMode) {
                request.tileMode = thinner;
                macro = GetMacroAlignments(request);
                if (!macro) return;
                if (isWasteful()) request.tileMode = TileMode::MicroThick;  // even if `thinner` is thin
            }
        }
    }
    // The caller wants the least space.
    if (flags.optimizeSpace && request.numSamples == 1 && IsMacroTiled(request.tileMode) &&
        paddedArea(macro->pitch, macro->height) > paddedArea(8, 8)) {
        request.tileMode = MicroModeFor(request.tileMode);
    }
    // The caller can't align the surface to whole macro tiles of the mode that it asked for. Those of
    // partially resident (prt) modes need 64 KiB; if that is too much as well, micro tiles need least.
    if (request.maxBaseAlign != 0 && IsMacroTiled(request.tileMode) && baseAlign > request.maxBaseAlign) {
        if (request.numSamples == 1 && request.maxBaseAlign < kPrtTileBytes) {
            request.tileMode = MicroModeFor(request.tileMode);
        } else if (request.numSamples == 1 && flags.stencilMatch) {
            request.tileMode = TileMode::MicroThin;  // a stencil surface can always match these
        } else {
            ChoosePrtMode(request);
        }
    }
}

/// A mode with fewer slices if tiles of `mode` exceed a memory row, unless it swaps banks.
TileMode TileModeAddressing::DegradeThickMode(TileMode mode, uint32_t bits) const {
    const uint32_t tileBytes = MicroTileBytes(mode, bits);
    const bool canChange = IsMacroTiled(mode) && !GetTileModeTraits(mode).bankSwapped;
    if (options_.keepThickModes || !canChange || tileBytes <= rowSize_) return mode;
    return tileBytes / 2 <= rowSize_ ? NextThinnerMode(mode) : ThinMode(mode);
}

/// Rounds a pitch alignment up for surfaces that are shown by displays.
uint32_t TileModeAddressing::AlignForDisplay(const SurfaceLayoutFlags& flags, uint32_t pitchAlign) const {
    if (flags.display || flags.displayMinPitch) {
        pitchAlign = static_cast<uint32_t>(AlignUp(pitchAlign, 32));
    }
    return flags.displayMinPitch ? std::max(pitchAlign, minPitchAlign_) : pitchAlign;
}

/// Rounds the request's size up to the alignments and whole tiles, and a cube's slices to a power of two.
TileModeAddressing::Extent TileModeAddressing::PadDimensions(const LayoutRequest& request, TileMode mode,
                                                             uint32_t pitchAlign,
                                                             uint32_t heightAlign) const {
    const uint32_t thickness = Thickness(mode);
    uint64_t slices = request.numSlices;
    // Level 0 of a thin cube map keeps its six faces.
    const bool padCube = (request.mipLevel > 0 && slices > 1) || thickness > 1;
    if (request.flags.cube && padCube && (!options_.plainCubes || request.flags.cubeAsArray)) {
        slices = std::bit_ceil(slices);
    }
    return {.pitch = AlignUp(request.width, pitchAlign),
            .height = AlignUp(request.height, heightAlign),
            .slices = AlignUp(slices, thickness)};
}

/// Rounds `length` up to a multiple of `alignment` that, times `factor`, is a multiple of `modulus`.
uint64_t TileModeAddressing::GrowSide(uint64_t length, uint64_t alignment, uint64_t factor,
                                      uint64_t modulus) {
    return AlignUp(length, std::lcm(alignment, modulus / std::gcd(modulus, factor)));
}

/// Lays out a surface whose rows follow each other. `samples` are those stored for each pixel.
AddressingStatus TileModeAddressing::LayOutLinear(const LayoutRequest& request, TileMode mode,
                                                  uint32_t samples, SurfaceLayoutOutput& output) const {
    // On engines 6 and 8, an aligned row fills whole pipe interleaves and has 64 elements or more. On engine
    // 10, 64 bytes and 8 elements are enough, as only whole slices fill interleaves (except with
    // `interleavedRows`). Elements smaller than a byte count as a byte, but not on engine 6.
    const uint32_t bytes = (request.bpp + 7) / 8;
    const uint32_t perInterleave = engine_ == 6 ? pipeInterleave_ * 8 / request.bpp : pipeInterleave_ / bytes;
    const uint32_t interleavedRow = std::max(perInterleave, 64u);
    const bool aligned = mode == TileMode::LinearAligned;
    const bool mayHaveShortRows = engine_ == 10 && aligned;
    output.tileMode = mode;
    output.baseAlign = aligned ? pipeInterleave_ : std::max(request.bpp / 8, 1u);
    output.pitchAlign = 1;
    output.heightAlign = 1;
    output.depthAlign = 1;
    if (aligned) {
        output.pitchAlign =
            mayHaveShortRows && !request.flags.interleavedRows ? std::max(64 / bytes, 8u) : interleavedRow;
    }
    output.pitchAlign = AlignForDisplay(request.flags, output.pitchAlign);

    // Engines 6 and 8 pad rows of three-component pixels to a power of two of pixels, not of components.
    const bool thirds = engine_ != 10 && aligned && request.mipLevel == 0 &&
                        GetElementFormat(request.format).packing == ElementFormat::Packing::ThreeComponents;
    LayoutRequest padded = request;
    if (thirds) padded.width = std::bit_ceil(std::max(request.width / 3, 1u));
    Extent extent = PadDimensions(padded, mode, output.pitchAlign, output.heightAlign);
    if (thirds) extent.pitch *= 3;

    // Each slice fills whole pipe interleaves, though its rows needn't.
    if (mayHaveShortRows) {
        extent.pitch = GrowSide(extent.pitch, output.pitchAlign, extent.height * samples, interleavedRow);
        output.heightAlign = interleavedRow / static_cast<uint32_t>(std::gcd(extent.pitch, interleavedRow));
    }
    if (request.pitchAlignOverride != 0) {
        output.pitchAlign = request.pitchAlignOverride;
        extent.pitch = AlignUp(extent.pitch, output.pitchAlign);
    }
    if (request.heightAlignOverride != 0) {
        output.heightAlign = request.heightAlignOverride;
        extent.height = AlignUp(extent.height, output.heightAlign);
    }
    return StoreExtent(extent, request.bpp, samples, output);
}

/// Lays out successive micro tiles. Each row of them, or slice on engine 10, fills whole pipe interleaves.
AddressingStatus TileModeAddressing::LayOutMicro(const LayoutRequest& request, TileMode mode,
                                                 uint32_t samples, SurfaceLayoutOutput& output) const {
    const SurfaceLayoutFlags& flags = request.flags;
    if (mode == TileMode::MicroThick && request.mipLevel > 0 && request.numSlices < 4 && thinLevels_) {
        mode = TileMode::MicroThin;
    }
    const uint32_t thickness = Thickness(mode);
    // A depth surface has the pitch that its stencil surface, of 8 bits, needs.
    const bool sharesPitch = engine_ != 6 && flags.depth && !flags.noStencil;
    output.tileMode = mode;
    output.baseAlign = pipeInterleave_;
    output.pitchAlign = 8;
    output.heightAlign = 8;
    output.depthAlign = thickness;
    if (engine_ != 10 || flags.stereo) {
        const uint32_t bits = sharesPitch ? 8 : request.bpp;
        output.pitchAlign = std::max(pipeInterleave_ / (bits * samples * thickness), 8u);
    }
    output.pitchAlign = AlignForDisplay(flags, output.pitchAlign);
    // Whole pages of 4 KiB: 8 rows of 512 bytes.
    if (engine_ != 6 && flags.wholePages && request.mipLevel == 0) {
        output.baseAlign = static_cast<uint32_t>(AlignUp(output.baseAlign, 4096));
        output.pitchAlign =
            static_cast<uint32_t>(AlignUp(output.pitchAlign, 512 / std::max(request.bpp / 8, 1u)));
    }

    Extent extent = PadDimensions(request, mode, output.pitchAlign, output.heightAlign);
    if (engine_ == 10) {
        const uint64_t rowBits = extent.height * thickness * samples * request.bpp;
        extent.pitch = GrowSide(extent.pitch, output.pitchAlign, rowBits, uint64_t{output.baseAlign} * 8);
        if (sharesPitch) {
            extent.pitch = GrowSide(extent.pitch, output.pitchAlign, extent.height, output.baseAlign);
        }
    }
    return StoreExtent(extent, request.bpp, samples, output);
}

/// The size of a surface whose elements have `bits` with all samples, or nothing if no memory is that large.
std::optional<uint64_t> TileModeAddressing::GetSurfaceBytes(const Extent& extent, uint64_t bits) {
    // Sizes are also counted in bits, which must fit into 64 bits.
    constexpr uint64_t kLimit = uint64_t{1} << 60;
    uint64_t sliceBits = 0;
    uint64_t bytes = 0;
    if (std::max({extent.pitch, extent.height, extent.slices}) > UINT32_MAX ||
        __builtin_mul_overflow(extent.pitch * extent.height, bits, &sliceBits) ||
        __builtin_mul_overflow(sliceBits / 8 + (sliceBits % 8 != 0), extent.slices, &bytes) ||
        bytes > kLimit) {
        return std::nullopt;
    }
    return bytes;
}

/// Stores the padded size and the bytes that follow from it. Fails if no memory is that large.
AddressingStatus TileModeAddressing::StoreExtent(const Extent& extent, uint32_t bits, uint32_t samples,
                                                 SurfaceLayoutOutput& output) {
    const std::optional<uint64_t> bytes = GetSurfaceBytes(extent, uint64_t{bits} * samples);
    if (!bytes) return AddressingStatus::InvalidParameter;
    output.pitch = static_cast<uint32_t>(extent.pitch);
    output.height = static_cast<uint32_t>(extent.height);
    output.depth = static_cast<uint32_t>(extent.slices);
    output.surfSize = *bytes;
    return AddressingStatus::Success;
}

}  // namespace mmd
