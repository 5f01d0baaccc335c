#pragma once

#include <optional>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

class FeatureSettings;

/// Returns the weight of a new picture against the last ones, 0 to 1; empty while the feature is off.
std::optional<float> ReadTemporalBlend(const FeatureSettings& settings);

/// Blends each picture of an output with the last ones, for displays that respond slowly: LCD overdrive.
class TemporalBlend {
public:
    explicit TemporalBlend(GpuDevice& device) : device_(device) {}

    /// Blends the picture in place. The first one stays as it is.
    Status Blend(VideoSurface& picture, float weight);
    /// Forgets the last pictures, so that they don't show through after a pause.
    void Restart() { isValid_ = false; }

private:
    GpuDevice& device_;
    OwnedSurface history_;  ///< the last picture, blended
    bool isValid_ = false;
};

}  // namespace mmd
