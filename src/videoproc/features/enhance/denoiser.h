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
    bool measures = false;  ///< the measured noise of the stream replaces `level`
    float level = 0;        ///< strength, 0 to 1
};
DenoiseSettings ReadDenoiseSettings(const FeatureSettings& settings, const GpuDevice& device);

/// Returns the filter's threshold, in 8-bit steps, for a field or frame with this many pixels. Pixels whose
/// surroundings have changed by more since the last picture aren't denoised, as something moves there.
float FindDenoiseThreshold(float level, uint64_t pixels);

/// One plane of the pictures that the filter reads and writes.
struct DenoisePlanes {
    const HwSurface& history;  ///< gets the denoised plane, for the next picture
    const HwSurface& current;
    const HwSurface& last;              ///< the history of the picture before
    const HwSurface* target = nullptr;  ///< gets the denoised plane, too; may be null
};
/// Denoises a plane by a drawn pass. `threshold` is as `FindDenoiseThreshold` returns it.
Status DrawDenoised(GpuDevice& device, const DenoisePlanes& planes, float threshold);

/// Denoises the pictures of one stream: averages each with those before, where the picture is static. It
/// takes either fields, before these are deinterlaced, or frames.
class Denoiser {
public:
    explicit Denoiser(GpuDevice& device) : device_(device), noise_(device) {}

    /// Denoises the field after the present one of `window`. Once four fields in a row have come, replaces
    /// the present field and its two neighbours in `window` by denoised ones.
    Status DenoiseFields(FieldWindow& window, const DenoiseSettings& settings);
    /// Returns the denoised frame, which stays until the next call but one; null if denoising is off, or
    /// there is no frame before it. `isRepeated`: it is the last frame again, for another target.
    VideoSurface* DenoiseFrame(VideoSurface& frame, const DenoiseSettings& settings, bool isRepeated = false);
    /// Denoises the frame into a part of `target`. `NotSupported` where the above returns null.
    Status DenoiseFrame(VideoSurface& target, const SurfaceRect& to, VideoSurface& frame,
                        const SurfaceRect& from, const DenoiseSettings& settings);

    /// The measured noise of the stream, 0 to 1; 0 if it isn't measured.
    float NoiseLevel() const { return noise_.Level().value_or(0); }
    void Restart();  ///< begins another stream

private:
    Status AddField(SurfaceView& field, const DenoiseSettings& settings);
    void ReplaceFields(FieldWindow& window) const;
    bool PrepareHistory(VideoSurface& frame, const DenoiseSettings& settings, bool isRepeated = false);
    Status FilterFrame(VideoSurface& frame, const DenoiseSettings& settings, SurfaceView* target = nullptr);
    float LevelFor(const DenoiseSettings& settings) const;

    GpuDevice& device_;
    NoiseEstimator noise_;

    std::array<OwnedSurface, 3> fields_;  ///< the last denoised fields, the oldest first
    std::optional<KnownField> next_;      ///< the field that the next call should show
    uint32_t fieldCount_ = 0;             ///< fields in a row so far, up to 4; 0: `fields_` are of no use

    std::array<OwnedSurface, 2> frames_;  ///< the last denoised frames, the newest first
    uint32_t frameCount_ = 0;             ///< how many of them are valid
};

}  // namespace mmd
