#pragma once

#include <cstdint>
#include <optional>

#include "addressing/addressing.h"
#include "addressing/surface_layout.h"
#include "addressing/surface_queries.h"
#include "addressing/tiled_surface.h"

namespace mmd {

/// What the engines with tile modes have in common: the steps of a layout that don't depend on the GPU
/// generation, element addresses, and the swizzles that shift surfaces against each other.
class TileModeAddressing : public SurfaceAddressingLib {
public:
    AddressingStatus ComputeLayout(const SurfaceLayoutInput& input, SurfaceLayoutOutput& output) const;

    /// The widest surface in elements that the engine can use.
    virtual uint32_t GetMaxPitch() const = 0;

    /// Tile parameters as the codes that registers and descriptors hold.
    virtual AddressingStatus TileInfoToRegisterFields(const TileInfo& info, TileInfo& codes) const;
    virtual AddressingStatus RegisterFieldsToTileInfo(const TileInfo& codes, TileInfo& info) const;

    AddressingStatus AddressFromCoord(const PixelSurface& surface, const ElementCoord& coord,
                                      PixelAddress& address) const;
    AddressingStatus CoordFromAddress(const PixelSurface& surface, const PixelAddress& address,
                                      ElementCoord& coord) const;

    /// For many addresses of one surface. Nothing when the surface isn't tiled or its parameters don't fit.
    std::optional<TiledSurface> OpenTiledSurface(const PixelSurface& surface) const;

    // A tile swizzle is bank and pipe joined into one number, which sits in a surface's base address.

    BankSwizzle SplitSwizzle(uint32_t tileSwizzle, const TileInfo& info) const;
    uint32_t JoinSwizzle(const BankSwizzle& swizzle, const TileInfo& info, uint64_t baseAddress = 0) const;

    /// The swizzle with which one slice can be used as a surface of its own.
    AddressingStatus ComputeSliceSwizzle(TileMode mode, const TileInfo& info, uint32_t baseSwizzle,
                                         uint32_t slice, uint64_t baseAddress, uint32_t& tileSwizzle) const;

    /// The swizzle for the n-th of several surfaces. `everyBank` counts the banks in order, not in threes.
    uint32_t ComputeSurfaceSwizzle(TileMode mode, const TileInfo& info, uint32_t surfaceIndex,
                                   bool everyBank) const;

    /// The swizzle with which the right eye's picture can be used as a surface of its own. It starts at the
    /// surface's height.
    uint32_t ComputeRightEyeSwizzle(const PixelSurface& surface) const;

    AddressingStatus ComputeMetadataLayout(const MetadataRequest& request, MetadataLayout& layout) const;
    /// The entry of the tile that holds this pixel.
    AddressingStatus MetadataAddressFromCoord(const MetadataRequest& request, const ElementCoord& coord,
                                              PixelAddress& address) const;
    /// The first pixel of the tile whose entry starts here.
    AddressingStatus CoordFromMetadataAddress(const MetadataRequest& request, const PixelAddress& address,
                                              ElementCoord& coord) const;

    FragmentMaskFormat GetFragmentMaskFormat(uint32_t numSamples, uint32_t numFrags, bool resolved) const;
    virtual AddressingStatus ComputeFragmentMaskLayout(const FragmentMaskInput& input,
                                                       FragmentMaskLayout& layout) const;

protected:
    /// The library's own copy of a layout request, refined step by step.
    struct LayoutRequest : SurfaceLayoutInput {
        uint32_t pixelHeight = 0;        ///< as the caller gave it
        bool padForCompression = false;  ///< the pitch may grow so that compression metadata fits
    };

    struct MacroAlignments {
        uint32_t pitch = 0;
        uint32_t height = 0;
        uint32_t base = 0;  ///< in bytes
    };

    struct Extent {
        uint64_t pitch = 0;
        uint64_t height = 0;
        uint64_t slices = 0;
    };

    explicit TileModeAddressing(const SurfaceAddressingCreateInput& input)
        : SurfaceAddressingLib(input), engine_(input.engine) {}

    // The steps in which the engines differ, in the order of a layout.

