/*
 * Divides a frame into rectangles over each of which the same layers are seen. It cuts the frame
 * into bands at the tops and bottoms of layers, cuts each band into columns at their sides, and
 * joins neighbours again, first across and then down, if their lists are equal. These lists hold
 * places in the caller's span, so they are valid only as long as its order is kept. Separately,
 * `CutOut` removes a rectangle from a set of others.
 */
#include "videoproc/compositor/region_splitter.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <utility>

namespace mmd {
namespace {

/// Places of layers in their list, in its order.
using Chosen = std::pmr::vector<uint32_t>;

/// The coordinates at which layers begin or end, in order.
std::pmr::vector<int32_t> EdgesOf(std::span<const FrameLayer> layers, const Chosen& chosen,
                                  int32_t PixelRect::*begin, int32_t PixelRect::*end) {
    std::pmr::vector<int32_t> edges(chosen.get_allocator());
    for (const uint32_t i : chosen) {
        edges.push_back(layers[i].destination.*begin);
        edges.push_back(layers[i].destination.*end);
    }
    std::ranges::sort(edges);
    // Edges that layers share count once, so no band or column has zero size.
    edges.erase(std::ranges::unique(edges).begin(), edges.end());
    return edges;
}

/// The layers that are seen in an area which each layer covers wholly or not at all, the lowest first.
Chosen VisibleIn(std::span<const FrameLayer> layers, const Chosen& chosen, const PixelRect& area) {
    Chosen visible(chosen.get_allocator());
    for (size_t next = chosen.size(); next-- > 0;) {
        const FrameLayer& layer = layers[chosen[next]];
        if (!layer.destination.Contains(area)) continue;
        visible.push_back(chosen[next]);
        // With an opaque background, an opaque video and a translucent caption at places 0, 1 and
        // 2, the list becomes 1, 2.
        if (layer.IsOpaque()) break;
    }
    std::ranges::reverse(visible);
    return visible;
}

/// The regions between two lines where layers begin or end.
std::pmr::vector<FrameRegion> SplitBand(std::span<const FrameLayer> layers, const Chosen& chosen, int32_t top,
                                        int32_t bottom) {
    const std::pmr::vector<int32_t> columns = EdgesOf(layers, chosen, &PixelRect::left, &PixelRect::right);
    std::pmr::vector<FrameRegion> band(chosen.get_allocator());
    for (size_t column = 0; column + 1 < columns.size(); ++column) {
        const PixelRect area{columns[column], top, columns[column + 1], bottom};
        // A gap between two layers gives a region with an empty list; the space beyond the
        // outermost edges gives none.
        FrameRegion region{area, VisibleIn(layers, chosen, area)};
        if (!band.empty() && band.back().layers == region.layers)
            band.back().area.right = area.right;
        else
            band.push_back(std::move(region));
    }
    return band;
}

}  // namespace

// Only for rectangles that aren't empty: two negative sides would give a positive count.
int64_t PixelsOf(const PixelRect& area) { return int64_t{area.right - area.left} * (area.bottom - area.top); }

void CutOut(std::vector<PixelRect>& parts, const PixelRect& hole, int64_t least) {
    // The count is fixed first: pieces appended below lie outside the hole and need no visit.
    for (size_t i = 0, count = parts.size(); i < count; ++i) {
        const PixelRect part = parts[i], common = Intersect(part, hole);
        if (common.IsEmpty()) continue;
        const std::array around{PixelRect{part.left, part.top, part.right, common.top},
                                PixelRect{part.left, common.bottom, part.right, part.bottom},
                                PixelRect{part.left, common.top, common.left, common.bottom},
                                PixelRect{common.right, common.top, part.right, common.bottom}};
        const auto added =
            std::ranges::count_if(around, [](const PixelRect& rect) { return !rect.IsEmpty(); }) - 1;
        // A hole of 20 by 20 inside a part leaves four pieces, 3 more than before. Its 400 pixels
        // are cut out if `least` is 100, but not if it is 200. A part that is wholly covered
        // counts as -1, so it goes whenever `least` isn't negative.
        if (PixelsOf(common) < least * added) continue;
        parts[i] = {};
        std::ranges::copy(around, std::back_inserter(parts));
    }
    std::erase_if(parts, &PixelRect::IsEmpty);
}

// The result allocates from `memory`, which has to outlive it.
std::pmr::vector<FrameRegion> SplitRegions(std::span<const FrameLayer> layers,
                                           std::pmr::memory_resource* memory) {
    Chosen shown(memory);
    for (uint32_t i = 0; i < layers.size(); ++i)
        if (!layers[i].destination.IsEmpty()) shown.push_back(i);
    const std::pmr::vector<int32_t> rows = EdgesOf(layers, shown, &PixelRect::top, &PixelRect::bottom);
    std::pmr::vector<FrameRegion> regions(memory);
    // These are indices, as `regions` may reallocate while it grows.
    std::pmr::vector<size_t> above(memory);  // the regions of the last band, from left to right
    for (size_t row = 0; row + 1 < rows.size(); ++row) {
        Chosen chosen(memory);
        std::ranges::copy_if(shown, std::back_inserter(chosen), [&](uint32_t i) {
            const PixelRect& area = layers[i].destination;
            return area.top <= rows[row] && area.bottom >= rows[row + 1];
        });
        std::pmr::vector<size_t> present(memory);
        auto next = above.begin();
        for (FrameRegion& region : SplitBand(layers, chosen, rows[row], rows[row + 1])) {
            // One that shows the same over the same columns goes on.
            next = std::find_if(next, above.end(),
                                [&](size_t i) { return regions[i].area.left >= region.area.left; });
            const bool goesOn = next != above.end() && regions[*next].area.left == region.area.left &&
                                regions[*next].area.right == region.area.right &&
                                regions[*next].layers == region.layers;
            // Must come before the push below, while the size is still the new region's index.
            present.push_back(goesOn ? *next : regions.size());
            if (goesOn)
                regions[*next].area.bottom = region.area.bottom;
            else
                regions.push_back(std::move(region));
        }
        // A region can only go on from the band directly above. A full-width opaque video in rows
        // 140 to 940 of a 1080-row background gives three regions: the background's two strips
        // stay apart.
        above = std::move(present);
    }
    return regions;
}

}  // namespace mmd
