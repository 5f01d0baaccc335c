#pragma once

#include "addressing/swizzled_addressing.h"

namespace mmd {

/// Families 141 and 142. They have all 32 swizzle modes, follow rules instead of tables, and lay the mip
/// levels of a slice out side by side in one sheet of blocks.
class Family141Addressing final : public SwizzledAddressing {
public:
    explicit Family141Addressing(const SurfaceAddressingCreateInput& input);

    uint64_t GetMaxBaseAlignment() const override;
    bool IsThick(ResourceKind kind, uint32_t swizzleMode) const override;
    BitRow FindPatternRow(ResourceKind kind, uint32_t swizzleMode, uint32_t elementLog2,
                          uint32_t fragments) const override;
    uint32_t ComputePipeBankXor(const PipeBankXorRequest& request) const override;
    uint64_t ComputeSubresourceOffset(const SubresourceOffsetRequest& request) const override;

    /// The first of the 8 x 8 pixels that a byte of depth metadata describes.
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
                                      uint32_t selector) const override;
    SwizzledMetaAddress LocateMetadata(MetadataKind kind, const SwizzledMetaAddressRequest& request,
                                       const SwizzledMetaLayout& layout) const override;
    bool AcceptsSurface(const SwizzledSurface& surface) const override;
    AddressingStatus LayOut(const SwizzledSurface& surface, SwizzledLayout& layout) const override;
    AddressingStatus PlaceInBlock(const SwizzledSurface& surface, const SwizzledMipLevel& level,
                                  uint32_t pipeBankXor, SwizzledLevelMap& map) const override;

private:
    /// Early revisions align every block to its size, and their displays read some modes.
    enum class Revision { Other, Early141, Early142 };

    /// A pattern before and after its pipe and bank bits took in bits from further up.
    struct Pattern {
        BitRow plain;
        BitRow row;
    };

    struct XorBits {
        uint32_t pipe = 0;
        uint32_t bank = 0;
    };

    /// The order of coordinate bits before any is XORed, for as many address bits as asked. Empty where the
    /// type doesn't have such elements.
    static BitRow PlainSequence(SwizzleType type, bool thick, uint32_t elementLog2, uint32_t size);

    Pattern BuildPattern(ResourceKind kind, uint32_t swizzleMode, uint32_t elementLog2,
                         uint32_t fragmentsLog2) const;

    /// How many bits of an offset choose the pipe and the bank; none in modes that aren't spread.
    XorBits GetXorBits(uint32_t swizzleMode) const;
    bool CanDisplay(uint32_t swizzleMode, uint32_t bitsPerElement) const;
    uint32_t GetBlockAlignment(uint32_t swizzleMode) const;
    static constexpr uint32_t kPartlyResidentAlignment = 65536;

    /// Where an element's metadata lies, in units of four bits. The number of its metadata block fills the
    /// address bits that no coordinate feeds: those above the row, and before them `gapBits` below the pipes.
    struct MetaPattern {
        BitRow row;
        uint32_t gapStart = 0;
        uint32_t gapBits = 0;

        uint64_t PlaceBlock(uint64_t block) const;
        uint64_t BlockAt(uint64_t address) const;
    };

    MetaPattern BuildMetaPattern(MetadataKind kind, const SwizzledMetaSurface& surface,
                                 const SwizzledMetaLayout& layout, uint32_t selector) const;
    BitRow MetaPipeEquations(MetadataKind kind, const SwizzledMetaSurface& surface) const;
    BitRow BackendEquations() const;
    bool HasThickMetadata(MetadataKind kind, const SwizzledMetaSurface& surface) const;
    uint32_t MetaPipeBits(const SwizzledMetaSurface& surface) const;
    uint32_t CompressionBlockSize(const SwizzledMetaSurface& surface, bool thick, bool spans) const;

    struct Options;
    AddressingStatus FindOptions(const SwizzleModeRequest& request, Options& options) const;
    AddressingStatus FindDisplayOptions(const SwizzleModeRequest& request, Options& options) const;
    uint32_t DropWastefulBlocks(const SwizzleModeRequest& request, uint32_t blocks) const;

    /// Places the mip levels and grows the chain around them. False when the tail lacks room.
    bool LayOutMipChain(const SwizzledSurface& surface, SwizzledLayout& layout) const;

    Revision revision_ = Revision::Other;
};

}  // namespace mmd
