/*
 * Cuts the rectangles of a blit so that nothing is read outside a sample's surface or drawn
 * outside the target. Whatever is cut from a source is cut in proportion from its destination and
 * the other way round, so the picture keeps its scale.
 */
#include "videoproc/device/hostvp/clip_params.h"

#include <algorithm>
#include <cmath>

#include "videoproc/device/hostvp/blt_params.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// From one edge to the other.
struct Side {
    float& first;
    float& last;
};

/// Cuts a side to the limits, and in proportion the one that belongs to it.
void Clip(const Side& side, const Side& other, float least, float most) {
    // These copies keep the old proportion, as the edges change below. If 0 to 200 belongs to 0 to
    // 100, a cut at 150 gives 75.
    const double start = side.first, size = side.last - start, otherStart = other.first;
    const double otherSize = other.last - otherStart;
    // Also keeps empty sides out of the division.
    if (!(size > 0)) return;  // shows nothing as it is
    const auto otherAt = [&](float edge) {
        return static_cast<float>(otherStart + (edge - start) * otherSize / size);
    };
    if (side.first < least) {
        other.first = otherAt(least);
        side.first = least;
    }
    if (side.last > most) {
        other.last = otherAt(most);
        side.last = most;
    }
}

void Clip(SurfaceRect& rect, SurfaceRect& other, const SurfaceRect& area) {
    Clip({rect.left, rect.right}, {other.left, other.right}, area.left, area.right);
    Clip({rect.top, rect.bottom}, {other.top, other.bottom}, area.top, area.bottom);
}

void Round(SurfaceRect& rect) {
    rect = {std::round(rect.left), std::round(rect.top), std::round(rect.right), std::round(rect.bottom)};
}

}  // namespace

void ClipToSurfaces(BltParams& params, const VideoSurface& target) {
    const SurfaceRect all = WholeRect(target);
    SurfaceRect& shown = params.target;
    shown = {std::clamp(shown.left, 0.0f, all.right), std::clamp(shown.top, 0.0f, all.bottom),
             std::clamp(shown.right, 0.0f, all.right), std::clamp(shown.bottom, 0.0f, all.bottom)};
    for (std::vector<BltSample>* const samples : {&params.pictures, &params.overlays})
        for (BltSample& sample : *samples) {
            // The source comes first because its cut moves the destination, which is then rounded
            // to whole pixels before the target's limits apply.
            Clip(sample.source, sample.destination, WholeRect(*sample.surface));
            Round(sample.destination);
            Clip(sample.destination, sample.source, shown);
        }
}

}  // namespace mmd
