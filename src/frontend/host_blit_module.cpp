/*
 * Passes copies and solid fills straight on to the drawing functions of `surface_blit.h`, without
 * checking or clipping the rectangles, and returns their status unchanged.
 */
#include "frontend/host_blit_module.h"

#include "videoproc/scaling/surface_blit.h"

namespace mmd {

Status HostBlitModule::Blit(VideoSurface& destination, VideoSurface& source,
                            const SurfaceRect& destinationRect, const SurfaceRect& sourceRect) {
    return BlitSurface(destination, source, destinationRect, sourceRect);
}

Status HostBlitModule::DrawFill(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) {
    return FillByDrawing(surface, rect, color);
}

}  // namespace mmd
