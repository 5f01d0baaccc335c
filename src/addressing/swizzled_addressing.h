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

/// The GPU's memory and its render back ends, which write pixels, as its configuration register describes
/// them. All fields are base-2 logarithms: 2 stands for 4 pipes.
struct SwizzleConfig {
    uint32_t pipes = 0;
    uint32_t interleave = 0;              ///< bytes before addresses move on to the next pipe
    uint32_t maxCompressedFragments = 0;  ///< values of a pixel that compression covers
    uint32_t banks = 0;
    uint32_t engines = 0;  ///< shader engines, each with back ends of its own
    uint32_t backendsPerEngine = 0;

    /// Returns nothing if a field holds a value that no GPU has.
    static std::optional<SwizzleConfig> Decode(uint32_t configWord);
};

/// Layouts of engine 13. A swizzle mode (swizzled_mode.h) cuts a surface into blocks, row by row. In a block,
/// each bit of an element's offset is the XOR of some coordinate bits: the mode's pattern. Some bits choose
/// the memory's pipe (channel) and bank; a pipe-bank XOR value changes on which of them a surface begins.
/// Families differ in modes, patterns, mip levels and metadata: Family141Addressing and Family143Addressing.
///
/// Call ChooseSwizzleMode, ComputeSurfaceInfo, then ComputeSurfaceAddress or, for many, MapMipLevel.
class SwizzledAddressing : public SurfaceAddressingLib {
public:
    std::span<const AddressEquation> GetEquationTable() const override {
        return std::span(equations_).first(equationCount_);
    }

    /// The index of the surface's address equation in GetEquationTable, or kNoEquation.
    uint32_t GetEquationIndex(ResourceKind kind, uint32_t swizzleMode, uint32_t bitsPerElement) const;

    /// Whether blocks hold several slices. Only volumes have such modes.
    virtual bool IsThick(ResourceKind kind, uint32_t swizzleMode) const = 0;

    /// How a mode scatters elements of 2^elementLog2 bytes over its block. Empty if it can't hold them.
    virtual BitRow FindPatternRow(ResourceKind kind, uint32_t swizzleMode, uint32_t elementLog2,
                                  uint32_t fragments) const = 0;

    /// Pipe-bank XOR value of a surface, or of a slice used as its own surface, and such a slice's offset.
    virtual uint32_t ComputePipeBankXor(const PipeBankXorRequest& request) const = 0;
    uint32_t ComputeSlicePipeBankXor(const SlicePipeBankXorRequest& request) const;
    virtual uint64_t ComputeSubresourceOffset(const SubresourceOffsetRequest& request) const = 0;

    /// Picks the mode that suits a surface: first the blocks' size, by what padding costs, then the type.
    AddressingStatus ChooseSwizzleMode(const SwizzleModeRequest& request, SwizzleModeChoice& choice) const;

    /// Returns Success if the surface can be laid out with its swizzle mode.
    AddressingStatus ValidateSurfaceParams(const SwizzledSurface& surface) const;
    /// Lays out a surface with all of its mip levels.
    AddressingStatus ComputeSurfaceInfo(const SwizzledSurface& surface, SwizzledLayout& layout) const;
    /// The offset of an element from the surface's first byte. Refuses elements outside the surface.
    AddressingStatus ComputeSurfaceAddress(const SwizzledAddressRequest& request, uint64_t& offset) const;

    /// Does the part of ComputeSurfaceAddress that is the same for all elements of a mip level.
    AddressingStatus MapMipLevel(const SwizzledSurface& surface, uint32_t mipLevel, uint32_t pipeBankXor,
                                 SwizzledLevelMap& map) const;

    /// The size of a surface's metadata, with which the GPU compresses and clears it.
    AddressingStatus ComputeMetaInfo(MetadataKind kind, const SwizzledMetaSurface& surface,
                                     SwizzledMetaLayout& layout) const;

    /// The address of the metadata for one element.
    AddressingStatus ComputeMetaAddress(MetadataKind kind, const SwizzledMetaAddressRequest& request,
                                        SwizzledMetaAddress& address) const;

protected:
    /// `modes`: a bit for each swizzle mode that the family has.
    SwizzledAddressing(const SurfaceAddressingCreateInput& input, uint32_t modes);

