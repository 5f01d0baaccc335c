#pragma once

#include <cstdint>
#include <optional>

#include "addressing/tile_mode_addressing.h"

namespace mmd {

/// The layout that engines 8 and 10 share: macro tiles spread micro tiles over the pipes and banks of the
/// memory, and a TileInfo gives their shape.
class BankedAddressing : public TileModeAddressing {
public:
    uint32_t GetMaxPitch() const override { return 16383; }

    AddressingStatus TileInfoToRegisterFields(const TileInfo& info, TileInfo& codes) const override;
    AddressingStatus RegisterFieldsToTileInfo(const TileInfo& codes, TileInfo& info) const override;

protected:
    static constexpr uint32_t kMaxBankSize = 8;  ///< largest bank width, bank height and macro aspect

    using TileModeAddressing::TileModeAddressing;

    // The steps in which the two engines differ.

    /// Settles the output's tile parameters, type and table indices for this mode.
    virtual void ChooseTileInfo(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                SurfaceLayoutOutput& output) const = 0;
    virtual bool CheckTileInfo(const TileInfo&) const { return true; }
    /// Shrinks a macro tile whose part of a bank exceeds the memory's row. False when that is impossible.
    virtual bool FitRowSize(const LayoutRequest&, uint32_t /*samples*/, uint32_t /*tileBytes*/,
                            TileInfo&) const {
        return true;
    }
    /// The last word on the alignments that the output holds.
    virtual void AdjustMacroAlignments(const LayoutRequest&, TileMode, uint32_t /*samples*/,
                                       SurfaceLayoutOutput&) const {}
    virtual void PadMacroPitch(const LayoutRequest&, TileMode, uint32_t /*samples*/, SurfaceLayoutOutput&,
                               Extent&) const {}

    /// More coordinate bits for the lowest bank bit.
    virtual uint64_t GetBankParity(const TileInfo&) const { return 0; }

    /// Decodes what both engines find at the same place. False when a field has no meaning.
    bool InitMemory(const SurfaceAddressingCreateInput& input);

    std::optional<MacroAlignments> GetMacroAlignments(const LayoutRequest& request) const override;
    AddressingStatus ComputeClassLayout(const LayoutRequest& request,
                                        SurfaceLayoutOutput& output) const override;
    std::optional<TiledBlock> BuildMacroBlock(const PixelSurface& surface) const override;

    /// Rounds the output's tile parameters until they can be laid out and stores the alignments that follow.
    bool ComputeMacroAlignments(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                SurfaceLayoutOutput& output) const;

private:
    static bool HasValidShape(const TileInfo& info);
    uint32_t GetStoredSamples(const LayoutRequest& request) const;
    AddressingStatus LayOutMacro(const LayoutRequest& request, TileMode mode, uint32_t samples,
                                 SurfaceLayoutOutput& output) const;
    TileMode GetLevelTileMode(TileMode mode, uint32_t bits, uint32_t samples, const Extent& level,
                              const SurfaceLayoutOutput& output) const;
    bool ChangesPitchInChain(const LayoutRequest& request, TileMode mode, uint32_t samples,
                             const Extent& extent, const SurfaceLayoutOutput& output) const;
    bool IsNextLevelMicroTiled(const LayoutRequest& request, TileMode mode, uint32_t samples, uint64_t pitch,
                               const SurfaceLayoutOutput& output) const;
};

}  // namespace mmd
