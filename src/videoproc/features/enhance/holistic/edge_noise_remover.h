#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/common/readback.h"
#include "videoproc/features/enhance/holistic/edge_noise_filter.h"
#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

/// Tells by the spectrum of their lines whether pictures were scaled up from small ones.
class LowDetailDetector {
public:
    using Spectrum = std::array<float, 256>;

    void AddSpectrum(const Spectrum& spectrum, uint32_t width, bool isFullHd);
    bool HasLowDetail() const { return hasLowDetail_; }

    /// How much of the picture lies above a frequency.
    static float HighFrequencyRatio(const Spectrum& spectrum, size_t cutoff);

private:
    /// Small when the spectrum falls off steeply in its middle.
    float SpectrumDip(const Spectrum& spectrum, uint32_t width);

    static constexpr size_t kHistory = 15;

    std::array<float, kHistory> ratios_{}, dips_{};
    uint32_t pictures_ = 0;
    uint32_t start_ = 0;  ///< of the scene
    float lastDip_ = 0;
    bool hasLowDetail_ = false;
};

struct EdgeNoiseSettings {
    bool removesNoise = false;
    bool findsLowDetail = false;  ///< pictures that were scaled up get more of it
    float strength = 0;
    uint32_t mode = 0;  ///< of the filter
    // Pictures in full HD that were scaled up are cleaned in this size. What changes there then goes to the
    // large picture, dark pixels less than bright ones.
    uint32_t smallWidth = 720;
    uint32_t smallHeight = 480;
    float gamma = 2.2f;
    std::optional<bool> hasLowDetail{};  ///< in place of what is found
    bool showsLowDetail = false;         ///< by a mark in the picture

    bool operator==(const EdgeNoiseSettings&) const = default;
};

/// Removes the noise around edges, also from pictures that were scaled up after their compression.
class EdgeNoiseRemover final : public EnhancementStage {
public:
    explicit EdgeNoiseRemover(GpuDevice& device) : device_(device), spectrum_(device), filter_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Analyze(VideoSurface& picture, const SurfaceRect& area) override {
        return Estimate(picture, area, wanted_, isRepeated_);
    }
    Status Run(const EnhancementStep& step) override { return Apply(step.to, step.from, step.area); }
    EnhancedPlanes Writes() const override {
        return filters_ ? EnhancedPlanes::Luma : EnhancedPlanes::None;
    }
    void Restart() override;

    /// `isRepeated`: the source is the last one again.
    Status Estimate(VideoSurface& source, const SurfaceRect& area, const EdgeNoiseSettings& settings,
                    bool isRepeated = false);
    Status Apply(VideoSurface& target, VideoSurface& source, const SurfaceRect& area);

    bool HasLowDetail() const { return settings_.hasLowDetail.value_or(detector_.HasLowDetail()); }

private:
    void ForgetSpectrum();
    Status FollowSpectrum(VideoSurface& source, const SurfaceRect& area);
    Status ApplyToSmall(VideoSurface& target, VideoSurface& source, const SurfaceRect& area);

    GpuDevice& device_;
    Readback<LowDetailDetector::Spectrum> spectrum_;
    LowDetailDetector detector_;
    EdgeNoiseSettings wanted_, settings_;  ///< the last ones are those of the last picture
    bool isRepeated_ = false;
    EdgeNoiseFilter filter_;
    OwnedSurface samples_, spectra_, factors_;
    OwnedSurface small_, smallResult_, change_, largeChange_;  ///< of pictures that were scaled up
    uint32_t width_ = 0;
    uint32_t height_ = 0;
    bool filters_ = false;
    bool worksSmall_ = false;
};

}  // namespace mmd
