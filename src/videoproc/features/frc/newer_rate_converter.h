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
        : RateConverter(device, MotionEstimator::kGlobalMotion, /*comparesByKernels=*/true) {}
    static bool IsAvailable(const FeatureSettings& settings);

    Status Filter(const FilterRequest& request, VideoSurface*& shown) override;
    void Reset() override;
    uint32_t GetHistoryDepth(RateRatio ratio) const override;

private:
    /// Developers may choose less than the best: to blend pictures without motion, or a faster search.
    enum class Quality : uint32_t { BlendOnly = 1, Fast = 2, Best = 3 };
    struct Options {
        Quality quality = Quality::Best;
        bool isEvenlySpaced = true;         ///< output frames show motion at even distances in time
        bool findsDifficultBlocks = false;  ///< treats blocks differently that motion doesn't explain
        bool drawsMarks = false;            ///< marks blocks, for developers
        uint32_t fallbackStrength = 50;     ///< as in `VectorCorrection`, from the user's strength
        uint32_t analysisLevel = 1;         ///< of the estimator's pyramid, in which static parts are found
    };

    void UpdateSettings(const FeatureSettings& settings);
    Status EnsureResources(const VideoSurface& input);
    Status AnalyseNewFrame(const FrameHistory& history);
    Status FindStillParts();
    Status UpdateVectorFields();
    Status Interpolate(const FilterRequest& request, float share, size_t picturesSinceDue);
    void RestartVectorHistory();

    Options options_;
    std::array<uint32_t, 3> size_{};  ///< width and height of the video, and `Options::analysisLevel`

    SurfaceRing blurred_{4};  ///< the last pictures, downscaled and blurred, to find static parts
    OwnedSurface stillParts_, difficult_;  ///< masks: static parts, and blocks that motion doesn't explain

    bool isPending_ = false;  ///< the newest picture's motion was only searched in one direction yet
    bool isDelayed_ = false;  ///< each call shows the frame that was due at the call before (see `Filter`)
    std::optional<float> lastDueShare_;  ///< position between two pictures of the frame due at the last call
};

}  // namespace mmd
