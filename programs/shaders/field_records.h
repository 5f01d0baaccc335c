#pragma once

#include <array>

#include "programs/shaders/constants.h"

// Of the deinterlacer that reads five fields. Widths and pitches count 32-bit values, each with four samples.
// `isOdd`: the field has the odd lines of the frame.
namespace programs::records {

/// Writes a field's lines into every second line of a frame.
struct SpreadField {
    Unread<2> unread{};
    PictureSize field{};
    Whole pitch{};
    Whole isOdd{};
};

/// Makes the missing lines of luma from the field and its neighbours, two before and two after it.
struct JoinFieldLuma {
    Unread<6> unread{};
    std::array<PictureSize, 5> fields{};
    Whole pitch{};
    Whole mode{};  ///< bit 0: odd field; 8: there are fewer than five fields yet
};

/// Makes the missing lines of chroma; they follow the motion of luma.
struct JoinFieldChroma {
    Unread<2> unread{};
    std::array<PictureSize, 3> fields{};
    Whole pitch{};
    Whole lumaPitch{};
    Whole isOdd{};
};

/// Counts pixels that differ between two fields, to find pulldown.
struct CountFieldChanges {
    Unread<1> unread{};
    std::array<PictureSize, 2> fields{};
    Whole isOdd{};
};

}  // namespace programs::records
