#pragma once

#include <cstdint>

#include "videoproc/features/blit_params.h"

namespace mmd {

/// Which part of the picture each half of the target shows in a demo mode that compares the picture with and
/// without features. Developers set the number (`DemoLayout`); others count as `Parts`.
enum class SplitLayout : uint32_t {
    Parts = 0,        ///< the left half shows the picture's left half, the right one its right half
    LeftHalves = 2,   ///< both show the picture's left half
    RightHalves = 3,  ///< both show its right half
    Middles = 4,      ///< both show its middle, from a quarter to three quarters of the width
};

/// One of the two blits of the comparison: to the right or to the left half of the target.
struct SplitPass {
    bool isRight = true;
    SplitLayout layout = SplitLayout::Parts;
};

/// Limits a blit to its half of the target. Pictures that only lie in the other half get empty rectangles.
void ApplyDemoSplit(BlitParams& params, const SplitPass& pass);

}  // namespace mmd
