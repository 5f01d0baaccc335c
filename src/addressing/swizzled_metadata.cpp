/*
 * Fills in counts left 0, rejects surfaces and elements out of range, and only then calls the
 * family's LayOutMetadata or LocateMetadata. An address request runs ComputeMetaInfo first,
 * because the element is checked against the pitch, height and depth found there. Both methods
 * work on a copy of the caller's surface.
 */
#include "addressing/swizzled_metadata.h"

#include <algorithm>
#include <bit>

#include "addressing/swizzled_addressing.h"

// Checks for metadata, with which the GPU compresses surfaces. Families of engine 13 lay it out themselves.

namespace mmd {

SwizzledMetaSurface Complete(SwizzledMetaSurface surface) {
    for (uint32_t* const count :
         {&surface.width, &surface.height, &surface.slices, &surface.mipLevels, &surface.samples}) {
        *count = std::max(*count, 1u);
    }
    // Must follow the loop: samples are at least 1 by now, so fragments can't stay 0.
    if (surface.fragments == 0) surface.fragments = surface.samples;
    return surface;
}

/// Checks the surface, then has the family find the size of its metadata.
AddressingStatus SwizzledAddressing::ComputeMetaInfo(MetadataKind kind, const SwizzledMetaSurface& described,
                                                     SwizzledMetaLayout& layout) const {
    // Cleared before the checks, so a rejected surface leaves no sizes from an earlier call.
    layout = {};
    SwizzledMetaSurface surface = Complete(described);
    if (kind == MetadataKind::Mask) surface.mipLevels = 1;  // multisampled surfaces have only one
    const SwizzleMode mode = Mode(surface.swizzleMode);
    // A linear mode, depth and mask skip the test of the element's size; 96 bits fail it for
    // compression in blocks.
    const bool hasElements = kind == MetadataKind::Compression && mode.block != SwizzleMode::Block::Linear;
    // With 16 samples, fragments must be given: left 0, they become 16 and exceed the limit of 8.
    const bool valid = mode.block != SwizzleMode::Block::None && surface.samples <= 16 &&
                       surface.fragments <= 8 && std::has_single_bit(surface.fragments) &&
                       (!hasElements || IsTileable(surface.bitsPerElement)) &&
                       HasPossibleSize({.kind = surface.kind,
                                        .bitsPerElement = surface.bitsPerElement,
                                        .width = surface.width,
                                        .height = surface.height,
                                        .slices = surface.slices,
                                        .mipLevels = surface.mipLevels,
                                        .fragments = surface.fragments});
    return valid ? LayOutMetadata(kind, surface, layout) : AddressingStatus::InvalidParameter;
}

/// Checks the surface and the element, then has the family find the element's entry.
AddressingStatus SwizzledAddressing::ComputeMetaAddress(MetadataKind kind,
                                                        const SwizzledMetaAddressRequest& described,
                                                        SwizzledMetaAddress& address) const {
    SwizzledMetaAddressRequest request = described;
    // ComputeMetaInfo completes only its own copy, but the checks here and LocateMetadata need the
    // counts too.
    request.surface = Complete(described.surface);
    AddressingStatus status = CheckMetaAddress(kind, request.surface, request.firstAxis);
    if (status != AddressingStatus::Success) return status;
    SwizzledMetaLayout layout;
    status = ComputeMetaInfo(kind, request.surface, layout);
    if (status != AddressingStatus::Success) return status;

    const ElementCoord& at = request.element;
    // Samples are limited by fragments: with 8 samples and 2 fragments, only 0 and 1 pass.
    const bool isInside = at.x < layout.pitch && at.y < layout.height && at.z < layout.depth &&
                          at.sample < request.surface.fragments;
    if (!isInside) return AddressingStatus::InvalidParameter;
    // Written on success only; each earlier return leaves the caller's address as it was.
    address = LocateMetadata(kind, request, layout);
    return AddressingStatus::Success;
}

}  // namespace mmd
