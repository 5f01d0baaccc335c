#pragma once

#include <cstdint>
#include <optional>

#include "addressing/tile_mode_addressing.h"

namespace mmd {

/// Engine 6, the oldest: a macro tile has a micro tile (8 x 8 elements) for each bank and pipe (memory
/// channel), arranged by the tile mode alone. Bank-swapped modes exchange banks at regular distances.
class AddressingE6 : public TileModeAddressing {
public:
    explicit AddressingE6(const SurfaceAddressingCreateInput& input) : TileModeAddressing(input) {}

    /// The largest macro tile has 8 KiB on each bank of each pipe.
    uint64_t GetMaxBaseAlignment() const override { return uint64_t{banks_} * pipes_ * 8192; }
    uint32_t GetMaxPitch() const override { return 4095; }

protected:
    uint32_t ClassifyFamily(uint32_t familyId, uint32_t revision) override;
    bool InitFromRegisters(const SurfaceAddressingCreateInput& input) override;

    std::optional<MacroAlignments> GetMacroAlignments(const LayoutRequest& request) const override;
    AddressingStatus ComputeClassLayout(const LayoutRequest& request,
                                        SurfaceLayoutOutput& output) const override;

    uint32_t GetBanks(const TileInfo&) const override { return banks_; }
    /// The coordinate bits whose XOR gives each bit of a pipe's number. Only engine 8 reads `plainPipes`.
    BitRow GetPipeBits(const TileInfo& info, bool plainPipes) const override;
    std::optional<TiledBlock> BuildMacroBlock(const PixelSurface& surface) const override;

private:
    /// Size of a macro tile in elements.
    struct MacroTile {
        uint32_t width = 0;
        uint32_t height = 0;
    };

    MacroTile GetMacroTile(TileMode mode) const;
    MacroAlignments ComputeMacroAlignments(const LayoutRequest& request, TileMode mode) const;
    TileMode AdjustTileMode(const LayoutRequest& request, TileMode mode) const;
    TileMode GetLevelTileMode(const LayoutRequest& request) const;
    /// After how many columns a bank-swapped mode exchanges its banks. 0 for other modes.
    uint32_t GetBankSwapWidth(TileMode mode, uint32_t bits, uint32_t samples, uint32_t width) const;
    AddressingStatus LayOutMacro(const LayoutRequest& request, TileMode mode,
                                 SurfaceLayoutOutput& output) const;

    /// From the GPU's configuration register.
    uint32_t groupSize_ = 0;      ///< bytes that bank swapping keeps together
    uint32_t splitSize_ = 0;      ///< larger micro tiles are cut, and each part is stored like a slice
    bool widerBankRule_ = false;  ///< with eight pipes, one more bit of x chooses the bank
};

}  // namespace mmd
