#pragma once

#include <algorithm>
#include <array>

#include "gpu/blit_module.h"

namespace mmd {

constexpr bool IsEmpty(const SurfaceRect& rect) {
    return !(rect.right > rect.left && rect.bottom > rect.top);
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
