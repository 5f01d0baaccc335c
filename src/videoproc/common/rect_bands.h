#pragma once

#include <algorithm>
#include <array>
#include <cmath>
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
/// Returns the smallest rectangle of whole pixels around `rect`.
inline SurfaceRect Around(const SurfaceRect& rect) {
    return {std::floor(rect.left), std::floor(rect.top), std::ceil(rect.right), std::ceil(rect.bottom)};
}
constexpr SurfaceRect Moved(const SurfaceRect& rect, float right, float down) {
    return {rect.left + right, rect.top + down, rect.right + right, rect.bottom + down};
}
constexpr SurfaceRect Scaled(const SurfaceRect& rect, const std::array<float, 2>& scale) {
    return {rect.left * scale[0], rect.top * scale[1], rect.right * scale[0], rect.bottom * scale[1]};
}

/// Returns the edges that become the left, top, right and bottom one when a picture is rotated clockwise. By
/// 90 degrees, for example, the bottom edge becomes the left one.
constexpr SurfaceRect Turned(const SurfaceRect& rect, uint32_t degrees) {
    const std::array edges{rect.left, rect.top, rect.right, rect.bottom};
    const size_t first = 4 - degrees / 90 % 4;
    return {edges[first % 4], edges[(first + 1) % 4], edges[(first + 2) % 4], edges[(first + 3) % 4]};
}

/// Returns width and height; with a `rotation`, those that the picture had before it.
constexpr std::array<float, 2> SizeOf(const SurfaceRect& rect, uint32_t rotation = 0) {
    const float width = rect.right - rect.left, height = rect.bottom - rect.top;
    return rotation % 180 == 0 ? std::array{width, height} : std::array{height, width};
}
/// Returns the source's columns and rows for one of the target. `rotation`: of the source, in degrees.
constexpr std::array<float, 2> RatiosOf(const SurfaceRect& to, const SurfaceRect& from,
                                        uint32_t rotation = 0) {
    const auto had = SizeOf(from), wanted = SizeOf(to, rotation);
    return {had[0] / wanted[0], had[1] / wanted[1]};
}
/// Returns which part of the source is drawn at `part` if `from` is drawn at `to`. `part` may exceed `to`.
constexpr SurfaceRect SourceOf(const SurfaceRect& part, const SurfaceRect& to, const SurfaceRect& from) {
    const auto [x, y] = RatiosOf(to, from);
    return {from.left + (part.left - to.left) * x, from.top + (part.top - to.top) * y,
            from.right + (part.right - to.right) * x, from.bottom + (part.bottom - to.bottom) * y};
}
/// Returns left, top, right and bottom for kernels that take whole pixels.
constexpr std::array<int32_t, 4> WholeCorners(const SurfaceRect& rect) {
    return {static_cast<int32_t>(rect.left), static_cast<int32_t>(rect.top), static_cast<int32_t>(rect.right),
            static_cast<int32_t>(rect.bottom)};
}

/// Clips `rect` to the area and crops `other` in proportion: target and source rectangle, in any order.
constexpr void ClipTogether(SurfaceRect& rect, SurfaceRect& other, const SurfaceRect& area) {
    const auto clip = [](float& first, float& last, float& otherFirst, float& otherLast, float least,
                         float most) {
        const double start = first, size = last - start, otherStart = otherFirst;
        const double otherSize = otherLast - otherStart;
        if (!(size > 0)) return;  // empty rectangles stay as they are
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

/// Returns what lies above, below, left and right of `inner` within `outer`. Some of the four may be empty.
constexpr std::array<SurfaceRect, 4> BandsAround(const SurfaceRect& inner, const SurfaceRect& outer) {
    const float top = std::max(inner.top, outer.top), bottom = std::min(inner.bottom, outer.bottom);
    return {{{outer.left, outer.top, outer.right, std::min(inner.top, outer.bottom)},
             {outer.left, std::max(inner.bottom, outer.top), outer.right, outer.bottom},
             {outer.left, top, std::min(inner.left, outer.right), bottom},
             {std::max(inner.right, outer.left), top, outer.right, bottom}}};
}

}  // namespace mmd
