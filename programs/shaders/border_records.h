#pragma once

#include "programs/shaders/constants.h"

// Of the shaders that find black bars around a video: they measure each row and column, and compare the
// results.

namespace programs::records {

/// Finds mean and variance of each row, or of each column.
struct MeasureLines {
    Unread<1> unread{};
    PictureSize picture{};
    Whole length{};  ///< pixels of a line
};

/// Decides which lines belong to a bar: those with less than both `dark` and `flat`.
struct FindDarkLines {
    Unread<2> unread{};
    Whole lines{};
    Whole dark{};   ///< mean of luma
    Whole flat{};   ///< variance
    Whole black{};  ///< further limits, as `noisy`; the simulated program doesn't use them
    Whole noisy{};
};

}  // namespace programs::records
