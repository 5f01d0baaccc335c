#pragma once

#include <array>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

// How to keep pixels outside a source rectangle from being mixed in by filters. Rectangles are in pixels.

/// Returns how many columns and rows of pixels share a chroma sample: {2, 2} for 4:2:0, {1, 1} for RGB.
std::array<float, 2> ChromaSubsampling(const VideoSurface& picture);

/// Returns the smallest rectangle around `part` that has whole chroma samples, within the picture.
SurfaceRect AlignToChroma(const VideoSurface& picture, const SurfaceRect& part);
/// Returns the first chroma sample's position in the part. If a copy has another one, chroma is resampled.
std::array<float, 2> FirstChromaOffset(const VideoSurface& picture, const SurfaceRect& part);

/// Whether filters that show `part` may also sample pixels outside of it. Programs know where a picture
/// ends, which keeps out pixels to the right and below, but not where the part begins. `isByKernels`: for
/// kernels that compose, which don't know the last column, either. Without scaling, only chroma is filtered.
bool ReadsOutside(const VideoSurface& picture, const SurfaceRect& part, bool isScaled,
                  bool isByKernels = false);
/// Whether a blit from `part` of the picture to `to` of the target would show colours from outside the part.
/// Then `CropToCopy` has to come first. `rotation` is clockwise, in degrees.
bool CanBleed(const VideoSurface& target, const SurfaceRect& to, const VideoSurface& picture,
              const SurfaceRect& part, uint32_t rotation = 0);
/// Whether both rectangles begin, and `to` ends, with whole chroma samples, as hosts and some programs need.
bool HasWholeWords(const VideoSurface& target, const SurfaceRect& to, const SurfaceRect& from);

/// Fills a plane outside `part`, in elements, with the nearest pixels of the part.
Status ExtendPart(const HwSurface& plane, const SurfaceRect& part);

/// Copies `part` to a surface of its own, so that filters don't mix pixels from outside into its edges. On
/// success, `picture` is that surface, which `kept` owns, and `part` is the part's position there. Pictures
/// in the decode engine's own layouts can't be copied so: everything stays as it is, also with `Ok`.
Status CropToCopy(VideoSurface*& picture, SurfaceRect& part, OwnedSurface& kept, bool isProtected);

}  // namespace mmd
