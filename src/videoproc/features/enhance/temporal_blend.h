#pragma once

#include <optional>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

class FeatureSettings;

/// How much of a new picture shows, 0 to 1; empty while the feature is off.
std::optional<float> ReadTemporalBlend(const FeatureSettings& settings);

/// Lets the last pictures of an output shine through the next one, for displays that are slow.
class TemporalBlend {
public:
    explicit TemporalBlend(GpuDevice& device) : device_(device) {}

    /// Blends the picture where it lies. The first one only is remembered.
    Status Blend(VideoSurface& picture, float weight);
    /// Forgets the last picture, when too much time has passed since.
    void Restart() { isValid_ = false; }

private:
    GpuDevice& device_;
    OwnedSurface history_;
    bool isValid_ = false;
};

}  // namespace mmd
