#pragma once

#include <array>
#include <cstdint>

namespace mmd {

/// How the engine puts a slice's header together.
enum class SliceStep : uint8_t {
    End,
    Copy,  ///< bits of the template, which begin with its next word
    // Values that only the engine knows.
    FirstMacroblock,
    MacroblockQpDelta,
    FirstSegment,    ///< whether the slice segment is the picture's first
    SegmentAddress,  ///< with whether the segment depends on the one before
    SliceBegin,      ///< what only independent segments have begins here
    SliceQpDelta,
    SaoFlags,
    LoopFilterFlag,
};

/// The header of a picture's slices: bits with gaps that the engine fills.
struct SliceTemplate {
    struct Step {
        SliceStep what{};
        uint32_t bits = 0;  ///< to copy
    };

    std::array<uint32_t, 16> words{};  ///< the first bit of each is its highest
    std::array<Step, 16> steps{};
};

}  // namespace mmd
