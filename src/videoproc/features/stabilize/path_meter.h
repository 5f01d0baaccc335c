#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/stabilize/frame_record.h"

namespace mmd {

class FeatureSettings;

/// Draws what the search for the camera's path thinks as bars in a corner, if developers ask for it.
Status DrawPathMeter(VideoSurface& target, const FrameCorrection& newest, const FeatureSettings& features);

}  // namespace mmd
