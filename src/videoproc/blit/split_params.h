#pragma once

#include <cstdint>

#include "videoproc/features/blit_params.h"

namespace mmd {

/// What both halves of the target show in a demo mode that compares two ways to process a picture. The
/// numbers are those of a developer's setting, `DemoLayout`.
enum class SplitLayout : uint32_t {
    Parts = 0,        ///< each its own half of the picture, which is complete so
    LeftHalves = 2,   ///< both the left half of the picture
    RightHalves = 3,  ///< both the right half
    Middles = 4,      ///< both the middle half
};

/// One of the two blits of such a comparison.
struct SplitPass {
    bool isRight = true;
    SplitLayout layout = SplitLayout::Parts;
};

/// Limits a blit to its half of the target. Pictures that lie in the other one get empty rectangles.
void ApplyDemoSplit(BlitParams& params, const SplitPass& pass);

}  // namespace mmd