    SwizzleMode Mode(uint32_t swizzleMode) const;
    uint32_t BlockLog2(uint32_t swizzleMode) const;
    BlockBits BlockOf(ResourceKind kind, uint32_t swizzleMode, uint32_t elementLog2,
                      uint32_t fragments) const;

    /// Makes all address equations by BuildEquation, which returns nothing where there can't be one.
    void BuildEquationTables();
    virtual std::optional<AddressEquation> BuildEquation(ResourceKind kind, uint32_t swizzleMode,
                                                         uint32_t elementLog2) const = 0;

    /// The family's part of ChooseSwizzleMode. The request has its sizes in elements, and no count is left 0.
    virtual AddressingStatus PickSwizzleMode(const SwizzleModeRequest& request,
                                             SwizzleModeChoice& choice) const = 0;

    /// Elements that the surface takes in whole blocks. Displays need a width of whole `minBlockWidth`, too.
    uint64_t PaddedElements(const SwizzleModeRequest& request, uint32_t swizzleMode,
                            uint32_t minBlockWidth = 1) const;

    /// Whether the surface fits into one block of 256 bytes.
    static bool FitsSmallestBlock(const SwizzleModeRequest& request);

    /// The family's own rules for a surface that passed those that all share.
    virtual bool AcceptsSurface(const SwizzledSurface& surface) const = 0;

    /// Fills in sizes and mip levels of a valid surface. The layout has its block and equation already.
    virtual AddressingStatus LayOut(const SwizzledSurface& surface, SwizzledLayout& layout) const = 0;

    /// Fills in `map.patternXor`: the level's offset in the mip tail, and the pipe-bank XOR value.
    virtual AddressingStatus PlaceInBlock(const SwizzledSurface& surface, const SwizzledMipLevel& level,
                                          uint32_t pipeBankXor, SwizzledLevelMap& map) const = 0;

    /// Lays out a surface that is linear, or has blocks of 256 bytes.
    static void LayOutFlat(const SwizzledSurface& surface, uint32_t pitch, SwizzledLayout& layout);

    /// Rounds the height of the left eye's picture so that the right one, below it, needs one XOR value only.
    uint32_t AlignStereoHeight(const SwizzledSurface& surface, uint32_t height, SwizzledLayout& layout) const;

    /// The family's part of ComputeMetaInfo.
    virtual AddressingStatus LayOutMetadata(MetadataKind kind, const SwizzledMetaSurface& surface,
                                            SwizzledMetaLayout& layout) const = 0;
    /// Refuses metadata that the family can lay out, but not address. `firstAxis`: see the address request.
    virtual AddressingStatus CheckMetaAddress(MetadataKind kind, const SwizzledMetaSurface& surface,
                                              uint32_t firstAxis) const = 0;
    /// The family's part of ComputeMetaAddress, for an element that the surface has.
    virtual SwizzledMetaAddress LocateMetadata(MetadataKind kind, const SwizzledMetaAddressRequest& request,
                                               const SwizzledMetaLayout& layout) const = 0;

    SwizzleConfig config_;
    uint32_t varBlockLog2_ = 0;  ///< size of variable blocks, as 2^n bytes; 0 if the family has none

private:
    uint32_t modes_;                              ///< a bit for each swizzle mode that the family has
    std::array<AddressEquation, 320> equations_;  ///< 2 kinds of surfaces x 32 modes x 5 element sizes
    uint32_t equationCount_ = 0;
    /// For planes and volumes, each swizzle mode and each element size (1 to 16 bytes).
    std::array<std::array<std::array<uint32_t, 5>, kSwizzleModeCount>, 2> equationIndex_;
};

/// Makes the object for GPU families 141 to 143 and 146. Null for others, or without memory.
std::unique_ptr<SurfaceAddressingLib> NewSwizzledAddressing(const SurfaceAddressingCreateInput& input);

}  // namespace mmd
