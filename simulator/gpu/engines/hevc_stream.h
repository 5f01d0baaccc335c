#pragma once

#include <array>
#include <cstdint>
#include <functional>

#include "simulator/bitstream/bits.h"
#include "simulator/gpu/engines/picture_memory.h"

namespace sim {

/// The blocks of a picture. Where it isn't intra, one that equals the reference is skipped, so a wrong
/// reference or order spoils what decoders show. Blocks of 32 x 32 samples with one colour keep it exactly.
struct HevcBlocks {
    /// Of the slice. The loop filter leaves such samples alone.
    static constexpr int32_t kQuantizer = 3;

    bool isIntra = true;
    uint32_t width = 0, height = 0;            // whole blocks of 64 and 16 samples
    uint32_t shownWidth = 0, shownHeight = 0;  // what lies behind these edges repeats them
    bool hasTenBits = false;                   // in the upper bits of two bytes each
    PictureMemory input, coded, reference;
    bool usesOtherTable = false;
    uint32_t mergeCandidates = 5;
    bool tellsQuantizer = false;
    std::array<int32_t, 2> chromaQuantizer{};  // offsets of Cb, Cr
    bool constrainedIntra = false;
    uint32_t freshFrom = 0, freshEnd = 0;  // columns of 64 samples that take nothing from other pictures
    /// When the output has no room for everything, samples become coarser.
    size_t mostBytes = SIZE_MAX;
    /// In blocks of 64 x 64 samples. Slices can have several segments, each a unit.
    uint32_t perSlice = UINT32_MAX, perSegment = UINT32_MAX;

    // `coded` gets what a decoder shows.

    /// Appends them to the header of a picture's only slice and closes the unit.
    void Write(BitWriter& out) const;
    struct Segment {
        uint32_t first;    ///< block
        bool isDependent;  ///< goes on with the slice
    };
    /// Appends all segments. `begin` writes the header of each.
    void Write(ByteList& units,
               const std::function<void(BitWriter& out, const Segment& segment)>& begin) const;
};

}  // namespace sim
