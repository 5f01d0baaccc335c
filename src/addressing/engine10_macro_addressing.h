#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "addressing/engine10_addressing.h"

// Compression metadata is a small buffer beside a colour or depth surface. It has a key for each micro tile
// of 8 x 8 elements, which tells the GPU how it has compressed the tile.

namespace mmd {

/// A byte of a macro-tiled surface whose compression key is looked for.
struct CompressionKeyInput {
    uint64_t surfaceAddress = 0;  ///< of the byte, from the beginning of memory
    uint32_t bpp = 0;
    TileInfo tileInfo{};
    bool addressableKeys = false;  ///< from the surface's layout; else its keys have no known addresses
};

/// A macro-tiled colour surface whose compression metadata is to be measured.
struct CompressionSizeInput {
    uint32_t bpp = 0;
    uint32_t numSamples = 1;
    uint64_t surfSize = 0;
    TileMode tileMode = TileMode::MacroThin;
    uint32_t alignFactor = 1;  ///< wanted alignment, in pipe interleaves of all pipes
    TileInfo tileInfo{};
};

struct CompressionSize {
    uint64_t bytes = 0;
    uint64_t clearBytes = 0;  ///< what a clear must write; 0 if that isn't whole pipe interleaves
    uint32_t baseAlign = 0;
    bool wasAligned = false;       ///< needed no padding
    bool wholeInterleave = false;  ///< fills all pipes evenly, so that levels can follow each other
};

/// Engine 10's layouts on families 120 to 135. The shape of macro tiles, which spread micro tiles over
/// memory's pipes (channels) and banks, is in a second table (macro modes), by the bytes of a micro tile.
class AddressingE10Macro : public AddressingE10 {
public:
    explicit AddressingE10Macro(const SurfaceAddressingCreateInput& input) : AddressingE10(input) {}

    uint64_t GetMaxBaseAlignment() const override;

    AddressingStatus ComputeFragmentMaskLayout(const FragmentMaskInput& input,
                                               FragmentMaskLayout& layout) const override;

    // Compression metadata. Only families 130 and 135 have it, others return NotSupported.

    AddressingStatus ComputeCompressionSize(const CompressionSizeInput& input, CompressionSize& size) const;
    AddressingStatus ComputeColorKeyAddress(const CompressionKeyInput& input, PixelAddress& key) const;
    AddressingStatus ComputeDepthKeyAddress(const CompressionKeyInput& input, PixelAddress& key) const;

protected:
    uint32_t ClassifyFamily(uint32_t familyId, uint32_t revision) override;
    bool InitFromRegisters(const SurfaceAddressingCreateInput& input) override;

    // The steps of layouts (BankedAddressing) that depend on the family.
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
    void PadMacroPitch(const LayoutRequest& request, TileMode mode, uint32_t samples,
                       SurfaceLayoutOutput& output, Extent& extent) const override;

    TableTile GetTableTile(uint32_t index, const SurfaceLayoutFlags& flags, uint32_t bits,
                           uint32_t samples) const override;
    bool HoldsTile(const TableEntry& entry, TileType type, const TileInfo& info) const override;

private:
    static constexpr uint32_t kMaxMacroModes = 16;

    uint32_t GetTileSplit(const TableEntry& entry, uint32_t bits) const;
    TileType ChooseTileType(const LayoutRequest& request, TileMode mode) const;
    std::optional<uint32_t> ChooseEntry(const LayoutRequest& request, TileMode mode, TileType type,
                                        uint32_t samples, bool addressableKeys) const;
    AddressingStatus TryLayout(const LayoutRequest& request, SurfaceLayoutOutput& output) const;
    uint32_t FindStencilEntry(const LayoutRequest& request, const SurfaceLayoutOutput& depth) const;
    AddressingStatus ComputeKeyAddress(const CompressionKeyInput& input, uint32_t keyBits,
                                       PixelAddress& key) const;

    std::array<TileInfo, kMaxMacroModes> macroModes_{};
    uint32_t macroModeCount_ = 0;
    bool thickAsThin_ = false;        ///< on this chip, all thick tiles have the element order of thin ones
    bool offersThickAsThin_ = false;  ///< callers may ask for that order, as the table has a row for it
    bool alignsCompressed_ = false;   ///< compressed surfaces that don't use all pipes need a wider pitch
};

}  // namespace mmd
