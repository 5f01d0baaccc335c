#include "videoproc/blit/clip_params.h"

#include <algorithm>
#include <cmath>

#include "videoproc/common/rect_bands.h"
#include "videoproc/features/blit_params.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

void Round(SurfaceRect& rect) {
    rect = {std::round(rect.left), std::round(rect.top), std::round(rect.right), std::round(rect.bottom)};
}

/// Left and right edge, or top and bottom, of a rectangle (`first`, `last`) and of the other one, which shows
/// the same picture in another scale.
struct Extent {
    float &first, &last, &otherFirst, &otherLast;

    /// Clips `first` and `last` to `begin` and `end` with a margin, and the other two in proportion.
    void ClipAround(double begin, double end) const {
        if (!(last > first) || otherLast == otherFirst) return;
        const double start = first, otherStart = otherFirst,
                     step = (double{otherLast} - otherFirst) / (double{last} - first);
        // Filters with eight taps read four pixels to each side, in the source or, when downscaling, in the
        // target. The margin is a few pixels wider, and has at most `kWidest`.
        constexpr double kReach = 5, kWidest = 256;
        const double margin = std::min(std::ceil(kReach * std::max(1 / std::fabs(step), 1.0)) + 3, kWidest);
        // Returns the new edge, which should cut no chroma sample in either rectangle. Two pixels share one,
        // so this tries every second pixel from `from` outwards. In the other rectangle, the same edge may
        // lie within a pair of pixels: of up to 64 edges, the one closest to the end of a pair is taken.
        const auto findPairEdge = [&](double from, double outwards) {
            constexpr int kMostPairs = 64;
            double place = start + 2 * (outwards < 0 ? std::floor((from - start) / 2)
                                                     : std::ceil((from - start) / 2)),
                   best = place, least = 1;
            for (int i = 0; i < kMostPairs; ++i, place += outwards) {
                if (place <= start || place >= last) return place;
                const double otherPairs = (otherStart + (place - start) * step) / 2,
                             distance = std::fabs(otherPairs - std::round(otherPairs));
                if (distance < least - 1e-4) best = place, least = distance;  // of equal ones, the first
            }
            return best;
        };
        const double cutFirst = findPairEdge(begin - margin, -2), cutLast = findPairEdge(end + margin, 2);
        const auto cut = [&](double place, float& edge, float& other) {
            edge = static_cast<float>(place);
            other = static_cast<float>(otherStart + (place - start) * step);
        };
        if (cutLast < last) cut(cutLast, last, otherLast);
        if (cutFirst > first) cut(cutFirst, first, otherFirst);
    }
};

}  // namespace

void ClipAround(SurfaceRect& rect, SurfaceRect& other, const SurfaceRect& area) {
    Extent{rect.left, rect.right, other.left, other.right}.ClipAround(area.left, area.right);
    Extent{rect.top, rect.bottom, other.top, other.bottom}.ClipAround(area.top, area.bottom);
}

/// Clips the target rectangle, then the pictures to it, with a margin that filters read.
void ClipToSurfaces(BlitParams& params, const VideoSurface& target) {
    const SurfaceRect all = WholeRect(target);
    SurfaceRect& shown = params.target;
    shown = {std::clamp(shown.left, 0.0f, all.right), std::clamp(shown.top, 0.0f, all.bottom),
             std::clamp(shown.right, 0.0f, all.right), std::clamp(shown.bottom, 0.0f, all.bottom)};
    for (std::vector<BlitSample>* const samples : {&params.pictures, &params.overlays})
        for (BlitSample& sample : *samples) {
            ClipTogether(sample.source, sample.destination, WholeRect(*sample.surface));
            Round(sample.destination);
            if (samples == &params.overlays) continue;  // `BlitDrawing` clips them
            if (!IsEmpty(Clipped(sample.destination, shown)))
                ClipAround(sample.destination, sample.source, shown);
            else
                ClipTogether(sample.destination, sample.source, shown);  // hidden: needs no margin
        }
}

}  // namespace mmd
