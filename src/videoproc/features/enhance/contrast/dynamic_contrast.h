#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "gpu/surface_rect.h"
#include "videoproc/features/enhance/contrast/contrast_table.h"

namespace mmd {

struct DynamicContrastSettings {
    bool isOn = false;
    ContrastTableSettings table{};
    std::optional<float> chromaGain{};  ///< the factor for chroma; empty: the one that suits the table
    bool followsLuma = false;           ///< dark and bright pixels keep their chroma, by `lumaLimits`
    std::array<float, 8> lumaLimits{5.5f, 1.05f, 2,  // what these three and the last one mean isn't known
                                    64,   226,  // from the one to the other, chroma gets its whole factor
                                    35,   45,   // widths in which that fades to 1, below and above
                                    300};
    bool showsCurve = false;  ///< draws the contrast curve, for developers
};
DynamicContrastSettings ReadDynamicContrastSettings(const FeatureSettings& features, bool usesKernels);

/// Adjusts the contrast of pictures with compute shaders: counts the luma of each, and changes it by a table
/// from the histogram of the picture before, so that nothing has to wait for the counts.
class DynamicContrast {
public:
    explicit DynamicContrast(GpuDevice& device) : device_(device), table_(device) {}

    /// Writes the area of `source` into `target`. Both are NV12. `isRepeated`: `source` is the last picture
    /// again. `shown`: the part of the picture that is counted; empty for the whole area.
    Status Process(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                   const DynamicContrastSettings& settings, bool isRepeated = false,
                   const std::optional<SurfaceRect>& shown = {});
    void Restart() { width_ = height_ = 0; }
    /// Tells that the player has sought: the next picture gets its contrast by its own histogram.
    void Jump() { hasJumped_ = true; }

private:
    Status StartFor(const VideoSurface& source);
    Status ChangeChroma(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                        const DynamicContrastSettings& settings) const;

    GpuDevice& device_;
    ContrastTable table_;
    std::optional<ContrastTableSettings> tableSettings_;  ///< that the table was made with
    std::array<OwnedSurface, 2> counts_;                  ///< histograms of the last two pictures, by turns
    std::array<uint32_t, 2> pixels_{};                    ///< how many pixels each of them has
    uint32_t present_ = 0;                                ///< index of the histogram for the next picture
    bool hasJumped_ = false;                              ///< `Jump` was called since the last picture
    uint32_t width_ = 0, height_ = 0;  ///< of the stream's pictures; 0 before the first one
};

}  // namespace mmd
