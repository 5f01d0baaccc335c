#pragma once

#include <cstdint>
#include <optional>

#include "addressing/banked_addressing.h"

namespace mmd {

/// Engine 8. It has no table of tile parameters, but derives them from the surface and the memory's shape.
class AddressingE8 : public BankedAddressing {
public:
    explicit AddressingE8(const SurfaceAddressingCreateInput& input) : BankedAddressing(input) {}

    uint64_t GetMaxBaseAlignment() const override;

protected:
    uint32_t ClassifyFamily(uint32_t familyId, uint32_t revision) override;
    bool InitFromRegisters(const SurfaceAddressingCreateInput& input) override;

    AddressingStatus ComputeClassLayout(const LayoutRequest& request,
                                        SurfaceLayoutOutput& output) const override;
    void ChooseTileInfo(const LayoutRequest& request, TileMode mode, uint32_t samples,
                        SurfaceLayoutOutput& output) const override;
    bool CheckTileInfo(const TileInfo& info) const override;
    bool FitRowSize(const LayoutRequest& request, uint32_t samples, uint32_t tileBytes,
                    TileInfo& info) const override;

    BitRow GetPipeBits(const TileInfo& info, bool plainPipes) const override;
    std::optional<TiledBlock> BuildMacroBlock(const PixelSurface& surface) const override;

private:
    TileType ChooseTileType(const LayoutRequest& request, TileMode mode) const;
    TileInfo ChooseMacroTile(const LayoutRequest& request, TileMode mode, uint32_t samples) const;
    void ChooseBankSize(const LayoutRequest& request, TileMode mode, uint32_t samples, uint32_t tileBytes,
                        TileInfo& info) const;
    uint32_t ChooseMacroAspect(const LayoutRequest& request, uint32_t samples, const TileInfo& info) const;

    uint32_t pipeRule_ = 1;        ///< 1 or 2, for eight pipes
    uint32_t groupWidth_ = 16;     ///< tells the two forms of pipe rule 2 apart
    uint32_t plainThinPipes_ = 1;  ///< the fewest pipes with which PlainThin surfaces work
};

}  // namespace mmd
