#include "videoproc/features/frc/rate_converter.h"

namespace mmd {

bool RateConverter::IsNewInputPhase(RateRatio ratio, uint32_t phase) {
    if (ratio == RateRatio::FiveForTwo) return phase != 2 && phase != 3 && phase != 5;
    return ratio != RateRatio::TwoForOne || phase != 2;
}

/// Makes room for the vectors of a new picture, in both directions.
Status RateConverter::AdvanceVectors() {
    const VideoSurface& found = *estimator_.FinestField(MotionEstimator::kBack).vectors;
    Status status = Status::Ok;
    for (SurfaceRing* const ring : {&forward_, &backward_})
        if (status == Status::Ok)
            status = ring->Advance(device_, found.GetWidth(), found.GetHeight(), SurfaceFormat::XRGB8888,
                                   found.IsProtected());
    return status;
}

void RateConverter::ForgetVectors() {
    forward_.Clear();
    backward_.Clear();
    estimator_.ForgetFrames();
}

}  // namespace mmd
