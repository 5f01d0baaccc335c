#pragma once

#include <array>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// How many pixels share their chroma, across and down.
std::array<float, 2> ChromaSubsampling(const VideoSurface& picture);

/// The part with all pixels that share their chroma with its own.
SurfaceRect AlignToChroma(const VideoSurface& picture, const SurfaceRect& part);
/// How far from its left and upper edge the part's first colour lies. Where that changes, colours move.
std::array<float, 2> FirstChromaOffset(const VideoSurface& picture, const SurfaceRect& part);

/// Whether programs may read pixels outside the part. They know its last chroma sample, but not its first;
/// kernels that compose don't know the last column, either. Luma only mixes where pictures are scaled.
bool ReadsOutside(const VideoSurface& picture, const SurfaceRect& part, bool isScaled,
                  bool isByKernels = false);
/// Whether pixels outside the part bleed into the target: not if chroma isn't resampled.
bool CanBleed(const VideoSurface& target, const SurfaceRect& to, const VideoSurface& picture,
              const SurfaceRect& part, uint32_t rotation = 0);
/// Whether pixels can be adjusted and copied with all that share their chroma, as hosts and some programs do.
bool HasWholeWords(const VideoSurface& target, const SurfaceRect& to, const SurfaceRect& from);

/// Lets a part go on to all ends of its plane.
Status ExtendPart(const HwSurface& plane, const SurfaceRect& part);

/// Makes the part a picture of its own, so that its edges don't mix with what lies beside it when it is
/// scaled. Both then tell the new one; pictures in the decode engine's layouts stay as they are.
Status CropToCopy(VideoSurface*& picture, SurfaceRect& part, OwnedSurface& kept, bool isProtected);

}  // namespace mmd
