#include <algorithm>
#include <bit>

#include "addressing/tile_mode_addressing.h"

// Fragment masks of engines 6, 8 and 10. A multisampled surface can store fewer colours (fragments) for a
// pixel than it has samples. Its fragment mask, a small surface, tells for each sample which of them it has.

namespace mmd {

/// The bits and samples of a fragment mask's elements. `resolved` masks have all samples of a pixel in one
/// element, for textures. After engine 6, the mask of a pixel takes at least 8 bits, be it with unused ones.
FragmentMaskFormat TileModeAddressing::GetFragmentMaskFormat(uint32_t numSamples, uint32_t numFrags,
                                                             bool resolved) const {
    uint32_t samples = std::max(numSamples, 1u);
    if (engine_ == 6) {
        const bool hasMask = samples == 2 || samples == 4 || samples == 8;
        return {.bits = hasMask ? static_cast<uint32_t>(std::countr_zero(samples)) : 0, .samples = samples};
    }
    uint32_t frags = numFrags != 0 ? numFrags : samples;
    if (FamilyClass() == kEarlyEngine8) {  // engine 8's first chips store every sample, and 2 as 4
        if (samples == 2) samples = 4;
        frags = samples;
    }
    // Bits for each sample. As many colours as samples: enough to number them. Fewer: at least one bit more.
    uint32_t bits = frags <= 2 ? frags : 4;
    if (frags == samples) bits = samples == 2 ? 1 : samples == 4 ? 2 : samples == 8 ? 4 : 0;
    const uint32_t storedSamples = bits == 1 ? std::max(samples, 8u) : samples;  // to fill a byte
    if (!resolved) return {.bits = bits, .samples = storedSamples};
    // All other masks have 64 bits. Of these, GPUs only have that of 8 colours for 16 samples.
    const bool dependsOnSamples = frags == samples || frags <= 2 || frags == 4;
    return {.bits = dependsOnSamples ? bits * storedSamples : 64};
}

/// Lays the mask out as a surface of its own, with the tile mode of the colour surface.
AddressingStatus TileModeAddressing::ComputeFragmentMaskLayout(const FragmentMaskInput& input,
                                                               FragmentMaskLayout& layout) const {
    const FragmentMaskFormat format = GetFragmentMaskFormat(input.numSamples, input.numFrags, input.resolved);
    if (format.bits == 0 || std::max(format.samples, input.numSamples) > maxSamples_ ||
        input.numFrags > input.numSamples) {
        return AddressingStatus::InvalidParameter;
    }

    LayoutRequest request{};
    request.tileMode = input.tileMode;
    request.bpp = std::bit_ceil(format.bits);
    request.numSamples = format.samples;
    request.width = std::max(input.width, 1u);
    request.height = std::max(input.height, 1u);
    request.numSlices = std::max(input.numSlices, 1u);
    // On engine 6, `depth` keeps the pitch from growing to an even number of macro tiles.
    request.flags = {.depth = engine_ == 6, .fragmentMask = true};
    request.tileInfo = input.tileInfo;
    request.tileType = TileType::Thin;
    request.tileIndex = input.tileIndex;
    SurfaceLayoutOutput output{.macroModeIndex = kNoMacroMode};
    const AddressingStatus status = ComputeClassLayout(request, output);
    if (status != AddressingStatus::Success) return status;
    layout = {.pitch = output.pitch,
              .height = output.height,
              .depth = output.depth,
              .size = output.surfSize,
              .sliceSize = output.surfSize / output.depth,
              .baseAlign = output.baseAlign,
              .pitchAlign = output.pitchAlign,
              .heightAlign = output.heightAlign,
              .format = format,
              .tileMode = output.tileMode,
              .tileInfo = output.tileInfo,
              .tileIndex = engine_ == 10 ? output.tileIndex : kNoIndex,
              .macroModeIndex = kNoIndex};  // AddressingE10Macro finds it
    return AddressingStatus::Success;
}

}  // namespace mmd
