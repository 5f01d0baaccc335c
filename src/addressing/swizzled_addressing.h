#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "addressing/addressing.h"
#include "addressing/bit_row.h"
#include "addressing/swizzled_choice.h"
#include "addressing/swizzled_metadata.h"
#include "addressing/swizzled_mode.h"
#include "addressing/swizzled_surface.h"

namespace mmd {

/// Pipes, banks and render back ends of a GPU, as base-2 logarithms.
struct SwizzleConfig {
    uint32_t pipes = 0;
    uint32_t interleave = 0;  ///< bytes before the next pipe takes over
    uint32_t maxCompressedFragments = 0;
    uint32_t banks = 0;
    uint32_t engines = 0;
    uint32_t backendsPerEngine = 0;

    /// Nothing when a field holds a value that no GPU has.
    static std::optional<SwizzleConfig> Decode(uint32_t configWord);
};

/// Graphics engine 13: surfaces lie in swizzle blocks. Inside a block each bit of an element's offset is the
/// XOR of a few coordinate bits, and the blocks follow one another row by row. The families differ in the
/// swizzle modes they have, in where the patterns come from, and in how they arrange mip levels and metadata.
class SwizzledAddressing : public SurfaceAddressingLib {
public:
    std::span<const AddressEquation> GetEquationTable() const override {
        return std::span(equations_).first(equationCount_);
    }

    /// The surface's place in the equation table, or kNoEquation.
    uint32_t GetEquationIndex(ResourceKind kind, uint32_t swizzleMode, uint32_t bitsPerElement) const;

    /// Volumes in thick modes have blocks that reach over several slices.
    virtual bool IsThick(ResourceKind kind, uint32_t swizzleMode) const = 0;

    /// How a mode scatters elements of 2^elementLog2 bytes over its block. Empty where it can't hold them.
    virtual BitRow FindPatternRow(ResourceKind kind, uint32_t swizzleMode, uint32_t elementLog2,
                                  uint32_t fragments) const = 0;

    virtual uint32_t ComputePipeBankXor(const PipeBankXorRequest& request) const = 0;
    uint32_t ComputeSlicePipeBankXor(const SlicePipeBankXorRequest& request) const;
    virtual uint64_t ComputeSubresourceOffset(const SubresourceOffsetRequest& request) const = 0;

    /// Picks the mode that suits a surface: first the block, by what its padding costs, then the type.
    AddressingStatus ChooseSwizzleMode(const SwizzleModeRequest& request, SwizzleModeChoice& choice) const;

    /// Whether the surface may be laid out with its swizzle mode.
    AddressingStatus ValidateSurfaceParams(const SwizzledSurface& surface) const;
    AddressingStatus ComputeSurfaceInfo(const SwizzledSurface& surface, SwizzledLayout& layout) const;
    AddressingStatus ComputeSurfaceAddress(const SwizzledAddressRequest& request, uint64_t& offset) const;

    /// The part of ComputeSurfaceAddress that is the same for all elements of a mip level.
    AddressingStatus MapMipLevel(const SwizzledSurface& surface, uint32_t mipLevel, uint32_t pipeBankXor,
                                 SwizzledLevelMap& map) const;

    /// The sizes of a surface's metadata.
    AddressingStatus ComputeMetaInfo(MetadataKind kind, const SwizzledMetaSurface& surface,
                                     SwizzledMetaLayout& layout) const;

    /// The metadata that describes one element.
    AddressingStatus ComputeMetaAddress(MetadataKind kind, const SwizzledMetaAddressRequest& request,
                                        SwizzledMetaAddress& address) const;

protected:
    /// `modes` has a bit for each swizzle mode of the family.
    SwizzledAddressing(const SurfaceAddressingCreateInput& input, uint32_t modes);

    /// The mode's makeup; a block of kind None when the family doesn't have it.
    SwizzleMode Mode(uint32_t swizzleMode) const;
    uint32_t BlockLog2(uint32_t swizzleMode) const;
    BlockBits BlockOf(ResourceKind kind, uint32_t swizzleMode, uint32_t elementLog2,
                      uint32_t fragments) const;

    void BuildEquationTables();
    virtual std::optional<AddressEquation> BuildEquation(ResourceKind kind, uint32_t swizzleMode,
                                                         uint32_t elementLog2) const = 0;

    /// The family's part of ChooseSwizzleMode. The request counts elements and has no field left open.
    virtual AddressingStatus PickSwizzleMode(const SwizzleModeRequest& request,
                                             SwizzleModeChoice& choice) const = 0;

    /// The elements that a surface takes in blocks of a size, which `swizzleMode` stands for.
    uint64_t PaddedElements(const SwizzleModeRequest& request, uint32_t swizzleMode,
                            uint32_t minBlockWidth = 1) const;

    /// Whether the surface fits into a single block of 256 bytes.
    static bool FitsSmallestBlock(const SwizzleModeRequest& request);

    /// The family's own rules for surfaces that passed the common ones.
    virtual bool AcceptsSurface(const SwizzledSurface& surface) const = 0;

    /// Fills in sizes and mip levels of a valid surface; its block and equation are there already.
    virtual AddressingStatus LayOut(const SwizzledSurface& surface, SwizzledLayout& layout) const = 0;

    /// Adds what shifts a level inside its blocks: its place in the mip tail, and the pipe-bank value.
    virtual AddressingStatus PlaceInBlock(const SwizzledSurface& surface, const SwizzledMipLevel& level,
                                          uint32_t pipeBankXor, SwizzledLevelMap& map) const = 0;

    /// What linear surfaces and blocks of 256 bytes have in common: no mip tail, one pitch for all levels.
    static void LayOutFlat(const SwizzledSurface& surface, uint32_t pitch, SwizzledLayout& layout);

    /// The height that keeps a right eye's picture below this one on a single pipe-bank value.
    uint32_t AlignStereoHeight(const SwizzledSurface& surface, uint32_t height, SwizzledLayout& layout) const;

    virtual AddressingStatus LayOutMetadata(MetadataKind kind, const SwizzledMetaSurface& surface,
                                            SwizzledMetaLayout& layout) const = 0;
    /// What the family can't address, though it can lay it out.
    virtual AddressingStatus CheckMetaAddress(MetadataKind kind, const SwizzledMetaSurface& surface,
                                              uint32_t selector) const = 0;
    virtual SwizzledMetaAddress LocateMetadata(MetadataKind kind, const SwizzledMetaAddressRequest& request,
                                               const SwizzledMetaLayout& layout) const = 0;

    SwizzleConfig config_;
    uint32_t varBlockLog2_ = 0;

private:
    uint32_t modes_;
    std::array<AddressEquation, 320> equations_;
    uint32_t equationCount_ = 0;
    std::array<std::array<std::array<uint32_t, 5>, kSwizzleModeCount>, 2> equationIndex_;
};

/// The engine's class for families 141 to 143 and 146. Null for others, or without memory.
std::unique_ptr<SurfaceAddressingLib> NewSwizzledAddressing(const SurfaceAddressingCreateInput& input);

}  // namespace mmd
