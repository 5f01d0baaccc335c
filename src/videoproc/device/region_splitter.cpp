#include "videoproc/device/region_splitter.h"

#include <algorithm>

namespace mmd {
namespace {

/// The coordinates at which layers begin or end, in order.
std::vector<int32_t> EdgesOf(std::span<const PcomLayer> layers, int32_t PixelRect::*begin,
                             int32_t PixelRect::*end) {
    std::vector<int32_t> edges;
    for (const PcomLayer& layer : layers) {
        if (layer.destination.IsEmpty()) continue;
        edges.push_back(layer.destination.*begin);
        edges.push_back(layer.destination.*end);
    }
    std::ranges::sort(edges);
    edges.erase(std::ranges::unique(edges).begin(), edges.end());
    return edges;
}

/// The layers that are seen in an area which each layer covers wholly or not at all, the lowest first.
std::vector<uint32_t> VisibleIn(std::span<const PcomLayer> layers, const PixelRect& area) {
    std::vector<uint32_t> visible;
    for (size_t i = layers.size(); i-- > 0;) {
        if (!layers[i].destination.Contains(area)) continue;
        visible.push_back(static_cast<uint32_t>(i));
        if (layers[i].IsOpaque()) break;
    }
    std::ranges::reverse(visible);
    return visible;
}

/// Lengthens a region that ends where this one begins, and shows the same over the same columns.
bool JoinAbove(std::vector<PcomRegion>& regions, const PcomRegion& region) {
    const auto above = std::ranges::find_if(regions, [&](const PcomRegion& other) {
        return other.area.bottom == region.area.top && other.area.left == region.area.left &&
               other.area.right == region.area.right && other.layers == region.layers;
    });
    if (above == regions.end()) return false;
    above->area.bottom = region.area.bottom;
    return true;
}

}  // namespace

std::vector<PcomRegion> SplitRegions(std::span<const PcomLayer> layers) {
    const std::vector<int32_t> columns = EdgesOf(layers, &PixelRect::left, &PixelRect::right);
    const std::vector<int32_t> rows = EdgesOf(layers, &PixelRect::top, &PixelRect::bottom);
    std::vector<PcomRegion> regions;
    for (size_t row = 0; row + 1 < rows.size(); ++row) {
        std::vector<PcomRegion> band;
        for (size_t column = 0; column + 1 < columns.size(); ++column) {
            const PixelRect area{columns[column], rows[row], columns[column + 1], rows[row + 1]};
            PcomRegion region{area, VisibleIn(layers, area)};
            if (band.empty() && region.layers.empty()) continue;  // left of all layers
            if (!band.empty() && band.back().layers == region.layers)
                band.back().area.right = area.right;
            else
                band.push_back(std::move(region));
        }
        if (!band.empty() && band.back().layers.empty()) band.pop_back();  // right of them
        for (PcomRegion& region : band) {
            if (!JoinAbove(regions, region)) regions.push_back(std::move(region));
        }
    }
    return regions;
}

}  // namespace mmd
