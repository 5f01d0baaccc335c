#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "videoproc/features/frc/rate_converter.h"

namespace mmd {

/// Interpolates with the older kernels. At lower strengths, frames lie closer to the newer picture. The work
/// is spread over the phases, the output frames of a cadence: five for two pictures, or two for one.
class OlderRateConverter final : public RateConverter {
public:
    explicit OlderRateConverter(GpuDevice& device)
        : RateConverter(device, MotionEstimator::kPlain, /*comparesByKernels=*/false) {}
    static bool IsAvailable(const FeatureSettings& settings);

    Status Filter(const FilterRequest& request, VideoSurface*& shown) override;
    void Reset() override;
    uint32_t GetHistoryDepth(RateRatio ratio) const override;

private:
    /// Where the frames of steps 1 and 3 in `RunStep` lie: 0 is the older of two pictures, 1 the newer.
    struct Shares {
        float atStep1 = 0.6667f;
        float atStep3 = 0.5f;
    };
    /// For how many more frames a debug text shows that a phase wasn't the expected one. `easy`: any such
    /// phase; `hard`: only one after which the search had to begin anew.
    struct WrongPhase {
        uint32_t easy = 0, hard = 0;
    };

    void UpdateStrength(const FilterRequest& request);
    void CheckPhase(const FilterRequest& request);
    Status EnsureResources(const VideoSurface& input);
    Status RunStep(const FilterRequest& request, uint32_t step, VideoSurface*& shown);

    Status AnalyseNewFrame(const FilterRequest& request);
    Status FindStillParts();
    Status FinishSearch();
    Status Interpolate(const FilterRequest& request, size_t older, float share);
    Status MergeMasks(const FilterRequest& request, size_t older, float share);
    void ReadFallback(const FeatureSettings& settings);
    void ShowStates(const FilterRequest& request, VideoSurface*& shown);
    Status DrawLabel(VideoSurface& output, std::string_view text, uint32_t line);
    void RestartVectorHistory();

    std::array<uint32_t, 2> size_{};  ///< of the video
    uint32_t smoothness_ = 100;       ///< how smooth motion gets, 0 to 100
    uint32_t fallbackStrength_ = 50;  ///< as in `VectorCorrection`
    Shares shares_;                   ///< for `smoothness_`
    uint32_t expectedPhase_ = 1;      ///< of the next frame
    WrongPhase wrongPhase_;
    bool isFallback_ = false;  ///< motion didn't explain the pictures; only known if developers want that

    SurfaceRing blurred_{4};     ///< the last pictures, downscaled and blurred
    SurfaceRing stillParts_{4};  ///< masks of their static parts
    OwnedSurface merged_;        ///< the mask that `MergeMasks` makes
    OwnedSurface kernelOutput_;  ///< `VectorCorrection::output`, which nothing else reads
    OwnedSurface label_;         ///< for `DrawLabel`
};

}  // namespace mmd
