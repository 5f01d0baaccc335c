#pragma once

#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/enhance/scene_change_detector.h"
#include "videoproc/features/hdr/hdr_metadata.h"

// Does the work of `HdrCombinedFilter` in two steps with linear light between, if developers choose that.

namespace mmd {

struct HdrConversion;

/// Whether the GPU has the kernels for both steps. Newer GPUs don't.
bool HasHdrSteps(GpuDevice& device);

/// The first step: scales an NV12 or P010 picture, and converts it to linear light.
class HdrToRgbF16Converter {
public:
    explicit HdrToRgbF16Converter(GpuDevice& device) : device_(device) {}

    /// Converts the picture. `factor` multiplies the light, which has 10,000 nits at 1. Tones are mapped by
    /// `curve`, or without one, if `mapsTones`, from the range of the stream to that of the display.
    Status Run(const HdrConversion& conversion, float factor = 1, bool mapsTones = false,
               const VideoSurface* curve = nullptr);

private:
    GpuDevice& device_;
    float ratio_ = 0;             ///< that `weights_` were made for
    std::vector<float> weights_;  ///< of the scaling filter
    OwnedSurface deep_;           ///< the copy that `Deepen` makes
};

/// The second step: maps linear light to the display. It can also make a tone curve for the first one.
class HdrDynamicToneMapper {
public:
    explicit HdrDynamicToneMapper(GpuDevice& device) : device_(device), detector_(device) {}

    /// Makes the tone curve for a picture. `curve` gets it, and is valid until the next call.
    Status BuildAdaptiveCurve(VideoSurface& source, const HdrMetadata& display, const VideoSurface*& curve);
    /// Maps linear light to the display, and encodes it for the target. Scales by the nearest pixel.
    Status RunToneMapping(const HdrConversion& light);

private:
    Status ShowCurve(VideoSurface& picture);

    GpuDevice& device_;
    SceneChangeDetector detector_;  ///< counts the histograms
    /// Begins with the darkest and the brightest luma, without the outermost hundredths of all pixels.
    OwnedSurface statistics_;
    OwnedSurface curve_;
};

}  // namespace mmd
