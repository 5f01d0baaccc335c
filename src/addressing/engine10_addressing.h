#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "addressing/banked_addressing.h"

namespace mmd {

/// The row of linear surfaces in the tile-mode table.
inline constexpr uint32_t kLinearEntry = 8;

/// Layouts of engine 10 on family 110. Macro tiles spread micro tiles of 8 x 8 elements over the pipes
/// (channels) of the GPU's memory and their banks. Tiled surfaces use a row of the tile-mode table, which the
/// kernel driver writes into GPU registers. Each row and element size has an address equation.
/// AddressingE10Macro derives from this class for families 120 to 135. Only these have a second table, the
/// macro-mode table, with the shapes of macro tiles.
class AddressingE10 : public BankedAddressing {
public:
    explicit AddressingE10(const SurfaceAddressingCreateInput& input) : BankedAddressing(input) {}

    uint64_t GetMaxBaseAlignment() const override;
    std::span<const AddressEquation> GetEquationTable() const override {
        return std::span(equations_).first(equationCount_);
    }

    AddressingStatus TileInfoToRegisterFields(const TileInfo& info, TileInfo& codes) const override;
    AddressingStatus RegisterFieldsToTileInfo(const TileInfo& codes, TileInfo& info) const override;

    /// Finds the row of the tile-mode table that has such tiles, if possible row `current`. Else kNoIndex.
    uint32_t FindTileIndex(TileMode mode, TileType type, const TileInfo& info,
                           uint32_t current = kNoIndex) const;

protected:
    static constexpr uint32_t kMaxTileModes = 32;

    /// A row of the tile-mode table.
    struct TableEntry {
        TileMode mode = TileMode::LinearGeneral;
        TileType type = TileType::Display;
        TileInfo info{};
    };

    /// The tile parameters that a surface gets from a row of the tile-mode table.
    struct TableTile {
        TileInfo info{};
        uint32_t macroModeIndex = kNoMacroMode;  ///< families 120 to 135: row of the macro-mode table
    };

    uint32_t ClassifyFamily(uint32_t, uint32_t) override { return kFamily110; }
    bool InitFromRegisters(const SurfaceAddressingCreateInput& input) override;

    // The steps of a layout that depend on the engine. TileModeAddressing and BankedAddressing explain them.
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
    /// The coordinate bits whose XOR gives each bit of a pipe's number. Only engine 8 reads `plainPipes`.
    BitRow GetPipeBits(const TileInfo& info, bool plainPipes) const override;
    /// Coordinate bits to XOR onto the lowest bit of a bank's number. Two pipe configurations have some.
    uint64_t GetBankParity(const TileInfo& info) const override;

    /// The tile parameters that row `index` gives a surface, by the bits of an element and its samples.
    virtual TableTile GetTableTile(uint32_t index, const SurfaceLayoutFlags& flags, uint32_t bits,
                                   uint32_t samples) const;
    /// Whether a macro-tiled row has tiles of this type and with these parameters.
    virtual bool HoldsTile(const TableEntry& entry, TileType type, const TileInfo& info) const;

    void BuildEquations();

    std::array<TableEntry, kMaxTileModes> tileModes_{};
    uint32_t tileModeCount_ = 0;
    bool rotatesPipeBits_ = false;  ///< with 16 pipes, the bits of a pipe's number are rotated by one

private:
    static constexpr uint32_t kMaxEquations = 80;
    static constexpr uint32_t kElementSizes = 5;  // 1, 2, 4, 8 and 16 bytes

    /// The tiles that an equation describes. Equal ones share an equation.
    struct EquationBlock {
        TileMode mode = TileMode::LinearGeneral;
        TileType type = TileType::Display;
        uint32_t bits = 0;
        TileInfo info{};     ///< if they are macro tiles
        uint32_t width = 0;  ///< in elements
        uint32_t height = 0;

        bool operator==(const EquationBlock&) const = default;
    };

    std::optional<uint32_t> ChooseTableEntry(const LayoutRequest& request, TileMode mode, TileType type,
                                             uint32_t samples) const;
    /// Finds or makes the equation of such tiles. Returns its index, or kNoIndex if they can't have one.
    uint32_t AddEquation(TileMode mode, TileType type, uint32_t bits, const TileInfo& info,
                         bool wholePrtTile);
    void FindEquation(const LayoutRequest& request, SurfaceLayoutOutput& output) const;

    std::array<AddressEquation, kMaxEquations> equations_{};
    std::array<EquationBlock, kMaxEquations> equationBlocks_{};  ///< for each equation
    uint32_t equationCount_ = 0;
    /// The equation for each element size and row of the tile-mode table, or kNoIndex.
    std::array<std::array<uint32_t, kMaxTileModes>, kElementSizes> equationIndex_{};
    /// Row 3 of family 110's table serves two kinds of surfaces: partially resident ones, whose equations are
    /// in `equationIndex_`, and all others. These are the equations of the others, for each element size.
    std::array<uint32_t, kElementSizes> entry3Equations_{};
};

}  // namespace mmd
