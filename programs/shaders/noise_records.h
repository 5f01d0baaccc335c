#pragma once

#include <array>

#include "programs/shaders/constants.h"

namespace programs::records {

/// Finds differences between a picture and the one before. `SumNoise` has the same constants.
struct CompareFrames {
    std::array<PictureSize, 2> pictures{};
};

/// `lines`: rows of sums from `SumNoise`.
struct FindNoiseLevel {
    Unread<1> unread{};
    Whole lines{};
};

/// Averages blocks with the last picture, where their motion vectors lead.
struct DenoiseBlocks {
    Unread<11> unread{};
    Whole pitch{};          ///< of the target, in bytes
    Whole vectorsAcross{};  ///< motion vectors in a row, two for each block
    std::array<float, 4> weights{};
};

/// Averages how much `DenoiseBlocks` has changed each block. `blocks`: their number.
struct AverageBlocks {
    Unread<4> unread{};
    Whole blocks{};
};

}  // namespace programs::records
