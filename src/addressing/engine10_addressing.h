#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "addressing/banked_addressing.h"

namespace mmd {

inline constexpr uint32_t kPrtTileBytes = 65536;
/// Of the table of tile modes.
inline constexpr uint32_t kLinearEntry = 8;

/// Engine 10 of family 110. Every tiled surface uses an entry of the tile-mode table, which comes from the
/// kernel driver's registers. For each entry and element size there is an address equation, made at creation.
class AddressingE10 : public BankedAddressing {
public:
    explicit AddressingE10(const SurfaceAddressingCreateInput& input) : BankedAddressing(input) {}

    uint64_t GetMaxBaseAlignment() const override;
    std::span<const AddressEquation> GetEquationTable() const override {
        return std::span(equations_).first(equationCount_);
    }

    AddressingStatus TileInfoToRegisterFields(const TileInfo& info, TileInfo& codes) const override;
    AddressingStatus RegisterFieldsToTileInfo(const TileInfo& codes, TileInfo& info) const override;

    /// The first table entry with this mode and type, and for macro-tiled modes with these parameters, unless
    /// entry `current` does as well. kNoIndex when there is none.
    uint32_t FindTileIndex(TileMode mode, TileType type, const TileInfo& info,
                           uint32_t current = kNoIndex) const;

protected:
    static constexpr uint32_t kMaxTileModes = 32;

    struct TableEntry {
        TileMode mode = TileMode::LinearGeneral;
        TileType type = TileType::Display;
        TileInfo info{};
    };

    /// What a table entry means for a surface.
    struct TableTile {
        TileInfo info{};
        uint32_t macroModeIndex = kNoMacroMode;
    };

    uint32_t ClassifyFamily(uint32_t, uint32_t) override { return 5; }
    bool InitFromRegisters(const SurfaceAddressingCreateInput& input) override;

    void AdjustLayoutInput(LayoutRequest& request) const override;
    AddressingStatus ResolveTileIndex(LayoutRequest& request, uint32_t& macroModeIndex) const override;
    void ChooseTileMode(LayoutRequest& request) const override;
    void PrepareTileMode(LayoutRequest& request) const override;
    void ChoosePrtMode(LayoutRequest& request) const override;
    void OptimizeClassTileMode(LayoutRequest& request) const override;
    AddressingStatus ComputeClassLayout(const LayoutRequest& request,
                                        SurfaceLayoutOutput& output) const override;
    void ChooseTileInfo(const LayoutRequest& request, TileMode mode, uint32_t samples,
                        SurfaceLayoutOutput& output) const override;
    void AdjustMacroAlignments(const LayoutRequest& request, TileMode mode, uint32_t samples,
                               SurfaceLayoutOutput& output) const override;

    uint32_t GetPipes(const TileInfo& info) const override;
    BitRow GetPipeBits(const TileInfo& info, bool plainPipes) const override;
    uint64_t GetBankParity(const TileInfo& info) const override;

    /// The parameters that entry `index` of the table gives a surface.
    virtual TableTile GetTableTile(uint32_t index, const SurfaceLayoutFlags& flags, uint32_t bits,
                                   uint32_t samples) const;
    /// Whether a macro-tiled entry stands for such tiles.
    virtual bool HoldsTile(const TableEntry& entry, TileType type, const TileInfo& info) const;

    void BuildEquations();

    std::array<TableEntry, kMaxTileModes> tileModes_{};
    uint32_t tileModeCount_ = 0;
    bool movesPipeBits_ = false;  ///< with 16 pipes, each pipe bit stands one place lower

private:
    static constexpr uint32_t kMaxEquations = 80;
    static constexpr uint32_t kElementSizes = 5;  // 1, 2, 4, 8 and 16 bytes

    /// The tiles that an equation describes.
    struct EquationBlock {
        TileMode mode = TileMode::LinearGeneral;
        TileType type = TileType::Display;
        uint32_t bits = 0;
        TileInfo info{};  ///< of macro-tiled modes
        uint32_t width = 0;
        uint32_t height = 0;

        bool operator==(const EquationBlock&) const = default;
    };

    std::optional<uint32_t> ChooseTableEntry(const LayoutRequest& request, TileMode mode, TileType type,
                                             uint32_t samples) const;
    uint32_t AddEquation(TileMode mode, TileType type, uint32_t bits, const TileInfo& info,
                         bool wholePrtTile);
    void FindEquation(const LayoutRequest& request, SurfaceLayoutOutput& output) const;

    std::array<AddressEquation, kMaxEquations> equations_{};
    std::array<EquationBlock, kMaxEquations> equationBlocks_{};
    uint32_t equationCount_ = 0;
    std::array<std::array<uint32_t, kMaxTileModes>, kElementSizes> equationIndex_{};
    std::array<uint32_t, kElementSizes> entry3Equations_{};  ///< family 110: without partial residency
};

}  // namespace mmd
