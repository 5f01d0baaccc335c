#pragma once

#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "programs/shaders/names.h"
#include "services/status.h"

namespace mmd {

class AdapterCore;
class CscMatrix;

/// Whether the GPU can blend overlays onto this format: NV12, P010, YUY2 and, by drawing, UYVY.
bool CanBlendOverlays(const AdapterCore& adapter, SurfaceFormat video);
/// Whether blending can scale overlays. Kernels can't.
bool CanScaleOverlays(const VideoSurface& video);

/// Blends a part of an AYUV picture onto a video, in place. Where it can't be scaled, it keeps its size.
Status BlendSubstream(VideoSurface& video, VideoSurface& substream, const SurfaceRect& from,
                      const SurfaceRect& to);
/// `BlendSubstream` on GPUs that draw. `shader` is for two-plane video.
Status DrawSubstream(VideoSurface& video, const HwSurface& over, const SurfaceRect& from,
                     const SurfaceRect& to, programs::Shader shader = programs::Shader::OverlayOnPlane);

/// One of two pictures that are blended, with its source and destination.
struct BlendLayer {
    VideoSurface& surface;
    SurfaceRect from{};
    SurfaceRect to{};
};

/// Draws a frame with an AYUV picture over a part of it, to NV12 targets. Only GPUs that draw can scale the
/// latter.
struct AyuvOverlayStage {
    BlendLayer frame;
    BlendLayer over;

    Status Run(VideoSurface& target) const;
};

/// Draws a region of an RGB target: a scaled two-plane video, an AYUV picture over it, and a border around it
/// (Y, U and V from the third byte down). A gamma of 0 is the display's.
Status BlendToRgb(VideoSurface& target, const SurfaceRect& region, const BlendLayer& video,
                  const BlendLayer& over, uint32_t borderColor, const CscMatrix& matrix, float gamma = 0);

}  // namespace mmd
