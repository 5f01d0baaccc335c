#pragma once

#include <array>
#include <optional>

#include "videoproc/features/frc/motion_estimator.h"
#include "videoproc/features/frc/rate_converter.h"

namespace mmd {

/// The newer converter. Its vectors follow what most of a picture does.
class NewerRateConverter final : public RateConverter {
public:
    explicit NewerRateConverter(GpuDevice& device)
        : RateConverter(device, MotionEstimator::kWithModel, true) {}
    static bool IsAvailable(const FeatureSettings& settings);

    Status Filter(const FilterRequest& request, VideoSurface*& shown) override;
    void Reset() override;
    uint32_t GetHistoryDepth(RateRatio ratio) const override;

private:
    /// What developers may choose: mixing only, faster, or evenly spaced frames.
    enum class Quality : uint32_t { BlendOnly = 1, Fast = 2, Even = 3 };
    struct Options {
        Quality quality = Quality::Even;
        bool isEven = true;         ///< frames are equally far from each other
        bool judgesBlocks = false;  ///< some apart from others
        bool drawsMarks = false;
        uint32_t strength = 50;
        uint32_t analysisLevel = 1;  ///< of the pyramid
    };

    void UpdateSettings(const FeatureSettings& settings);
    Status EnsureResources(const VideoSurface& input);
    Status AnalyseNewFrame(const FrameHistory& history);
    Status FindStillParts();
    Status UpdateVectorFields();
    Status Interpolate(const FilterRequest& request, float share, size_t delay);
    void RestartVectorHistory();

    Options options_;
    std::array<uint32_t, 3> size_{};  ///< of the film, and the level that is analysed

    SurfaceRing small_{4};  ///< blurred pictures
    OwnedSurface stillParts_, difficult_;

    bool isPending_ = false;          ///< the search ahead is still to come
    bool isLate_ = false;             ///< each frame shows what the one before would have shown
    std::optional<float> lastShare_;  ///< of the frame before
};

}  // namespace mmd
