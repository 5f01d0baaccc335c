#pragma once

#include <array>
#include <optional>

#include "videoproc/features/frc/motion_estimator.h"
#include "videoproc/features/frc/rate_converter.h"

namespace mmd {

/// Interpolates frames with the newer kernels, whose motion search is guided by the motion of most blocks.
class NewerRateConverter final : public RateConverter {
public:
    explicit NewerRateConverter(GpuDevice& device)
        : RateConverter(device, MotionEstimator::kWithModel, true) {}
    static bool IsAvailable(const FeatureSettings& settings);

    Status Filter(const FilterRequest& request, VideoSurface*& shown) override;
    void Reset() override;
    uint32_t GetHistoryDepth(RateRatio ratio) const override;

private:
    /// Developers may choose another quality than the best: blending without motion, or a faster search.
    enum class Quality : uint32_t { BlendOnly = 1, Fast = 2, Even = 3 };
    struct Options {
        Quality quality = Quality::Even;
        bool isEven = true;          ///< output frames are evenly spaced in time
        bool judgesBlocks = false;   ///< uses the mask of difficult blocks
        bool drawsMarks = false;     ///< marks blocks, for developers
        uint32_t strength = 50;      ///< 0 to 100: how complicated motion may be
        uint32_t analysisLevel = 1;  ///< of the estimator's pyramid, in which static parts are found
    };

    void UpdateSettings(const FeatureSettings& settings);
    Status EnsureResources(const VideoSurface& input);
    Status AnalyseNewFrame(const FrameHistory& history);
    Status FindStillParts();
    Status UpdateVectorFields();
    Status Interpolate(const FilterRequest& request, float share, size_t delay);
    void RestartVectorHistory();

    Options options_;
    std::array<uint32_t, 3> size_{};  ///< width and height of the video, and `Options::analysisLevel`

    SurfaceRing small_{4};                 ///< the last pictures, downscaled and blurred
    OwnedSurface stillParts_, difficult_;  ///< masks of static parts and of difficult blocks

    bool isPending_ = false;  ///< only one direction of the newest pictures' motion was searched
    bool isLate_ = false;  ///< output is one more frame late: each shows what the one before would have shown
    std::optional<float> lastShare_;  ///< the last frame's position between its two pictures
};

}  // namespace mmd
