#pragma once

#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "programs/shaders/names.h"
#include "services/status.h"

namespace mmd {

class AdapterCore;
class CscMatrix;

/// Whether the GPU can put something over such videos: NV12, P010, YUY2 and, by drawing, UYVY.
bool TakesSubstreams(const AdapterCore& adapter, SurfaceFormat video);
/// Kernels don't scale what they put there.
bool ScalesSubstreams(const VideoSurface& video);

/// Puts a part of an AYUV picture over a video, in place. Where it isn't scaled it keeps its size.
Status BlendSubstream(VideoSurface& video, VideoSurface& substream, const SurfaceRect& from,
                      const SurfaceRect& to);
/// `BlendSubstream` on GPUs that draw, with this program for pictures of two planes.
Status DrawSubstream(VideoSurface& video, const HwSurface& over, const SurfaceRect& from,
                     const SurfaceRect& to, programs::Shader shader = programs::Shader::OverlayOnPlane);

/// One picture of two that lie over each other: what of it is shown, and where in the target.
struct BlendLayer {
    VideoSurface& surface;
    SurfaceRect from{};
    SurfaceRect to{};
};

/// A frame with an AYUV picture over a part of it, for NV12 targets. Only GPUs that draw scale what lies over
/// the frame.
struct AyuvOverlayStage {
    BlendLayer frame;
    BlendLayer over;

    Status Run(VideoSurface& target) const;
};

/// Draws a region of an RGB target: a video in two planes, scaled, with an AYUV picture over it. Around the
/// video lies a colour: Y, U and V from the third byte down. A gamma of 0 is the display's.
Status BlendToRgb(VideoSurface& target, const SurfaceRect& region, const BlendLayer& video,
                  const BlendLayer& over, uint32_t borderColor, const CscMatrix& matrix, float gamma = 0);

}  // namespace mmd
