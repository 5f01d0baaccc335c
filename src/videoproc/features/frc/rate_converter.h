#pragma once

#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/enhance/scene_change_detector.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/features/frc/frame_history.h"
#include "videoproc/features/frc/motion_estimator.h"
#include "videoproc/features/frc/rate_conversion.h"

namespace mmd {

/// What a converter is told for one output frame.
struct FilterRequest {
    const FeatureSettings& settings;
    const FrameHistory& history;
    VideoSurface& output;    ///< where frames are interpolated
    VideoSurface& input;     ///< the picture to show if none can be interpolated, with the converter's delay
    SurfaceRect area{};      ///< of the picture that is converted
    RateConversion rates{};  ///< which frame is due
};

/// Interpolates frames between the pictures of a video. Output is late, as that takes the pictures on both
/// sides.
class RateConverter {
public:
    RateConverter(const RateConverter&) = delete;
    RateConverter& operator=(const RateConverter&) = delete;
    virtual ~RateConverter() = default;

    /// Whether a frame of this phase brings a new picture. Impossible phases do.
    static bool IsNewInputPhase(RateRatio ratio, uint32_t phase);

    /// Takes the next output frame, and sets what is shown for it: an interpolated frame or a picture.
    virtual Status Filter(const FilterRequest& request, VideoSurface*& shown) = 0;
    /// Begins another video.
    virtual void Reset() = 0;
    /// The delay of the output, in frames.
    virtual uint32_t GetHistoryDepth(RateRatio ratio) const = 0;

protected:
    RateConverter(GpuDevice& device, const MotionEstimator::Kernels& kernels, bool comparesByKernels)
        : device_(device), estimator_(device, kernels, 5), detector_(device, comparesByKernels) {}

    /// Adds new fields to `forward_` and `backward_`, still without vectors.
    Status AdvanceVectors();
    void ForgetVectors();
    /// The result of `SceneChangeDetector` for the newest picture, or 0 if that is off.
    const HwSurface& SceneChange() const {
        const HwSurface* const measured = usesSceneChange_ ? detector_.Result() : nullptr;
        return measured ? *measured : *noChange_->MainPlane();
    }

    GpuDevice& device_;
    MotionEstimator estimator_;
    SceneChangeDetector detector_;
    SurfaceRing forward_{3}, backward_{3};  ///< the vectors between the last pictures, as in `VectorPair`
    /// What the kernels keep from picture to picture.
    OwnedSurface stillHistory_;
    OwnedSurface statistics_, accumulator_;
    OwnedSurface fallback_;
    OwnedSurface noChange_;  ///< zeros, which replace the result of `detector_`
    bool usesSceneChange_ = true;
};

}  // namespace mmd
