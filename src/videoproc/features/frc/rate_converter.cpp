#include "videoproc/features/frc/rate_converter.h"

namespace mmd {

/// With five frames for two pictures, frames 1 and 4 bring a new picture; with two for one, frame 1 does.
/// Other phases count as new, too, such as 0 for a frame that isn't converted: the history needs its picture.
bool RateConverter::IsNewInputPhase(RateRatio ratio, uint32_t phase) {
    if (ratio == RateRatio::FiveForTwo) return phase != 2 && phase != 3 && phase != 5;
    return ratio != RateRatio::TwoForOne || phase != 2;
}

/// Adds a surface for a new picture's vectors in each direction, in the size of what the search has found.
Status RateConverter::AdvanceVectors() {
    const VideoSurface& found = *estimator_.FinestField(MotionEstimator::kToOlder).vectors;
    Status status = Status::Ok;
    for (SurfaceRing* const ring : {&toOlder_, &toNewer_})
        if (status == Status::Ok)
            status = ring->Advance(device_, found.GetWidth(), found.GetHeight(), SurfaceFormat::XRGB8888,
                                   found.IsProtected());
    return status;
}

void RateConverter::ForgetVectors() {
    toOlder_.Clear();
    toNewer_.Clear();
    estimator_.ForgetFrames();
}

}  // namespace mmd
