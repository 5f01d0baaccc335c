#pragma once

#include <cmath>

namespace mmd {

struct HostRect;

/// Of pixels. Where rectangles were cut, their edges may have lost some digits.
inline bool IsSame(float first, float second) {
    constexpr float kExact = 1.0f / 64;
    return std::fabs(first - second) <= kExact;
}

/// In pixels.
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

/// In whole pixels, towards 0. Applications name rectangles without an end by the largest number.
HostRect Truncated(const SurfaceRect& rect);

}  // namespace mmd
