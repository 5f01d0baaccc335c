#pragma once

#include <memory>

#include "videoproc/features/blit_params.h"
#include "videoproc/features/frc/rate_converter.h"

namespace mmd {

/// Replaces a video's pictures by frames that are interpolated between them, for smoother motion, if the
/// application asks for that and the GPU may do it now.
class FrameRateConverter {
public:
    explicit FrameRateConverter(GpuDevice& device) : device_(device) {}

    /// Whether frames would be interpolated between such pictures now, if the application asked for it.
    static bool MayConvert(GpuDevice& device, const VideoSurface& picture);
    /// Replaces the picture by the frame that is due, which stays until the next call.
    Status Convert(VideoSurface*& picture, const BlitParams& params, RateConversion conversion);

private:
    enum class Method : uint8_t { None, Older, Newer };  ///< which `RateConverter` interpolates

    static Method ChooseMethod(const FeatureSettings& settings);
    void SwitchTo(Method method);
    Status ConvertBy(const FeatureSettings& settings, VideoSurface*& picture,
                     const RateConversion& conversion);
    void Restart();

    GpuDevice& device_;
    Method method_ = Method::None;
    std::unique_ptr<RateConverter> converter_;
    FrameHistory history_;
    OwnedSurface output_;                ///< the interpolated frame
    VideoSurface* lastFrame_ = nullptr;  ///< what was shown last, and is again for a repeated picture
    RateConversion lastConversion_;      ///< what the application asked for last
    uint32_t countedPhase_ = 0;  ///< replaces the application's phase, if a developer's setting says so
};

}  // namespace mmd
