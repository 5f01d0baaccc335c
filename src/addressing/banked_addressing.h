#pragma once

#include <cstdint>
#include <optional>

#include "addressing/tile_mode_addressing.h"

namespace mmd {

/// The layout of engines 8 and 10. Elements lie in micro tiles of 8 x 8. A macro tile has `bankWidth` x
/// `bankHeight` of these (TileInfo) on each bank of each pipe (channel) of the GPU's memory. AddressingE8
/// derives these parameters from the surface, AddressingE10 takes them from tables of the GPU.
class BankedAddressing : public TileModeAddressing {
public:
    uint32_t GetMaxPitch() const override { return 16383; }

    AddressingStatus TileInfoToRegisterFields(const TileInfo& info, TileInfo& codes) const override;
    AddressingStatus RegisterFieldsToTileInfo(const TileInfo& codes, TileInfo& info) const override;

protected:
    static constexpr uint32_t kMaxBankSize = 8;  ///< largest bank width, bank height and macro aspect

    using TileModeAddressing::TileModeAddressing;

    // The steps in which the two engines differ.

    /// Fills in the output's tile parameters, tile type and table indices for `mode`.
    virtual void ChooseTileInfo(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                SurfaceLayoutOutput& output) const = 0;
    virtual bool CheckTileInfo(const TileInfo&) const { return true; }
    /// Shrinks a macro tile if its part on one bank exceeds a row of that memory. Returns false if it can't.
    virtual bool FitRowSize(const LayoutRequest&, uint32_t /*samples*/, uint32_t /*tileBytes*/,
                            TileInfo&) const {
        return true;
    }
    /// Changes the alignments that follow from the macro tile's shape, for surfaces that need others.
    virtual void AdjustMacroAlignments(const LayoutRequest&, TileMode, uint32_t /*samples*/,
                                       SurfaceLayoutOutput&) const {}
    /// Makes the pitch larger if compression metadata needs that.
    virtual void PadMacroPitch(const LayoutRequest&, TileMode, uint32_t /*samples*/, SurfaceLayoutOutput&,
                               Extent&) const {}

    /// Coordinate bits to XOR onto the lowest bit of a bank's number.
    virtual uint64_t GetBankParity(const TileInfo&) const { return 0; }

    bool InitMemory(const SurfaceAddressingCreateInput& input);

    std::optional<MacroAlignments> GetMacroAlignments(const LayoutRequest& request) const override;
    AddressingStatus ComputeClassLayout(const LayoutRequest& request,
                                        SurfaceLayoutOutput& output) const override;
    std::optional<TiledBlock> BuildMacroBlock(const PixelSurface& surface) const override;

    bool ComputeMacroAlignments(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                SurfaceLayoutOutput& output) const;

private:
    static bool HasValidShape(const TileInfo& info);
    uint32_t GetStoredSamples(const LayoutRequest& request) const;
    AddressingStatus LayOutMacro(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                 SurfaceLayoutOutput& output) const;
    TileMode GetLevelTileMode(TileMode mode, uint32_t bits, uint32_t samples, const Extent& level,
                              const SurfaceLayoutOutput& output) const;
    bool LevelsNeedMicroTiles(const LayoutRequest& request, TileMode mode, uint32_t samples,
                              const Extent& extent, const SurfaceLayoutOutput& output) const;
    bool IsNextLevelMicroTiled(const LayoutRequest& request, TileMode mode, uint32_t samples, uint64_t pitch,
                               const SurfaceLayoutOutput& output) const;
};

}  // namespace mmd
