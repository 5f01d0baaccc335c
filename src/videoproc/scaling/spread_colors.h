#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// For texts that are to be scaled. Filters mix what nobody sees into the edges of letters, most often black,
/// so this makes a copy in which invisible pixels have the colours of those beside them. `text` then is the
/// copy, which holds no more than the part, or stays where its format has no such pixels.
Status SpreadColors(VideoSurface*& text, const SurfaceRect& part, OwnedSurface& copy, bool isProtected);

/// For texts over planes whose chroma doesn't lie in the middle of the pixels that share it: makes a copy of
/// the part for their colours, which is that much further to the right and down. Both then tell the copy.
struct MovedText {
    OwnedSurface part, spread, moved;
};
Status MoveText(VideoSurface*& text, SurfaceRect& part, const SurfacePoint& by, MovedText& kept,
                bool isProtected);

/// For texts over planes on which four pixels share their colour: makes a picture of the part that has one
/// pixel for these, on GPUs that draw.
Status ShareColors(VideoSurface& text, const SurfaceRect& part, OwnedSurface& shared, bool isProtected);

}  // namespace mmd
