#include "addressing/swizzled_choice.h"

#include <algorithm>
#include <bit>

#include "addressing/element_format.h"
#include "addressing/swizzled_addressing.h"
#include "services/bytes.h"

// How all families of engine 13 choose a swizzle mode, whose size of blocks the surface is padded to.

namespace mmd {
namespace {

/// Turns the request's sizes into elements (pixels, or blocks of pixels), and replaces each count that was
/// left 0 by what it stands for. A fragment mask becomes an ordinary surface, whose elements have its bits.
SwizzleModeRequest Complete(SwizzleModeRequest request) {
    if (request.format != 0) {
        const ElementFormat format = GetElementFormat(request.format);
        request.bitsPerElement = format.ElementBits();
        if (format.packing == ElementFormat::Packing::ThreeComponents) {
            const uint64_t width = uint64_t{request.width} * format.expandX;
            request.width = static_cast<uint32_t>(std::min<uint64_t>(width, 0xFFFFFFFF));
        } else {
            request.width = request.width / format.expandX + (request.width % format.expandX != 0);
            request.height = request.height / format.expandY + (request.height % format.expandY != 0);
        }
        request.width = std::max(request.width, 1u);
        request.height = std::max(request.height, 1u);
    }
    request.slices = std::max(request.slices, 1u);
    request.mipLevels = std::max(request.mipLevels, 1u);
    request.samples = std::max(request.samples, 1u);
    if (request.fragments == 0) request.fragments = request.samples;
    if (request.flags.fragmentMask) {
        request.bitsPerElement = FragmentMaskBits(request.samples, request.fragments);
        request.samples = request.fragments = 1;
        request.kind = ResourceKind::Plane;
    }
    return request;
}

}  // namespace

/// Has the family pick a mode, then checks that the surface can be laid out with it.
AddressingStatus SwizzledAddressing::ChooseSwizzleMode(const SwizzleModeRequest& described,
                                                       SwizzleModeChoice& choice) const {
    const SwizzleModeRequest request = Complete(described);
    choice = {.kind = request.kind};
    if (request.bitsPerElement > 128 || request.fragments > 8 || !std::has_single_bit(request.fragments)) {
        return AddressingStatus::InvalidParameter;
    }
    const AddressingStatus status = PickSwizzleMode(request, choice);
    if (status != AddressingStatus::Success) return status;

    const SwizzledSurface surface{.flags = request.flags,
                                  .swizzleMode = choice.swizzleMode,
                                  .kind = choice.kind,
                                  .bitsPerElement = request.bitsPerElement,
                                  .width = request.width,
                                  .height = request.height,
                                  .slices = request.slices,
                                  .mipLevels = request.mipLevels,
                                  .samples = request.samples,
                                  .fragments = request.fragments};
    const bool valid = ValidateSurfaceParams(surface) == AddressingStatus::Success;
    return valid ? AddressingStatus::Success : AddressingStatus::NotSupported;
}

/// Elements that the surface takes in whole blocks of this mode, which are at least `minBlockWidth` wide.
uint64_t SwizzledAddressing::PaddedElements(const SwizzleModeRequest& request, uint32_t swizzleMode,
                                            uint32_t minBlockWidth) const {
    const BlockBits block =
        BlockOf(request.kind, swizzleMode, ElementLog2(request.bitsPerElement), request.fragments);
    return uint64_t{AlignUp(request.width, std::max(block.Width(), minBlockWidth))} *
           AlignUp(request.height, block.Height()) * AlignUp(request.slices, block.Depth());
}

bool SwizzledAddressing::FitsSmallestBlock(const SwizzleModeRequest& request) {
    const BlockBits tile = ThinTile(ElementLog2(request.bitsPerElement));
    return request.width <= tile.Width() && request.height <= tile.Height();
}

}  // namespace mmd
