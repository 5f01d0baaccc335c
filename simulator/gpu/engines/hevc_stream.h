#pragma once

#include <array>
#include <cstdint>
#include <functional>

#include "simulator/bitstream/bits.h"
#include "simulator/gpu/engines/picture_memory.h"

namespace sim {

/// Encodes the blocks of a picture. In P pictures, blocks that equal the reference are skipped, so a wrong
/// reference or order count of the driver corrupts the decoded pictures, as on a real GPU. Blocks of 32 x 32
/// samples with a single colour are encoded without loss.
struct HevcBlocks {
    /// QP of the slice, which is so low that the deblocking filter doesn't change anything.
    static constexpr int32_t kQuantizer = 3;

    bool isIntra = true;
    uint32_t width = 0, height = 0;            // coded size
    uint32_t shownWidth = 0, shownHeight = 0;  // cropped size; beyond it, the edge samples are repeated
    bool hasTenBits = false;                   // samples are the upper bits of two bytes
    PictureMemory input, coded, reference;
    bool usesOtherTable = false;  // cabac_init_flag
    uint32_t mergeCandidates = 5;
    bool tellsQuantizer = false;               // cu_qp_delta_enabled_flag
    std::array<int32_t, 2> chromaQuantizer{};  // offsets of Cb, Cr
    bool constrainedIntra = false;
    uint32_t freshFrom = 0, freshEnd = 0;  // columns of 64 samples that are intra-coded
    /// Limit of the output; to keep it, samples are quantised more coarsely.
    size_t mostBytes = SIZE_MAX;
    /// Length of slices and of slice segments in blocks of 64 x 64 samples. Each segment is a NAL unit.
    uint32_t perSlice = UINT32_MAX, perSegment = UINT32_MAX;

    /// Appends the blocks to the header of a picture's only slice, and ends the NAL unit. `coded` gets what a
    /// decoder shows.
    void Write(BitWriter& out) const;
    /// A slice segment.
    struct Segment {
        uint32_t first;    ///< index of the first block
        bool isDependent;  ///< dependent_slice_segment_flag
    };
    /// The same for a picture of several segments. `begin` writes the header of each.
    void Write(ByteList& units,
               const std::function<void(BitWriter& out, const Segment& segment)>& begin) const;
};

}  // namespace sim
