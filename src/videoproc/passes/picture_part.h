#pragma once

#include <array>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// How many pixels share their chroma, across and down.
std::array<float, 2> SharingPixels(const VideoSurface& picture);

/// Whether a filter sees what lies beside the part: to its left or above it, then to its right or below it.
/// Pixels that share their chroma belong together.
bool BeginsInside(const VideoSurface& picture, const SurfaceRect& part);
bool EndsInside(const VideoSurface& picture, const SurfaceRect& part);
/// The same of a picture that nobody has cut anything out of yet. Filters are told with which pixels that
/// share their chroma a part ends, but not where it begins.
bool ShowsOthers(const VideoSurface& picture, const SurfaceRect& part, bool isScaled);
/// Whether the part begins between pixels that share their chroma.
bool BeginsBetween(const VideoSurface& picture, const SurfaceRect& part);
/// Whether pixels can be adjusted and copied with all that share their chroma, as hosts and some programs do.
bool HasWholeWords(const VideoSurface& target, const SurfaceRect& to, const SurfaceRect& from);
/// Whether pixels mix with those beside them on their way to the target: because they are scaled, or because
/// some that share their chroma get colours of their own there.
bool MixesPixels(const VideoSurface& target, const SurfaceRect& to, const VideoSurface& picture,
                 const SurfaceRect& from, uint32_t rotation = 0);

/// Lets a part go on to all ends of its plane.
Status ExtendPart(const HwSurface& plane, const SurfaceRect& part);

/// Makes the part a picture of its own, so that its edges don't mix with what lies beside it when it is
/// scaled. Both then tell the new one; pictures in the decode engine's layouts stay as they are.
Status CutOut(VideoSurface*& picture, SurfaceRect& part, OwnedSurface& kept, bool isProtected);

}  // namespace mmd
