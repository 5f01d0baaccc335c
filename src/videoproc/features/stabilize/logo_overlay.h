#pragma once

#include <array>
#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

class Settings;

/// Where a sign of this size goes on a picture.
SurfaceRect PlaceLogo(const Settings& settings, const std::array<uint32_t, 2>& picture,
                      const std::array<uint32_t, 2>& logo);

/// When the sign shows: for some seconds after the film began to shake, and then not for minutes.
class LogoClock {
public:
    /// How much of the sign is seen now; 0 for none. Times are milliseconds.
    float Show(const Settings& settings, bool isShaking, uint64_t now);

private:
    enum class State : uint8_t { Idle, Resting, Showing };

    State state_{};
    uint64_t start_ = 0;
};

/// Tells the viewer with a sign in a corner that his film is steadied.
class LogoOverlay {
public:
    explicit LogoOverlay(GpuDevice& device) : device_(device) {}

    Status Draw(VideoSurface& target, bool isShaking);

private:
    bool Load();

    GpuDevice& device_;
    std::array<OwnedSurface, 4> logos_;
    bool isLoaded_ = false;
    bool isMissing_ = false;
    LogoClock clock_;
};

}  // namespace mmd
