#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "videoproc/common/readback.h"
#include "videoproc/features/enhance/holistic/edge_noise_filter.h"
#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

/// Finds out by its spectrum whether a video was upscaled: then it has hardly any high frequencies.
class LowDetailDetector {
public:
    /// The power at 256 frequencies, as `FindMeanPower` writes it.
    using Spectrum = std::array<float, 256>;

    void AddSpectrum(const Spectrum& spectrum, uint32_t width, bool isFullHd);
    /// Whether the last pictures were upscaled.
    bool HasLowDetail() const { return hasLowDetail_; }

    /// The power above the frequency `cutoff` in relation to that below.
    static float HighFrequencyRatio(const Spectrum& spectrum, size_t cutoff);

private:
    float SpectrumDip(const Spectrum& spectrum, uint32_t width);

    static constexpr size_t kHistory = 15;

    std::array<float, kHistory> ratios_{}, dips_{};  ///< of the last pictures, from the two functions above
    uint32_t pictures_ = 0;                          ///< so far
    uint32_t start_ = 0;                             ///< number of the picture that began the scene
    float lastDip_ = 0;                              ///< `SpectrumDip` is smoothed by it
    bool hasLowDetail_ = false;
};

struct EdgeNoiseSettings {
    bool removesNoise = false;
    /// Looks for upscaled pictures, which are filtered in any case, at full strength.
    bool findsLowDetail = false;
    float strength = 0;  ///< 0 to 1
    uint32_t mode = 0;   ///< for the shader; 0 unless a developer's tool sets it
    // Upscaled pictures in full HD are filtered in this size.
    uint32_t smallWidth = 720;
    uint32_t smallHeight = 480;
    float gamma = 2.2f;  ///< by which dark pixels of such pictures change less than bright ones
    std::optional<bool> hasLowDetail{};  ///< replaces what the detector finds
    bool showsLowDetail = false;         ///< marks upscaled pictures by a square, for developers

    bool operator==(const EdgeNoiseSettings&) const = default;
};

/// Removes mosquito noise from luma. If full HD was upscaled after its compression, its noise is too large
/// for the filter. Such pictures are filtered in a smaller size, and the change is upscaled and added.
class EdgeNoiseRemover final : public EnhancementStage {
public:
    explicit EdgeNoiseRemover(GpuDevice& device) : device_(device), spectrum_(device), filter_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Analyze(VideoSurface& picture, const SurfaceRect& area) override {
        return Estimate(picture, area, wanted_, isRepeated_);
    }
    Status Run(const EnhancementStep& step) override { return Apply(step.to, step.from, step.area); }
    EnhancedPlanes Writes() const override { return filters_ ? EnhancedPlanes::Luma : EnhancedPlanes::None; }
    void Restart() override;

    /// Finds the noise in the picture that `Apply` gets next. `isRepeated`: it is the last picture again.
    Status Estimate(VideoSurface& source, const SurfaceRect& area, const EdgeNoiseSettings& settings,
                    bool isRepeated = false);
    Status Apply(VideoSurface& target, VideoSurface& source, const SurfaceRect& area);

    /// Whether the picture counts as upscaled.
    bool HasLowDetail() const { return settings_.hasLowDetail.value_or(detector_.HasLowDetail()); }

private:
    void ForgetSpectrum();
    Status FollowSpectrum(VideoSurface& source, const SurfaceRect& area);
    Status ApplyToSmall(VideoSurface& target, VideoSurface& source, const SurfaceRect& area);

    GpuDevice& device_;
    Readback<LowDetailDetector::Spectrum> spectrum_;  ///< from `FindMeanPower`
    LowDetailDetector detector_;
    EdgeNoiseSettings wanted_, settings_;  ///< for the next picture, and those of the last one
    bool isRepeated_ = false;              ///< the next picture is the last one again
    EdgeNoiseFilter filter_;
    OwnedSurface samples_, spectra_, factors_;  ///< for the passes that make the spectrum
    /// The smaller picture, the same filtered, the difference of both, and that upscaled.
    OwnedSurface small_, smallResult_, change_, largeChange_;
    uint32_t width_ = 0, height_ = 0;  ///< of the pictures
    bool filters_ = false;             ///< the last picture is filtered
    bool worksSmall_ = false;          ///< it is filtered in a smaller size
};

}  // namespace mmd
