#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "videoproc/features/enhance/contrast/contrast_curve.h"
#include "videoproc/features/enhance/luma_pyramid.h"

namespace mmd {

class FeatureSettings;

struct HistogramContrastSettings {
    bool adjustsContrast = false;
    float gamma = 1;              ///< the power that luma or RGB is raised to
    bool usesHistogram = true;    ///< makes the curve from the histogram, else from black, white and mean
    bool keepsHue = false;        ///< the curve changes red, green and blue, else only luma
    bool hasFullRange = false;    ///< the picture's YUV has full range
    bool hasDither = true;        ///< hides the steps of the curve
    ContrastTuning tuning{32};    ///< for histograms of 32 bins, which the shaders count
    bool showsCurve = false;      ///< draws the contrast curve, for developers
    bool showsHistogram = false;  ///< draws the histogram, for developers
};
/// Reads the settings. `gamma` is the power for the display, or 1 if that is applied elsewhere.
HistogramContrastSettings ReadHistogramContrastSettings(const FeatureSettings& features, bool adjustsContrast,
                                                        float gamma = 1);

/// Draws chroma multiplied by `gain` / 2048.
Status DrawWithChromaGain(const HwSurface& target, const HwSurface& source, const SurfaceRect& area,
                          float gain);

/// Adjusts contrast and gamma by drawing, on GPUs without the compute shaders of `DynamicContrast`.
/// `LumaPyramid` measures each picture, and the CPU makes the curve for the next one.
class HistogramContrast {
public:
    explicit HistogramContrast(GpuDevice& device);
    /// Leaves the curve to the device's next video processor, as some players make a new one for each seek.
    ~HistogramContrast();
    HistogramContrast(const HistogramContrast&) = delete;
    HistogramContrast& operator=(const HistogramContrast&) = delete;

    /// Writes the area of `source` into `target`. Both are NV12. `isRepeated`: `source` is the last picture
    /// again. `shown`: the part of the picture that is measured; empty for the whole area.
    Status Process(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                   const HistogramContrastSettings& settings, bool isRepeated = false,
                   const std::optional<SurfaceRect>& shown = {});
    void Restart() {
        ExpireCurve();
        pictures_ = 0;
    }
    /// Tells that the player has sought: the next picture gets its contrast by its own measurement.
    void Jump() { hasJumped_ = true; }

private:
    /// Makes the next picture that is measured start a new curve.
    void ExpireCurve() {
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
    CoarseHistogram histogram_{};     ///< that the curve was made from
    std::array<uint32_t, 2> size_{};  ///< of the pictures that the curve was made for; 0 without a curve
    OwnedSurface table_, dither_;     ///< the curve for 8-bit luma, and the noise against its steps
    uint32_t pictures_ = 0;           ///< of the stream so far
    bool isNoisy_ = false;            ///< `dither_` holds noise, else zeros
    bool hasMeasuredLast_ = false;    ///< the last picture was measured for the curve
    bool hasJumped_ = false;          ///< `Jump` was called since the last picture
};

}  // namespace mmd
