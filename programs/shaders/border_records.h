#pragma once

#include "programs/shaders/constants.h"

namespace programs::records {

struct MeasureLines {
    Unread<1> unread{};
    PictureSize picture{};
    Whole length{};  ///< of a line
};

struct FindDarkLines {
    Unread<2> unread{};
    Whole lines{};
    Whole dark{};  ///< the mean from which on a line isn't
    Whole flat{};  ///< and its variance
    Whole black{};
    Whole noisy{};
};

}  // namespace programs::records
