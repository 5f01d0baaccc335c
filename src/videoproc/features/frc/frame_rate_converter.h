#pragma once

#include <memory>

#include "videoproc/features/blit_params.h"
#include "videoproc/features/frc/rate_converter.h"

namespace mmd {

/// Shows a processor's film at the rate that its application asks for, if the GPU may do that now.
class FrameRateConverter {
public:
    explicit FrameRateConverter(GpuDevice& device) : device_(device) {}

    /// Whether such pictures get frames between them at the moment, if an application wants that.
    static bool MayConvert(GpuDevice& device, const VideoSurface& picture);
    /// Replaces the picture by what is due. The new one lasts until the next call.
    Status Convert(VideoSurface*& picture, const BlitParams& params, RateConversion conversion);

private:
    enum class Method : uint8_t { None, Plain, WithModel };

    static Method ChooseMethod(const FeatureSettings& settings);
    Status ConvertBy(const FeatureSettings& settings, VideoSurface*& picture,
                     const RateConversion& conversion);
    void Restart();

    GpuDevice& device_;
    Method method_ = Method::None;
    std::unique_ptr<RateConverter> converter_;
    FrameHistory history_;
    OwnedSurface output_;
    VideoSurface* frame_ = nullptr;  ///< what came out last, for the next two
    RateConversion last_;
    uint32_t countedPhase_ = 0;  ///< where developers have frames counted
};

}  // namespace mmd
