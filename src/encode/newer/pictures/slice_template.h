#pragma once

#include <array>
#include <cstdint>

namespace mmd {

/// A step in which the engine writes a slice header: it copies bits, or writes a value of its own.
enum class SliceStep : uint8_t {
    End,
    Copy,  ///< copies bits of the template, from the start of its next word on
    // The engine's values.
    FirstMacroblock,
    MacroblockQpDelta,
    FirstSegment,    ///< first_slice_segment_in_pic_flag
    SegmentAddress,  ///< dependent_slice_segment_flag and slice_segment_address
    SliceBegin,      ///< writes nothing; what follows is only there in independent slice segments
    SliceQpDelta,
    SaoFlags,
    LoopFilterFlag,
};

/// The header that all slices of a picture share: bits with gaps that the engine fills, up to `End`.
struct SliceTemplate {
    struct Step {
        SliceStep what{};
        uint32_t bits = 0;  ///< how many to copy; for `Copy` only
    };

    std::array<uint32_t, 16> words{};  ///< the first bit of each is the highest
    std::array<Step, 16> steps{};
};

}  // namespace mmd
