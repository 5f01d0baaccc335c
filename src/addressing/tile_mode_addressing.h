#pragma once

#include <cstdint>
#include <optional>

#include "addressing/addressing.h"
#include "addressing/surface_layout.h"
#include "addressing/surface_queries.h"
#include "addressing/tiled_surface.h"

namespace mmd {

/// What engines 6, 8 and 10 have in common. They store surfaces in micro tiles of 8 x 8 elements (pixels, or
/// compressed blocks of pixels), which macro tiles spread over the pipes (channels) of the GPU's memory and
/// their banks; a TileInfo has the shape of a macro tile. Swizzles shift surfaces against each other, so that
/// they begin on other pipes and banks.
///
/// ComputeLayout turns pixels into elements, settles the tile mode, and leaves sizes to the engine's
/// ComputeClassLayout. AddressingE6 and, for engines 8 and 10, BankedAddressing derive from this class.
class TileModeAddressing : public SurfaceAddressingLib {
public:
    /// Finds a surface's tile mode, padded size and alignments. The function ComputeSurfaceLayout calls this.
    AddressingStatus ComputeLayout(const SurfaceLayoutInput& input, SurfaceLayoutOutput& output) const;

    /// The largest pitch in elements that the engine can use.
    virtual uint32_t GetMaxPitch() const = 0;

    /// Turns tile parameters into the codes that registers hold, and back. Engine 6 has none: NotSupported.
    virtual AddressingStatus TileInfoToRegisterFields(const TileInfo& info, TileInfo& codes) const;
    virtual AddressingStatus RegisterFieldsToTileInfo(const TileInfo& codes, TileInfo& info) const;

    /// The address of an element, from the surface's first byte on, and back. Fails if there is none.
    AddressingStatus AddressFromCoord(const PixelSurface& surface, const ElementCoord& coord,
                                      PixelAddress& address) const;
    AddressingStatus CoordFromAddress(const PixelSurface& surface, const PixelAddress& address,
                                      ElementCoord& coord) const;

    /// For many addresses of one surface. Nothing for linear surfaces, incomplete tiles or bad parameters.
    std::optional<TiledSurface> OpenTiledSurface(const PixelSurface& surface) const;

    /// A tile swizzle holds a bank and a pipe swizzle in one number, in units of 256 bytes, to be XORed onto
    /// a surface's base address. JoinSwizzle does so with `baseAddress`.
    BankSwizzle SplitSwizzle(uint32_t tileSwizzle, const TileInfo& info) const;
    uint32_t JoinSwizzle(const BankSwizzle& swizzle, const TileInfo& info, uint64_t baseAddress = 0) const;

    /// The tile swizzle that makes a slice its own surface at `baseAddress`. 0 without macro tiles.
    AddressingStatus ComputeSliceSwizzle(TileMode mode, const TileInfo& info, uint32_t baseSwizzle,
                                         uint32_t slice, uint64_t baseAddress, uint32_t& tileSwizzle) const;

    /// The tile swizzle that starts the n-th surface three banks after the last, or one with `everyBank`.
    uint32_t ComputeSurfaceSwizzle(TileMode mode, const TileInfo& info, uint32_t surfaceIndex,
                                   bool everyBank) const;

    /// The swizzle that makes the right eye's picture, from row `surface.height` on, a surface of its own.
    uint32_t ComputeRightEyeSwizzle(const PixelSurface& surface) const;

    /// The size of a depth or colour surface's metadata, which has an entry for each 8 x 8 pixels.
    AddressingStatus ComputeMetadataLayout(const MetadataRequest& request, MetadataLayout& layout) const;
    /// The address of the entry for the 8 x 8 pixels around `coord`.
    AddressingStatus MetadataAddressFromCoord(const MetadataRequest& request, const ElementCoord& coord,
                                              PixelAddress& address) const;
    /// The first of the 8 x 8 pixels whose entry lies at `address`.
    AddressingStatus CoordFromMetadataAddress(const MetadataRequest& request, const PixelAddress& address,
                                              ElementCoord& coord) const;

    /// The format and layout of a fragment mask, which tells which stored colour each sample has. `resolved`:
    /// as textures read it, with all samples of a pixel in one element.
    FragmentMaskFormat GetFragmentMaskFormat(uint32_t numSamples, uint32_t numFrags, bool resolved) const;
    virtual AddressingStatus ComputeFragmentMaskLayout(const FragmentMaskInput& input,
                                                       FragmentMaskLayout& layout) const;

protected:
    /// The caller's request, as the steps of a layout change it: sizes in elements, the chosen tile mode.
    struct LayoutRequest : SurfaceLayoutInput {
        uint32_t pixelHeight = 0;        ///< the height in pixels, as the caller gave it
        bool padForCompression = false;  ///< the pitch may grow so that compression metadata fits
    };

    /// What the size of macro tiles asks of a surface.
    struct MacroAlignments {
        uint32_t pitch = 0;
        uint32_t height = 0;
        uint32_t base = 0;  ///< in bytes
    };

    /// A padded size in elements. Has room for products that only a later check refuses.
    struct Extent {
        uint64_t pitch = 0;
        uint64_t height = 0;
        uint64_t slices = 0;
    };

