#pragma once

#include <cstdint>

#include "gpu/hw_surface.h"
#include "videoproc/scaling/surface_blit.h"

// Whether surfaces are as large as programs expect. Tools may give any size, and programs would overrun them.

namespace mmd {

/// Whether the plane has memory for `down` rows of `across` 32-bit values, `pitch` values apart.
inline bool HoldsMap(const HwSurface& map, uint32_t pitch, uint32_t across, uint32_t down) {
    const uint64_t numbers = uint64_t{map.pitch} * map.bytesPerElement / 4 * map.height;
    return across != 0 && down != 0 && pitch >= across && pitch <= numbers &&
           uint64_t{pitch} * (down - 1) + across <= numbers;
}

/// The same with `pitch` and `across` in bytes. Programs access four bytes at a time.
inline bool HoldsBytes(const HwSurface& map, uint32_t pitch, uint32_t across, uint32_t down) {
    return HoldsMap(map, pitch / 4, (across + 3) / 4, down);
}

/// Whether the plane is at least as wide and high as the other one.
inline bool HoldsPlane(const HwSurface& plane, const HwSurface& other) {
    return plane.width * plane.bytesPerElement >= other.width * other.bytesPerElement &&
           plane.height >= other.height;
}

/// Whether the rectangle, in elements, ends within the plane. Draws below it would hit the next plane.
inline bool HoldsRect(const HwSurface& plane, const SurfaceRect& rect) {
    const SurfaceRect all = WholeRect(plane);
    return rect.right <= all.right && rect.bottom <= all.bottom;
}

/// Whether the rectangle, in pixels, lies within the surface.
inline bool LiesIn(const VideoSurface& surface, const SurfaceRect& rect) {
    const SurfaceRect all = WholeRect(surface);
    return rect.left >= 0 && rect.top >= 0 && rect.right <= all.right && rect.bottom <= all.bottom;
}

}  // namespace mmd
