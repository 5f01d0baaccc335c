#pragma once

#include <array>

#include "programs/shaders/constants.h"

// Columns and pitches are words of four bytes.
namespace programs::records {

struct SpreadField {
    Unread<2> unread{};
    PictureSize field{};
    Whole pitch{};
    Whole isOdd{};
};

struct JoinFieldLuma {
    Unread<6> unread{};
    std::array<PictureSize, 5> fields{};
    Whole pitch{};
    Whole mode{};  ///< 1 for odd fields, and 8 without a full history
};

struct JoinFieldChroma {
    Unread<2> unread{};
    std::array<PictureSize, 3> fields{};
    Whole pitch{};
    Whole lumaPitch{};
    Whole isOdd{};
};

struct CountFieldChanges {
    Unread<1> unread{};
    std::array<PictureSize, 2> fields{};
    Whole isOdd{};
};

}  // namespace programs::records
