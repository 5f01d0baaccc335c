/*
 * Decides which phases bring a new picture, and advances or clears the forward and backward vector
 * rings as a pair.
 */
#include "videoproc/features/frc/video_filter.h"

namespace mmd {

bool VideoFilter::IsNewInputPhase(Cadence cadence, uint32_t phase) {
    // Phases 1 and 4 pass, and so do numbers outside the cadence, such as 0 or 6.
    if (cadence == Cadence::FiveForTwo) return phase != 2 && phase != 3 && phase != 5;
    return cadence != Cadence::TwoForOne || phase != 2;
}

Status VideoFilter::AdvanceVectors() {
    // Must already exist, as its size and protection serve both rings.
    const VideoSurface& found = *estimator_.FinestField(MotionEstimator::kBack).vectors;
    Status status = Status::Ok;
    for (SurfaceRing* const ring : {&forward_, &backward_})
        if (status == Status::Ok)
            status = ring->Advance(device_, found.GetWidth(), found.GetHeight(), SurfaceFormat::XRGB8888,
                                   found.IsProtected());
    return status;
}

void VideoFilter::ForgetVectors() {
    forward_.Clear();
    backward_.Clear();
    estimator_.ForgetFrames();
}

}  // namespace mmd
