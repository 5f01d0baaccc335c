#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/enhance/contrast/contrast_table.h"

namespace mmd {

struct DynamicContrastSettings {
    bool isOn = false;
    ContrastTableSettings table{};
    std::optional<float> chromaGain{};  ///< in place of the one that suits the table
    /// Colours of dark and bright pixels stay as they are.
    bool followsLuma = false;
    /// As the shader wants them: the fourth and fifth are a dark and a bright luma, the next two tell how far
    /// the gain fades there. Nobody knows the others.
    std::array<float, 8> lumaLimits{5.5f, 1.05f, 2, 64, 226, 35, 45, 300};
    bool showsCurve = false;
};
DynamicContrastSettings ReadDynamicContrastSettings(const FeatureSettings& features, bool usesKernels);

/// Spreads the lumas of pictures over the whole range, by the histogram of the picture before.
class DynamicContrast {
public:
    explicit DynamicContrast(GpuDevice& device) : device_(device), table_(device) {}

    /// Both surfaces are NV12. The area is the same in both. `isRepeated`: the source is the last one again.
    /// Only the lumas of `shown` count, if there is such a part.
    Status Process(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                   const DynamicContrastSettings& settings, bool isRepeated = false,
                   const std::optional<SurfaceRect>& shown = {});
    /// A new stream begins.
    void Restart() { width_ = height_ = 0; }
    /// The next picture doesn't follow the last one, and gets its contrast by its own histogram.
    void Jump() { hasJumped_ = true; }

private:
    Status StartFor(const VideoSurface& source);
    Status ChangeChroma(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                        const DynamicContrastSettings& settings) const;

    GpuDevice& device_;
    ContrastTable table_;
    std::optional<ContrastTableSettings> tableSettings_;  ///< of the last picture
    std::array<OwnedSurface, 2> counts_;                  ///< of this picture and the one before
    std::array<uint32_t, 2> pixels_{};                    ///< that were counted
    uint32_t present_ = 0;
    bool hasJumped_ = false;
    uint32_t width_ = 0;
    uint32_t height_ = 0;
};

}  // namespace mmd
