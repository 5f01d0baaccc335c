#pragma once

#include <array>
#include <cstdint>

namespace mmd {

/// How a frame is moved so that the film stands still: from places in the target to places in the frame,
/// counted from the middle in widths of the picture.
struct FrameCorrection {
    float xx = 1, xy = 0, x = 0;
    float yx = 0, yy = 1, y = 0;
    bool isUsable = false;
    uint32_t code = 0;  ///< for the meter, if that is wanted
    uint32_t flags = 0;
};

/// What the search for a camera's motion tells those who draw.
struct StabilizationFrameRecord {
    static constexpr uint32_t kFrames = 7;

    std::array<FrameCorrection, kFrames> corrections{};  ///< of the newest frames that were searched
    bool isShaking = false;
    bool isJudged = false;  ///< whether it shakes was decided with this frame; the verdict holds for some
    float zoom = 1;
    uint32_t delay = 0;   ///< frames from newest to shown
    float topBorder = 0;  ///< pixels of the picture
    float leftBorder = 0;
    bool hasBorder = false;
    uint32_t lag = 0;  ///< frames that came after the newest one that was searched
    bool isValid = false;
};

}  // namespace mmd
