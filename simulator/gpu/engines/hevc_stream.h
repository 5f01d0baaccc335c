#pragma once

#include <array>
#include <cstdint>

#include "simulator/bitstream/bits.h"
#include "simulator/gpu/engines/picture_memory.h"

namespace sim {

/// The blocks of a picture with one slice. In pictures that aren't intra a block that equals the reference is
/// skipped, so a wrong reference or order spoils what decoders show. Blocks of 32 x 32 samples with one
/// colour keep it exactly.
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
    /// When the output has no room for everything, details go.
    size_t mostBytes = SIZE_MAX;

    /// Appends them to the slice's header and closes the unit. `coded` gets what a decoder shows.
    void Write(BitWriter& out) const;
};

}  // namespace sim
