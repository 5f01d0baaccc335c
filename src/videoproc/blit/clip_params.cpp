#include "videoproc/blit/clip_params.h"

#include <algorithm>
#include <cmath>

#include "videoproc/blit/blit_params.h"
#include "videoproc/scaling/rect_bands.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

void Round(SurfaceRect& rect) {
    rect = {std::round(rect.left), std::round(rect.top), std::round(rect.right), std::round(rect.bottom)};
}

}  // namespace

void ClipToSurfaces(BlitParams& params, const VideoSurface& target) {
    const SurfaceRect all = WholeRect(target);
    SurfaceRect& shown = params.target;
    shown = {std::clamp(shown.left, 0.0f, all.right), std::clamp(shown.top, 0.0f, all.bottom),
             std::clamp(shown.right, 0.0f, all.right), std::clamp(shown.bottom, 0.0f, all.bottom)};
    for (std::vector<BlitSample>* const samples : {&params.pictures, &params.overlays})
        for (BlitSample& sample : *samples) {
            ClipTogether(sample.source, sample.destination, WholeRect(*sample.surface));
            Round(sample.destination);
            ClipTogether(sample.destination, sample.source, shown);
        }
}

}  // namespace mmd
