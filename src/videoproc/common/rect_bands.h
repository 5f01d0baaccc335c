#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

#include "gpu/surface_rect.h"

namespace mmd {

constexpr bool IsEmpty(const SurfaceRect& rect) {
    return !(rect.right > rect.left && rect.bottom > rect.top);
}

constexpr SurfaceRect Clipped(const SurfaceRect& rect, const SurfaceRect& all) {
    return {std::max(rect.left, all.left), std::max(rect.top, all.top), std::min(rect.right, all.right),
            std::min(rect.bottom, all.bottom)};
}
constexpr SurfaceRect Scaled(const SurfaceRect& rect, const std::array<float, 2>& scale) {
    return {rect.left * scale[0], rect.top * scale[1], rect.right * scale[0], rect.bottom * scale[1]};
}

/// Which edges of a picture lie to the left, above, to the right and below once it is turned clockwise.
constexpr SurfaceRect Turned(const SurfaceRect& rect, uint32_t degrees) {
    const std::array edges{rect.left, rect.top, rect.right, rect.bottom};
    const size_t first = 4 - degrees / 90 % 4;
    return {edges[first % 4], edges[(first + 1) % 4], edges[(first + 2) % 4], edges[(first + 3) % 4]};
}

/// Cuts a rectangle to the area, and in proportion the one that belongs to it.
constexpr void ClipTogether(SurfaceRect& rect, SurfaceRect& other, const SurfaceRect& area) {
    const auto clip = [](float& first, float& last, float& otherFirst, float& otherLast, float least,
                         float most) {
        const double start = first, size = last - start, otherStart = otherFirst;
        const double otherSize = otherLast - otherStart;
        if (!(size > 0)) return;  // shows nothing as it is
        const auto otherAt = [&](float edge) {
            return static_cast<float>(otherStart + (edge - start) * otherSize / size);
        };
        if (first < least) {
            otherFirst = otherAt(least);
            first = least;
        }
        if (last > most) {
            otherLast = otherAt(most);
            last = most;
        }
    };
    clip(rect.left, rect.right, other.left, other.right, area.left, area.right);
    clip(rect.top, rect.bottom, other.top, other.bottom, area.top, area.bottom);
}

/// What lies above, below, left and right of a rectangle in a larger one. Some of these may be empty.
constexpr std::array<SurfaceRect, 4> BandsAround(const SurfaceRect& inner, const SurfaceRect& outer) {
    const float top = std::max(inner.top, outer.top), bottom = std::min(inner.bottom, outer.bottom);
    return {{{outer.left, outer.top, outer.right, std::min(inner.top, outer.bottom)},
             {outer.left, std::max(inner.bottom, outer.top), outer.right, outer.bottom},
             {outer.left, top, std::min(inner.left, outer.right), bottom},
             {std::max(inner.right, outer.left), top, outer.right, bottom}}};
}

}  // namespace mmd
