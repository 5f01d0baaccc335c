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
    VideoSurface& output;  ///< where frames are interpolated
    /// The picture to show if no frame can be interpolated. It has the same delay as interpolated frames.
    VideoSurface& input;
    SurfaceRect area{};      ///< of the picture that is converted
    RateConversion rates{};  ///< which frame is due
};

/// Interpolates frames between the pictures of a video. Output is delayed, as that takes later pictures.
class RateConverter {
public:
    RateConverter(const RateConverter&) = delete;
    RateConverter& operator=(const RateConverter&) = delete;
    virtual ~RateConverter() = default;

    /// Whether an output frame of this phase brings a new picture. Without a ratio, each frame does.
    static bool IsNewInputPhase(RateRatio ratio, uint32_t phase);

    /// Takes the next output frame, and sets what is shown for it: an interpolated frame or a picture.
    virtual Status Filter(const FilterRequest& request, VideoSurface*& shown) = 0;
    virtual void Reset() = 0;                                     ///< begins another video
    virtual uint32_t GetHistoryDepth(RateRatio ratio) const = 0;  ///< delay of the output, in output frames

protected:
    /// `comparesByKernels`: `detector_` compares pictures by compute kernels instead of shaders.
    RateConverter(GpuDevice& device, const MotionEstimator::Kernels& kernels, bool comparesByKernels)
        : device_(device), estimator_(device, kernels, /*levels=*/5), detector_(device, comparesByKernels) {}

    Status AdvanceVectors();
    void ForgetVectors();
    /// How much the scene has changed, up to 1, as a float on the GPU; 0 if developers have disabled this.
    const HwSurface& SceneChange() const {
        const HwSurface* const measured = usesSceneChange_ ? detector_.Result() : nullptr;
        return measured ? *measured : *noSceneChange_->MainPlane();
    }

    GpuDevice& device_;
    MotionEstimator estimator_;
    SceneChangeDetector detector_;
    SurfaceRing toOlder_{3}, toNewer_{3};    ///< the last vectors to older and to newer pictures
    OwnedSurface stillHistory_;              ///< for how many pictures each pixel has been static
    OwnedSurface statistics_, accumulator_;  ///< what the kernels themselves keep from picture to picture
    OwnedSurface fallback_;  ///< not 0 if motion doesn't explain the pictures, so that they are only blended
    OwnedSurface noSceneChange_;   ///< zeros, which replace the result of `detector_`
    bool usesSceneChange_ = true;  ///< false if developers have disabled that
};

}  // namespace mmd
