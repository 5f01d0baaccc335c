#pragma once

#include "addressing/swizzled_addressing.h"

namespace mmd {

/// Layouts of families 141 and 142. They have all 32 swizzle modes (swizzled_mode.h). A mode cuts a surface
/// into blocks, and its pattern scatters the elements in a block: each bit of an offset is the XOR of some
/// coordinate bits. Spread modes XOR further bits onto those that choose the pipe and the bank, parts of the
/// GPU's memory that work in parallel. A pipe-bank XOR value on these bits lets a surface begin on others
/// than its neighbours. The mip levels of a slice lie side by side, in the mip chain.
class Family141Addressing final : public SwizzledAddressing {
public:
    explicit Family141Addressing(const SurfaceAddressingCreateInput& input);

    uint64_t GetMaxBaseAlignment() const override;
    bool IsThick(ResourceKind kind, uint32_t swizzleMode) const override;
    BitRow FindPatternRow(ResourceKind kind, uint32_t swizzleMode, uint32_t elementLog2,
                          uint32_t fragments) const override;
    uint32_t ComputePipeBankXor(const PipeBankXorRequest& request) const override;
    uint64_t ComputeSubresourceOffset(const SubresourceOffsetRequest& request) const override;

    /// Finds the first of the 8 x 8 pixels that the byte at `offset` of a surface's depth metadata describes.
    AddressingStatus ComputeDepthMetaCoord(const SwizzledMetaSurface& surface, uint64_t offset,
                                           uint32_t pipeBankXor, ElementCoord& element) const;

protected:
    uint32_t ClassifyFamily(uint32_t familyId, uint32_t revision) override;
    bool InitFromRegisters(const SurfaceAddressingCreateInput& input) override;
    std::optional<AddressEquation> BuildEquation(ResourceKind kind, uint32_t swizzleMode,
                                                 uint32_t elementLog2) const override;
    AddressingStatus PickSwizzleMode(const SwizzleModeRequest& request,
                                     SwizzleModeChoice& choice) const override;
    AddressingStatus LayOutMetadata(MetadataKind kind, const SwizzledMetaSurface& surface,
                                    SwizzledMetaLayout& layout) const override;
    AddressingStatus CheckMetaAddress(MetadataKind kind, const SwizzledMetaSurface& surface,
                                      uint32_t firstAxis) const override;
    SwizzledMetaAddress LocateMetadata(MetadataKind kind, const SwizzledMetaAddressRequest& request,
                                       const SwizzledMetaLayout& layout) const override;
    bool AcceptsSurface(const SwizzledSurface& surface) const override;
    AddressingStatus LayOut(const SwizzledSurface& surface, SwizzledLayout& layout) const override;
    AddressingStatus PlaceInBlock(const SwizzledSurface& surface, const SwizzledMipLevel& level,
                                  uint32_t pipeBankXor, SwizzledLevelMap& map) const override;

private:
    /// Early revisions align blocks of spread modes to their size, and only their displays read surfaces.
    enum class Revision { Other, Early141, Early142 };

    /// A swizzle pattern without and with the bits that are XORed on to spread it over pipes and banks.
    struct Pattern {
        BitRow plain;
        BitRow row;
    };

    /// How many bits of an offset choose the pipe and the bank.
    struct XorBits {
        uint32_t pipe = 0;
        uint32_t bank = 0;
    };

    /// The first `size` bits of a pattern before any XOR. Empty if the type has no such elements.
    static BitRow PlainSequence(SwizzleType type, bool thick, uint32_t elementLog2, uint32_t size);

    Pattern BuildPattern(ResourceKind kind, uint32_t swizzleMode, uint32_t elementLog2,
                         uint32_t fragmentsLog2) const;

    /// Both are 0 for modes that aren't spread.
    XorBits GetXorBits(uint32_t swizzleMode) const;
    bool CanDisplay(uint32_t swizzleMode, uint32_t bitsPerElement) const;
    uint32_t GetBlockAlignment(uint32_t swizzleMode) const;
    static constexpr uint32_t kPartlyResidentAlignment = 65536;

    /// Where an element's metadata lies, in units of four bits. Address bits, highest first:
    ///     block number, upper bits | row, with the pipe | block number, lowest `gapBits` | row, lower bits
    /// The bits that choose the pipe have fixed places in an address. If the row's lower bits end before
    /// them, the lowest bits of the block number fill the gap, where `row` itself only has zeros.
    struct MetaPattern {
        BitRow row;
        uint32_t gapStart = 0;  ///< first address bit of the block number's lowest bits
        uint32_t gapBits = 0;

        uint64_t PlaceBlock(uint64_t block) const;
        uint64_t BlockAt(uint64_t address) const;
    };

    /// Finds how a metadata block scatters its entries. Their order begins with `firstAxis`: 0 x, 1 y.
    MetaPattern BuildMetaPattern(MetadataKind kind, const SwizzledMetaSurface& surface,
                                 const SwizzledMetaLayout& layout, uint32_t firstAxis) const;
    BitRow MetaPipeEquations(MetadataKind kind, const SwizzledMetaSurface& surface) const;
    /// The equations of the bits that choose a render back end, a unit that writes pixels to memory.
    BitRow BackendEquations() const;
    /// Whether an entry describes several slices of a volume.
    bool HasThickMetadata(MetadataKind kind, const SwizzledMetaSurface& surface) const;
    uint32_t MetaPipeBits(const SwizzledMetaSurface& surface) const;
    /// `spans`: a block reaches over all pipes and render back ends.
    uint32_t CompressionBlockSize(const SwizzledMetaSurface& surface, bool thick, bool spans) const;

    /// Block sizes and types of a swizzle mode that suit a surface.
    struct Options;
    AddressingStatus FindOptions(const SwizzleModeRequest& request, Options& options) const;
    AddressingStatus FindDisplayOptions(const SwizzleModeRequest& request, Options& options) const;
    uint32_t DropWastefulBlocks(const SwizzleModeRequest& request, uint32_t blocks) const;

    bool LayOutMipChain(const SwizzledSurface& surface, SwizzledLayout& layout) const;

    Revision revision_ = Revision::Other;
};

// A surface's mip levels, or its metadata's, lie in one area of blocks, the mip chain.

/// The axis along which a mip chain grows: the one where level 0 has the most blocks. `size` counts blocks.
constexpr Axis MipChainAxis(const ElementCoord& size, bool thick) {
    if (thick && size.z > size.x && size.z > size.y) return Axis::Z;
    return size.x < size.y ? Axis::Y : Axis::X;
}

/// Moves `position` from a mip level of size `size` to level `next`. Levels 1 and 3 lie below the one before
/// them, or to its right if the chain runs along y. All others follow it along the chain: in x, y or z.
constexpr void MoveToNextLevel(ElementCoord& position, const ElementCoord& size, Axis chain, uint32_t next) {
    const bool aside = next == 1 || next == 3;
    if (chain == Axis::Y ? !aside : aside) {
        position.y += size.y;
    } else if (chain == Axis::Z && !aside) {
        position.z += size.z;
    } else {
        position.x += size.x;
    }
}

}  // namespace mmd
