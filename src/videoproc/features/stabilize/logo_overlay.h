#pragma once

#include <array>
#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"

namespace mmd {

class Settings;

/// Returns where a logo of this size goes on a picture: into the corner that the settings choose.
SurfaceRect PlaceLogo(const Settings& settings, const std::array<uint32_t, 2>& picture,
                      const std::array<uint32_t, 2>& logo);

/// Decides when the logo shows: for seconds once a video shakes, again only after it was stable for a while.
class LogoClock {
public:
    /// Returns the logo's alpha, 0 to 1. `now` counts milliseconds.
    float Show(const Settings& settings, bool isShaking, uint64_t now);

private:
    enum class State : uint8_t { Idle, Resting, Showing };  ///< `Resting`: shown before, until shaking ends

    State state_{};
    uint64_t start_ = 0;  ///< of the state
};

/// Draws a logo into a corner, which tells the viewer that the video is stabilised.
class LogoOverlay {
public:
    explicit LogoOverlay(GpuDevice& device) : device_(device) {}

    Status Draw(VideoSurface& target, bool isShaking);

private:
    bool Load();

    GpuDevice& device_;
    std::array<OwnedSurface, 4> logos_;  ///< for pictures of rising height
    bool isLoaded_ = false;
    bool isMissing_ = false;  ///< there is no file, so it isn't looked for again
    LogoClock clock_;
};

}  // namespace mmd
