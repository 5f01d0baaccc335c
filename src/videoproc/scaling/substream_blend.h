#pragma once

#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "programs/shaders/names.h"
#include "services/status.h"

namespace mmd {

class AdapterCore;
class CscMatrix;

// An overlay or substream is a picture with alpha (AYUV) over a video, such as subtitles.

/// Whether the GPU can blend overlays onto this format: NV12, P010, YUY2 and, on GPUs that draw, UYVY.
bool CanBlendOverlays(const AdapterCore& adapter, SurfaceFormat video);
/// Whether `BlendSubstream` can scale overlays for this video. Kernels can't.
bool CanScaleOverlays(const VideoSurface& video);

/// Blends an overlay onto a video in place; if it can't be scaled, in its own size at the upper left of `to`.
Status BlendSubstream(VideoSurface& video, VideoSurface& substream, const SurfaceRect& from,
                      const SurfaceRect& to);
/// The same, always with shaders. `shader` is the one for NV12 and P010.
Status DrawSubstream(VideoSurface& video, const HwSurface& over, const SurfaceRect& from,
                     const SurfaceRect& to, programs::Shader shader = programs::Shader::OverlayOnPlane);

/// One of two pictures that are blended, with its source and destination rectangle.
struct BlendLayer {
    VideoSurface& surface;
    SurfaceRect from{};
    SurfaceRect to{};
};

/// Copies a video to an NV12 target, with an overlay over it. `NotSupported`: kernels can't scale overlays.
struct AyuvOverlayStage {
    BlendLayer frame;
    BlendLayer over;

    Status Run(VideoSurface& target) const;
};

/// Draws a region of an RGB target in one pass: an NV12 or P010 video, an overlay over it, and a border
/// around it. `borderColor`: Y, U, V in bits 16, 8, 0 on. `matrix` converts to RGB. `gamma` 0: the display's.
Status BlendToRgb(VideoSurface& target, const SurfaceRect& region, const BlendLayer& video,
                  const BlendLayer& over, uint32_t borderColor, const CscMatrix& matrix, float gamma = 0);

}  // namespace mmd