    virtual void AdjustLayoutInput(LayoutRequest&) const {}
    /// Takes tile mode, type and parameters from the request's tile index.
    virtual AddressingStatus ResolveTileIndex(LayoutRequest& request, uint32_t& macroModeIndex) const;
    /// Picks a mode for AutoTileMode.
    virtual void ChooseTileMode(LayoutRequest&) const {}
    virtual void PrepareTileMode(LayoutRequest&) const {}
    /// Nothing when the mode can't be laid out.
    virtual std::optional<MacroAlignments> GetMacroAlignments(const LayoutRequest& request) const = 0;
    /// Picks a partially resident mode, because others need a larger base alignment than the caller accepts.
    virtual void ChoosePrtMode(LayoutRequest&) const {}
    virtual void OptimizeClassTileMode(LayoutRequest&) const {}
    virtual AddressingStatus ComputeClassLayout(const LayoutRequest& request,
                                                SurfaceLayoutOutput& output) const = 0;

    // What the engines know about their memory.

    virtual uint32_t GetPipes(const TileInfo&) const { return pipes_; }
    virtual uint32_t GetBanks(const TileInfo& info) const { return info.banks; }
    /// The coordinate bits that choose the pipe. `plainPipes` as in PixelSurface.
    virtual BitRow GetPipeBits(const TileInfo& info, bool plainPipes) const = 0;
    /// The blocks of a surface that is more than micro-tiled. Its elements and samples are powers of two.
    virtual std::optional<TiledBlock> BuildMacroBlock(const PixelSurface& surface) const = 0;

    /// Nothing unless each element of a block has an address of its own.
    std::optional<TiledBlock> GetBlock(const PixelSurface& surface) const;

    /// At which multiples of rows a right eye's picture may start, so that one swizzle serves all its tiles.
    uint32_t GetEyeAlignment(const SurfaceLayoutOutput& layout, TileMode mode, uint32_t bits,
                             uint32_t samples) const;

    /// Replaces wasteful macro-tiled modes, then lets the engine have its say.
    void OptimizeTileMode(LayoutRequest& request) const;
    /// A mode with fewer slices in a tile, when the thick tile doesn't fit a memory row.
    TileMode DegradeThickMode(TileMode mode, uint32_t bits) const;
    /// Rounds the pitch alignment up for displays that ask for it.
    uint32_t AlignForDisplay(const SurfaceLayoutFlags& flags, uint32_t pitchAlign) const;
    /// Rounds the request's dimensions up to the alignments and to whole tiles.
    Extent PadDimensions(const LayoutRequest& request, TileMode mode, uint32_t pitchAlign,
                         uint32_t heightAlign) const;
    SliceShift GetSliceShift(TileMode mode, const TileInfo& info) const;

    AddressingStatus LayOutLinear(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                  SurfaceLayoutOutput& output) const;
    AddressingStatus LayOutMicro(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                 SurfaceLayoutOutput& output) const;

    /// The next length of a side that keeps its alignment and makes length x factor a multiple of `modulus`.
    static uint64_t GrowSide(uint64_t length, uint64_t alignment, uint64_t factor, uint64_t modulus);

    /// Nothing when the size is beyond all memory. `bits` are those of an element with all its samples.
    static std::optional<uint64_t> GetSurfaceBytes(const Extent& extent, uint64_t bits);

    /// Stores the padded extent and the size that follows from it.
    static AddressingStatus StoreExtent(const Extent& extent, uint32_t bits, uint32_t samples,
                                        SurfaceLayoutOutput& output);

    const uint32_t engine_;
    uint32_t pipes_ = 0;
    uint32_t banks_ = 0;           ///< over all memory ranks
    uint32_t pipeInterleave_ = 0;  ///< bytes that follow each other on a pipe
    uint32_t bankInterleave_ = 1;  ///< pipe interleaves that follow each other on a bank
    uint32_t rowSize_ = 0;         ///< of the memory, in bytes
    uint32_t maxSamples_ = 8;
    bool linearTextures_ = true;  ///< textures of a single row become linear
    bool thinLevels_ = true;      ///< mip levels with few slices leave thick tiles

private:
    bool SettleSize(LayoutRequest& request) const;
    void SaveSpace(LayoutRequest& request) const;
    uint32_t GetSamples(const PixelSurface& surface) const;
    bool KnowsPipes(const TileInfo& info) const;
    uint64_t GetMetadataPlace(const MetadataRequest& request, const MetadataLayout& layout, uint32_t x,
                              uint32_t y) const;
    PixelAddress GetMetadataAddress(const MetadataRequest& request, const MetadataLayout& layout,
                                    const ElementCoord& coord) const;
};

}  // namespace mmd