    explicit TileModeAddressing(const SurfaceAddressingCreateInput& input)
        : SurfaceAddressingLib(input), engine_(input.engine) {}

    // The steps in which the engines differ, in the order in which a layout takes them.

    /// Corrects the request first: on engine 10, a mip level's width follows from the pitch of level 0.
    virtual void AdjustLayoutInput(LayoutRequest&) const {}
    /// Applies the request's row of the tile-mode table, and finds that of the table of macro tiles, if any.
    virtual AddressingStatus ResolveTileIndex(LayoutRequest& request, uint32_t& macroModeIndex) const;
    /// Picks a mode if the caller left it to the library (AutoTileMode).
    virtual void ChooseTileMode(LayoutRequest&) const {}
    /// Replaces a mode that the caller asked for, but the engine doesn't have.
    virtual void PrepareTileMode(LayoutRequest&) const {}
    /// Returns nothing if the request's mode can't be laid out.
    virtual std::optional<MacroAlignments> GetMacroAlignments(const LayoutRequest& request) const = 0;
    /// Picks a partially resident mode. Its tiles of 64 KiB need less base alignment than others.
    virtual void ChoosePrtMode(LayoutRequest&) const {}
    /// The engine's own part of OptimizeTileMode.
    virtual void OptimizeClassTileMode(LayoutRequest&) const {}
    /// Fills in alignments, tile parameters and sizes, in elements.
    virtual AddressingStatus ComputeClassLayout(const LayoutRequest& request,
                                                SurfaceLayoutOutput& output) const = 0;

    // What the engines know about their memory.

    virtual uint32_t GetPipes(const TileInfo&) const { return pipes_; }
    virtual uint32_t GetBanks(const TileInfo& info) const { return info.banks; }
    /// The coordinate bits whose XOR gives each bit of a pipe's number. `plainPipes`: engine 8's oldest rule.
    virtual BitRow GetPipeBits(const TileInfo& info, bool plainPipes) const = 0;
    /// The macro tile of a surface. Its bits per element and samples are powers of two.
    virtual std::optional<TiledBlock> BuildMacroBlock(const PixelSurface& surface) const = 0;

    // What the engines' layouts have in common.

    /// The tile that the surface consists of, or nothing if its parameters don't fit together.
    std::optional<TiledBlock> GetBlock(const PixelSurface& surface) const;

    /// Stereo: the height of the left eye's picture has to be a multiple of this many rows.
    uint32_t GetEyeAlignment(const SurfaceLayoutOutput& layout, TileMode mode, uint32_t bits,
                             uint32_t samples) const;

    /// Replaces macro-tiled modes that waste space (SaveSpace), then lets the engine change the mode.
    void OptimizeTileMode(LayoutRequest& request) const;
    /// Picks a mode with fewer slices in a tile if tiles of `mode` exceed a row of memory.
    TileMode DegradeThickMode(TileMode mode, uint32_t bits) const;
    uint32_t AlignForDisplay(const SurfaceLayoutFlags& flags, uint32_t pitchAlign) const;
    Extent PadDimensions(const LayoutRequest& request, TileMode mode, uint32_t pitchAlign,
                         uint32_t heightAlign) const;
    /// On which other pipe or bank each slice begins.
    SliceShift GetSliceShift(TileMode mode, const TileInfo& info) const;

    AddressingStatus LayOutLinear(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                  SurfaceLayoutOutput& output) const;
    AddressingStatus LayOutMicro(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                 SurfaceLayoutOutput& output) const;

    /// Rounds `length` up to a multiple of `alignment` that, times `factor`, is a multiple of `modulus`.
    static uint64_t GrowSide(uint64_t length, uint64_t alignment, uint64_t factor, uint64_t modulus);

    /// `bits`: of an element with all samples. Returns nothing if no memory is that large.
    static std::optional<uint64_t> GetSurfaceBytes(const Extent& extent, uint64_t bits);

    static AddressingStatus StoreExtent(const Extent& extent, uint32_t bits, uint32_t samples,
                                        SurfaceLayoutOutput& output);

    const uint32_t engine_;
    uint32_t pipes_ = 0;
    uint32_t banks_ = 0;           ///< of all memory ranks
    uint32_t pipeInterleave_ = 0;  ///< bytes before addresses move on to the next pipe
    uint32_t bankInterleave_ = 1;  ///< pipe interleaves before they move on to the next bank
    uint32_t rowSize_ = 0;         ///< bytes of a row of a memory bank
    uint32_t maxSamples_ = 8;
    bool linearTextures_ = true;  ///< textures of a single row become linear
    bool thinLevels_ = true;      ///< mip levels of few slices get thinner tiles; not on families 120 to 135

private:
    bool SettleSize(LayoutRequest& request) const;
    void SaveSpace(LayoutRequest& request) const;
    uint32_t GetSamples(const PixelSurface& surface) const;
    bool KnowsPipes(const TileInfo& info) const;
    uint64_t GetMetadataOffset(const MetadataRequest& request, const MetadataLayout& layout, uint32_t x,
                               uint32_t y) const;
    PixelAddress GetMetadataAddress(const MetadataRequest& request, const MetadataLayout& layout,
                                    const ElementCoord& coord) const;
};

}  // namespace mmd
