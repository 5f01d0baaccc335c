#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/enhance/contrast/contrast_curve.h"
#include "videoproc/features/enhance/luma_pyramid.h"

namespace mmd {

class FeatureSettings;

struct HistogramContrastSettings {
    bool adjustsContrast = false;
    float gamma = 1;  ///< an exponent
    /// What the curve follows: the histogram, or else black, white and mean.
    bool usesHistogram = true;
    /// The curve changes red, green and blue, else luma alone.
    bool keepsHue = false;
    bool hasFullRange = false;  ///< the picture's YUV begins with 0 and ends with 255
    bool hasDither = true;
    ContrastTuning tuning{32};
    bool showsCurve = false;
    bool showsHistogram = false;  ///< that the curve was made for
};
/// `gamma` is that of the display, if the picture needs it here.
HistogramContrastSettings ReadHistogramContrastSettings(const FeatureSettings& features, bool adjustsContrast,
                                                        float gamma = 1);

/// Draws chroma stronger or weaker: a gain of 2048 keeps it, twice as much doubles it.
Status DrawWithChromaGain(const HwSurface& target, const HwSurface& source, const SurfaceRect& area,
                          float gain);

/// Contrast and gamma for GPUs that draw. It follows the picture before.
class HistogramContrast {
public:
    explicit HistogramContrast(GpuDevice& device);
    /// Players may make another video processor wherever the user seeks. It goes on with the last one's
    /// curve.
    ~HistogramContrast();
    HistogramContrast(const HistogramContrast&) = delete;
    HistogramContrast& operator=(const HistogramContrast&) = delete;

    /// Both surfaces are NV12. The area is the same in both. `isRepeated`: the source is the last one again.
    /// Only the lumas of `shown` count, if there is such a part.
    Status Process(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                   const HistogramContrastSettings& settings, bool isRepeated = false,
                   const std::optional<SurfaceRect>& shown = {});
    /// A new stream begins.
    void Restart() {
        ForgetCurve();
        pictures_ = 0;
    }
    /// The next picture doesn't follow the last one, and gets its contrast by itself.
    void Jump() { hasJumped_ = true; }

private:
    void ForgetCurve() {
        pyramid_.Restart();
        size_ = {};
    }
    Status UpdateCurve(const HwSurface& luma, const SurfaceRect& area,
                       const HistogramContrastSettings& settings);
    Status WriteTable(const HistogramContrastSettings& settings);
    Status WriteDither(bool isOn);
    Status Draw(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                const HistogramContrastSettings& settings) const;

    GpuDevice& device_;
    LumaPyramid pyramid_;
    ContrastCurve curve_{32};
    CoarseHistogram histogram_{};
    std::array<uint32_t, 2> size_{};  ///< of the pictures that the curve was made for
    OwnedSurface table_, dither_;
    uint32_t pictures_ = 0;     ///< of the stream
    bool isNoisy_ = false;      ///< what `dither_` holds
    bool hasFollowed_ = false;  ///< the last picture
    bool hasJumped_ = false;
};

}  // namespace mmd
