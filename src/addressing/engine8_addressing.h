#pragma once

#include <cstdint>
#include <optional>

#include "addressing/banked_addressing.h"

namespace mmd {

/// Layouts of engine 8 (families 90 to 105). Macro tiles spread micro tiles of 8 x 8 elements over memory's
/// pipes (channels) and banks. No table gives their shape: it follows from the surface and the memory.
/// Surfaces in the mode PlainThin have small tiles of 64 bytes instead, one after the other.
class AddressingE8 : public BankedAddressing {
public:
    explicit AddressingE8(const SurfaceAddressingCreateInput& input) : BankedAddressing(input) {}

    uint64_t GetMaxBaseAlignment() const override;

protected:
    uint32_t ClassifyFamily(uint32_t familyId, uint32_t revision) override;
    bool InitFromRegisters(const SurfaceAddressingCreateInput& input) override;

    // The steps of BankedAddressing's layouts that depend on the engine.
    AddressingStatus ComputeClassLayout(const LayoutRequest& request,
                                        SurfaceLayoutOutput& output) const override;
    void ChooseTileInfo(const LayoutRequest& request, TileMode mode, uint32_t samples,
                        SurfaceLayoutOutput& output) const override;
    bool CheckTileInfo(const TileInfo& info) const override;
    bool FitRowSize(const LayoutRequest& request, uint32_t samples, uint32_t tileBytes,
                    TileInfo& info) const override;

    // Which pipe and address an element has. `plainPipes`: rule 1 (see below), as on the first chips.
    BitRow GetPipeBits(const TileInfo& info, bool plainPipes) const override;
    std::optional<TiledBlock> BuildMacroBlock(const PixelSurface& surface) const override;

private:
    TileType ChooseTileType(const LayoutRequest& request, TileMode mode) const;
    TileInfo ChooseMacroTile(const LayoutRequest& request, TileMode mode, uint32_t samples) const;
    void ChooseBankSize(const LayoutRequest& request, TileMode mode, uint32_t samples, uint32_t tileBytes,
                        TileInfo& info) const;
    uint32_t ChooseMacroAspect(const LayoutRequest& request, uint32_t samples, const TileInfo& info) const;

    /// From the GPU's configuration register.
    uint32_t pipeRule_ = 1;        ///< 1 or 2: which coordinate bits choose among eight pipes
    uint32_t pipeRule2Form_ = 16;  ///< 16 or 32: rule 2 has two forms, with other upper pipe bits
    uint32_t plainThinPipes_ = 1;  ///< the fewest pipes with which PlainThin surfaces work
};

}  // namespace mmd
