#pragma once

#include <cstdint>

#include "gpu/hw_surface.h"
#include "videoproc/scaling/surface_blit.h"

// Whether surfaces hold what a job's program reads and writes in them. Their sizes come from outside.

namespace mmd {

/// Rows of `across` numbers, `pitch` numbers apart.
inline bool HoldsMap(const HwSurface& map, uint32_t pitch, uint32_t across, uint32_t down) {
    const uint64_t numbers = uint64_t{map.pitch} * map.bytesPerElement / 4 * map.height;
    return across != 0 && down != 0 && pitch >= across && pitch <= numbers &&
           uint64_t{pitch} * (down - 1) + across <= numbers;
}

/// The same in bytes, of which programs take four at a time.
inline bool HoldsBytes(const HwSurface& map, uint32_t pitch, uint32_t across, uint32_t down) {
    return HoldsMap(map, pitch / 4, (across + 3) / 4, down);
}

/// All rows of another plane.
inline bool HoldsPlane(const HwSurface& plane, const HwSurface& other) {
    return plane.width * plane.bytesPerElement >= other.width * other.bytesPerElement &&
           plane.height >= other.height;
}

/// What is drawn below a plane lands in the one behind it.
inline bool HoldsRect(const HwSurface& plane, const SurfaceRect& rect) {
    const SurfaceRect all = WholeRect(plane);
    return rect.right <= all.right && rect.bottom <= all.bottom;
}

/// Programs would work on every pixel that a block of words asks for.
inline bool LiesIn(const VideoSurface& surface, const SurfaceRect& rect) {
    const SurfaceRect all = WholeRect(surface);
    return rect.left >= 0 && rect.top >= 0 && rect.right <= all.right && rect.bottom <= all.bottom;
}

}  // namespace mmd
