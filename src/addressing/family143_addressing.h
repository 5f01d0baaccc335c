#pragma once

#include "addressing/swizzled_addressing.h"

namespace mmd {

/// Layouts of families 143 and 146. A swizzle mode (swizzled_mode.h) cuts a surface into blocks, and its
/// pattern, a constant table, scatters the elements in a block: each bit of an offset is the XOR of some
/// coordinate bits. Each mip level has blocks of its own, except for small ones, which share the mip tail.
/// A pipe-bank XOR value lets a surface begin on another pipe (memory channel) than its neighbours.
class Family143Addressing final : public SwizzledAddressing {
public:
    /// The modes for depth and for render targets. No others can have several fragments.
    static constexpr uint32_t kDepthMode = 24;
    static constexpr uint32_t kRenderMode = 27;

    explicit Family143Addressing(const SurfaceAddressingCreateInput& input);

    uint64_t GetMaxBaseAlignment() const override;
    bool IsThick(ResourceKind kind, uint32_t swizzleMode) const override;
    BitRow FindPatternRow(ResourceKind kind, uint32_t swizzleMode, uint32_t elementLog2,
                          uint32_t fragments) const override;
    uint32_t ComputePipeBankXor(const PipeBankXorRequest& request) const override;
    uint64_t ComputeSubresourceOffset(const SubresourceOffsetRequest& request) const override;

protected:
    uint32_t ClassifyFamily(uint32_t familyId, uint32_t revision) override;
    bool InitFromRegisters(const SurfaceAddressingCreateInput& input) override;
    std::optional<AddressEquation> BuildEquation(ResourceKind kind, uint32_t swizzleMode,
                                                 uint32_t elementLog2) const override;
    AddressingStatus PickSwizzleMode(const SwizzleModeRequest& request,
                                     SwizzleModeChoice& choice) const override;
    bool AcceptsSurface(const SwizzledSurface& surface) const override;
    AddressingStatus LayOut(const SwizzledSurface& surface, SwizzledLayout& layout) const override;
    AddressingStatus PlaceInBlock(const SwizzledSurface& surface, const SwizzledMipLevel& level,
                                  uint32_t pipeBankXor, SwizzledLevelMap& map) const override;
    AddressingStatus LayOutMetadata(MetadataKind kind, const SwizzledMetaSurface& surface,
                                    SwizzledMetaLayout& layout) const override;
    AddressingStatus CheckMetaAddress(MetadataKind kind, const SwizzledMetaSurface& surface,
                                      uint32_t firstAxis) const override;
    SwizzledMetaAddress LocateMetadata(MetadataKind kind, const SwizzledMetaAddressRequest& request,
                                       const SwizzledMetaLayout& layout) const override;

private:
    uint32_t CompressionBlockLog2(const SwizzledMetaSurface& surface) const;

    uint32_t ChooseBlock(const SwizzleModeRequest& request, uint32_t blocks) const;
};

}  // namespace mmd
