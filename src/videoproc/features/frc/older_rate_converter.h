#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "videoproc/features/frc/rate_converter.h"

namespace mmd {

/// The older converter. The weaker the user wants it, the closer its frames come to the newer picture.
class OlderRateConverter final : public RateConverter {
public:
    explicit OlderRateConverter(GpuDevice& device) : RateConverter(device, MotionEstimator::kPlain, false) {}
    static bool IsAvailable(const FeatureSettings& settings);

    Status Filter(const FilterRequest& request, VideoSurface*& shown) override;
    void Reset() override;
    uint32_t GetHistoryDepth(RateRatio ratio) const override;

private:
    /// Where frames lie between two pictures, by their phase.
    struct Shares {
        float first = 0.6667f;
        float third = 0.5f;
    };
    /// Shown to developers for some time after the phases went wrong.
    struct WrongPhase {
        uint32_t easy = 0;
        uint32_t hard = 0;
    };

    void UpdateStrength(const FilterRequest& request);
    void CheckPhase(const FilterRequest& request);
    Status EnsureResources(const VideoSurface& input);
    Status RunStep(const FilterRequest& request, uint32_t step, VideoSurface*& shown);

    Status AnalyseNewFrame(const FilterRequest& request);
    Status FindStillParts();
    Status FinishSearch();
    Status UpdateVectors();
    Status Interpolate(const FilterRequest& request, size_t older, float share);
    Status MergeMasks(const FilterRequest& request, size_t older, float share);
    void ReadFallback(const FeatureSettings& settings);
    void ShowStates(const FilterRequest& request, VideoSurface*& shown);
    Status DrawLabel(VideoSurface& output, std::string_view text, uint32_t line);
    void RestartVectorHistory();

    std::array<uint32_t, 2> size_{};
    uint32_t strength_ = 100;
    uint32_t fallbackStrength_ = 50;
    Shares shares_;
    uint32_t expectedPhase_ = 1;
    WrongPhase wrongPhase_;
    bool isFallback_ = false;

    SurfaceRing blurred_{4};
    SurfaceRing stillParts_{4};
    OwnedSurface merged_, corrected_, label_;
};

}  // namespace mmd
