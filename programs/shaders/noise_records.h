#pragma once

#include <array>

#include "programs/shaders/constants.h"

namespace programs::records {

/// The picture and the one before. `SumNoise` gets the same.
struct CompareFrames {
    std::array<PictureSize, 2> pictures{};
};

struct FindNoiseLevel {
    Unread<1> unread{};
    Whole lines{};
};

struct DenoiseBlocks {
    Unread<11> unread{};
    Whole pitch{};          ///< of the target, in bytes
    Whole vectorsAcross{};  ///< of which each block has two
    std::array<float, 4> weights{};
};

struct AverageBlocks {
    Unread<4> unread{};
    Whole blocks{};
};

}  // namespace programs::records
