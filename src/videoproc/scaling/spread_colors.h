#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// For texts that are to be scaled. Filters mix what nobody sees into the edges of letters, most often black,
/// so this makes a copy in which invisible pixels have the colours of those beside them. `text` then is the
/// copy, which holds no more than the part, or stays where its format has no such pixels.
Status SpreadColors(VideoSurface*& text, const SurfaceRect& part, OwnedSurface& copy, bool isProtected);

}  // namespace mmd
