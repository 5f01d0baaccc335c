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

/// One frame of the output.
struct FilterRequest {
    const FeatureSettings& settings;
    const FrameHistory& history;
    VideoSurface& output;  ///< where pictures between two others are made
    VideoSurface& input;   ///< what is shown if nothing lies between: a picture as late as the others
    SurfaceRect area{};
    RateConversion rates{};
};

/// Shows films at a higher rate than they have. Its frames come later than the pictures.
class RateConverter {
public:
    RateConverter(const RateConverter&) = delete;
    RateConverter& operator=(const RateConverter&) = delete;
    virtual ~RateConverter() = default;

    /// Whether a frame of this phase brings a new picture. Those that no cadence has do.
    static bool IsNewInputPhase(RateRatio ratio, uint32_t phase);

    /// Finds what is shown: a picture between two others, or one of them.
    virtual Status Filter(const FilterRequest& request, VideoSurface*& shown) = 0;
    /// Another film begins.
    virtual void Reset() = 0;
    /// How many frames later than its picture a frame is shown.
    virtual uint32_t GetHistoryDepth(RateRatio ratio) const = 0;

protected:
    RateConverter(GpuDevice& device, const MotionEstimator::Kernels& kernels, bool comparesByKernels)
        : device_(device), estimator_(device, kernels, 5), detector_(device, comparesByKernels) {}

    /// Makes room for those of a new picture.
    Status AdvanceVectors();
    void ForgetVectors();
    /// How much the newest picture differs from the one before.
    const HwSurface& SceneChange() const {
        const HwSurface* const measured = usesSceneChange_ ? detector_.Result() : nullptr;
        return measured ? *measured : *noChange_->MainPlane();
    }

    GpuDevice& device_;
    MotionEstimator estimator_;
    SceneChangeDetector detector_;
    SurfaceRing forward_{3}, backward_{3};  ///< vectors that lead back, and ahead
    OwnedSurface stillHistory_, statistics_, accumulator_, fallback_;
    OwnedSurface noChange_;  ///< in place of what `detector_` finds
    bool usesSceneChange_ = true;
};

}  // namespace mmd
