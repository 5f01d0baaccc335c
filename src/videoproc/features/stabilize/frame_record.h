#pragma once

#include <array>
#include <cstdint>

namespace mmd {

/// How a frame is moved to be stabilised: a matrix from positions in the target to those in the frame. Both
/// count from the middle, in widths of the picture.
struct FrameCorrection {
    float xx = 1, xy = 0, x = 0;
    float yx = 0, yy = 1, y = 0;
    bool isUsable = false;  ///< false if the video has begun anew after this frame
    uint32_t code = 0;      ///< for `DrawPathMeter`; 0 if that is off, as the next
    uint32_t flags = 0;
};

/// What the motion search tells `StabilizationOverlay`, which draws the stabilised frames.
struct StabilizationFrameRecord {
    static constexpr uint32_t kFrames = 7;

    /// Those of the last frames that were searched, the newest first.
    std::array<FrameCorrection, kFrames> corrections{};
    bool isShaking = false;  ///< the camera shakes, as it was judged last
    bool isJudged = false;   ///< that was judged with this frame
    float zoom = 1;          ///< the part of a frame that is shown, to hide moved edges
    uint32_t delay = 0;      ///< frames from the newest searched one to the one that is shown
    float topBorder = 0;     ///< black bars, in pixels of the picture
    float leftBorder = 0;
    bool hasBorder = false;  ///< there are black bars
    uint32_t lag = 0;        ///< frames that came after the newest searched one
    bool isValid = false;    ///< false: show frames as they are
};

}  // namespace mmd
