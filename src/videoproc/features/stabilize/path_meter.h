#pragma once

#include "gpu/video_surface.h"
#include "videoproc/features/stabilize/frame_record.h"

namespace mmd {

class FeatureSettings;

/// Draws the state of the path estimator as bars into the lower right corner, if developers want that.
Status DrawPathMeter(VideoSurface& target, const FrameCorrection& newest, const FeatureSettings& features);

}  // namespace mmd
