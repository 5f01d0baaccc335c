#pragma once

#include <cstdint>

#include "gpu/blit_module.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/features/frc/frame_history.h"
#include "videoproc/features/frc/rate_conversion.h"

namespace mmd {

/// One frame of the output.
struct FilterRequest {
    const FeatureSettings& settings;
    const FrameHistory& history;
    VideoSurface& output;
    VideoSurface& input;  ///< what is shown if nothing lies between: a picture as late as the others
    SurfaceRect area{};
    Cadence cadence{};
    uint32_t phase = 0;  ///< from 1 on
    float strength = 0;  ///< 0 to 1; 0 if nobody told
};

/// Shows films at a higher rate than they have. Its frames come later than the pictures.
class VideoFilter {
public:
    VideoFilter() = default;
    VideoFilter(const VideoFilter&) = delete;
    VideoFilter& operator=(const VideoFilter&) = delete;
    virtual ~VideoFilter() = default;

    /// Whether a frame of this phase brings a new picture. Those that no cadence has do.
    static bool IsNewInputPhase(Cadence cadence, uint32_t phase);
    static bool IsPhaseSupported(Cadence cadence, uint32_t phase);

    /// Writes the output: a picture between two others, or one of them.
    virtual Status Filter(const FilterRequest& request) = 0;
    /// Another film begins.
    virtual void Reset() = 0;
    /// How many frames later than its picture a frame is shown.
    virtual uint32_t GetHistoryDepth(Cadence cadence) const = 0;

protected:
    static Status CopyToOutput(const FilterRequest& request, VideoSurface& picture);
};

}  // namespace mmd
