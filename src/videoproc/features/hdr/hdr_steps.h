#pragma once

#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/enhance/scene_change_detector.h"
#include "videoproc/features/hdr/hdr_metadata.h"

// What the combined filter does at once, in two steps: for developers who want to see what lies between.

namespace mmd {

struct HdrConversion;

/// Newer GPUs only have the filter.
bool HasHdrSteps(GpuDevice& device);

/// Makes light of a picture with two planes.
class HdrToRgbF16Converter {
public:
    explicit HdrToRgbF16Converter(GpuDevice& device) : device_(device) {}

    /// A `factor` of 1 leaves 10,000 nits at 1, 125 brings 80 there. `mapsTones`: from the range of the film
    /// to that of the display, by `curve` if there is one.
    Status Run(const HdrConversion& conversion, float factor = 1, bool mapsTones = false,
               const VideoSurface* curve = nullptr);

private:
    GpuDevice& device_;
    float ratio_ = 0;
    std::vector<float> weights_;  ///< for that ratio
    OwnedSurface deep_;
};

/// Brings light to a display, and finds the curve that suits a picture.
class HdrDynamicToneMapper {
public:
    explicit HdrDynamicToneMapper(GpuDevice& device) : device_(device), detector_(device) {}

    /// The curve stays until the next one is made.
    Status BuildAdaptiveCurve(VideoSurface& source, const HdrMetadata& display, const VideoSurface*& curve);
    /// From half floats that a converter made; the scaling is rough.
    Status RunToneMapping(const HdrConversion& light);

private:
    Status ShowCurve(VideoSurface& picture);

    GpuDevice& device_;
    SceneChangeDetector detector_;
    OwnedSurface statistics_;
    OwnedSurface curve_;
};

}  // namespace mmd
