#pragma once

#include <array>
#include <cmath>
#include <cstdint>

namespace mmd {

/// How to move a frame: a matrix from target to frame. Positions are picture widths from the middle.
struct FrameCorrection {
    float xx = 1, xy = 0, x = 0;
    float yx = 0, yy = 1, y = 0;
    bool isUsable = false;  ///< false if the video has begun anew after this frame
    uint32_t code = 0;      ///< strengths that `DrawPathMeter` shows to developers; 0 if that is off
    uint32_t flags = 0;     ///< further states for `DrawPathMeter`
};

/// Returns the correction that scales, rotates and moves a frame like this.
inline FrameCorrection MakeCorrection(float scale, float angle, float x, float y) {
    const float across = scale * std::cos(angle), down = scale * std::sin(angle);
    return {.xx = across, .xy = -down, .x = x, .yx = down, .yy = across, .y = y};
}

/// How to draw the next stabilised frame: from `StabilizationFeature`, for `StabilizationOverlay`.
struct StabilizationFrameRecord {
    static constexpr uint32_t kFrames = 7;

    /// Of the last frames whose motion was searched, the newest first.
    std::array<FrameCorrection, kFrames> corrections{};
    bool isShaking = false;  ///< whether the camera shakes, which is judged every ten frames
    bool isJudged = false;   ///< `isShaking` was judged with this frame
    float zoom = 1;          ///< the part of a frame that is shown, to hide moved edges
    uint32_t delay = 0;      ///< frames from the newest searched one to the one that is shown
    float topBorder = 0;     ///< black bars, in pixels of the picture
    float leftBorder = 0;
    bool hasBorder = false;  ///< there are black bars
    uint32_t lag = 0;        ///< frames that came after the newest searched one
    bool isValid = false;    ///< false: show frames as they are
};

}  // namespace mmd
