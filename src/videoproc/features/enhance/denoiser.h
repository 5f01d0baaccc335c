#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "videoproc/features/enhance/fields/field_window.h"
#include "videoproc/features/enhance/noise_estimator.h"

namespace mmd {

class FeatureSettings;

struct DenoiseSettings {
    bool isOn = false;
    bool measures = false;  ///< the noise of the stream decides, not the level
    float level = 0;        ///< 0 to 1
};
DenoiseSettings ReadDenoiseSettings(const FeatureSettings& settings, const GpuDevice& device);

/// From how many steps of 255 on new values count whole, for a level as above in a field or frame of so many
/// pixels.
float FindDenoiseThreshold(float level, uint64_t pixels);

/// One plane of the pictures that the filter reads and writes. Without a target only the history changes.
struct DenoisePlanes {
    const HwSurface& history;
    const HwSurface& current;
    const HwSurface& last;
    const HwSurface* target = nullptr;
};
/// Draws the filter. New values count whole from `threshold` steps of 255 on.
Status DrawDenoised(GpuDevice& device, const DenoisePlanes& planes, float threshold);

/// Averages what stands still over time: each picture of a stream with those before. One object for a stream.
class Denoiser {
public:
    explicit Denoiser(GpuDevice& device) : device_(device), noise_(device) {}

    /// Before fields become frames: takes the field that comes next. Once it has followed the stream for some
    /// fields, those around the present one are replaced by denoised ones.
    Status DenoiseFields(FieldWindow& window, const DenoiseSettings& settings);
    /// The denoised frame, which the next but one changes; null as long as there is nothing to compare with.
    /// `isRepeated`: it is the same frame as the last time, for another target.
    VideoSurface* DenoiseFrame(VideoSurface& frame, const DenoiseSettings& settings, bool isRepeated = false);
    /// The same into a part of a target. `NotSupported` if there is nothing to compare with.
    Status DenoiseFrame(VideoSurface& target, const SurfaceRect& to, VideoSurface& frame,
                        const SurfaceRect& from, const DenoiseSettings& settings);

    /// How noisy the stream was found, 0 to 1.
    float NoiseLevel() const { return noise_.Level().value_or(0); }
    /// What follows is another stream.
    void Restart();

private:
    /// Takes a field that follows those that are kept.
    Status AddField(SurfaceView& field, const DenoiseSettings& settings);
    /// Puts the denoised fields in the place of those that they were made of, once there are enough.
    void ReplaceFields(FieldWindow& window) const;
    /// Whether the frame before is there to compare with. If not, this one is kept for the next.
    bool HasHistory(VideoSurface& frame, const DenoiseSettings& settings, bool isRepeated = false);
    /// Filters it against the one before, also into a target if there is one.
    Status FilterFrame(VideoSurface& frame, const DenoiseSettings& settings, SurfaceView* target = nullptr);
    float LevelFor(const DenoiseSettings& settings) const;

    GpuDevice& device_;
    NoiseEstimator noise_;

    std::array<OwnedSurface, 3> fields_;  ///< denoised; the oldest first
    std::optional<KnownField> next_;      ///< the field that is to come now
    uint32_t fieldCount_ = 0;             ///< 0: those that are kept are of no use

    std::array<OwnedSurface, 2> frames_;  ///< denoised; the newest first
    uint32_t frameCount_ = 0;             ///< of those that are of use
};

}  // namespace mmd
