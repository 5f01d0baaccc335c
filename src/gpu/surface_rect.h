#pragma once

#include <cmath>

namespace mmd {

struct HostRect;

/// Whether two edges or sizes, in pixels, are the same but for rounding: cropping may lose some digits.
inline bool IsSame(float first, float second) {
    constexpr float kTolerance = 1.0f / 64;
    return std::fabs(first - second) <= kTolerance;
}

/// A rectangle in pixels. `right` and `bottom` lie outside.
struct SurfaceRect {
    float left = 0;
    float top = 0;
    float right = 0;
    float bottom = 0;

    bool operator==(const SurfaceRect&) const = default;
    bool HasSizeOf(const SurfaceRect& other) const {
        return IsSame(right - left, other.right - other.left) &&
               IsSame(bottom - top, other.bottom - other.top);
    }
    bool LiesAt(const SurfaceRect& other) const {
        return IsSame(left, other.left) && IsSame(top, other.top) && HasSizeOf(other);
    }
};

/// Returns the rectangle in whole pixels, rounded towards 0. Huge edges, by which applications mean "to the
/// end", become the largest number.
HostRect Truncated(const SurfaceRect& rect);

}  // namespace mmd
