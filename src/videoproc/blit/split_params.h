#pragma once

#include <cstdint>

#include "videoproc/features/blit_params.h"

namespace mmd {

/// What both halves of a screen show that compares two ways to process a picture.
enum class SplitLayout : uint32_t {
    Parts = 0,  ///< together the picture
    LeftHalves = 2,
    RightHalves = 3,
    Middles = 4,
};

/// One pass of such a comparison.
struct SplitPass {
    bool isRight = true;
    SplitLayout layout = SplitLayout::Parts;
};

/// Narrows a blit to its half of the target. What lies in the other one gets empty rectangles.
void ApplyDemoSplit(BlitParams& params, const SplitPass& pass);

}  // namespace mmd
